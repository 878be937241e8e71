import { networkInterfaces } from "node:os";

/** Addresses that a computer gives itself when nobody is there to give it one. */
const SELF_MADE = /^(169\.254\.|fe80:)/i;

/** Whether this computer has an address in any network: cheap, and no more than a hint. */
export function online(): boolean {
  return Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .some(({ internal, address }) => !internal && !SELF_MADE.test(address));
}
