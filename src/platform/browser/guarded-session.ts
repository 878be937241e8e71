import { BlockList, isIPv6 } from "node:net";
import { networkInterfaces } from "node:os";
import { logger } from "../log.ts";
import {
  isAllowedRequest,
  isPrivateAddress,
  isPublicRequest,
  publicAddresses,
  type Resolver,
  systemResolve,
} from "../public-address.ts";
import { type NamedSession, namedSession } from "./named-session.ts";

const log = logger("web");
const reachedPrivately = new Set<string>();

/**
 * The session of this name, for pages that agents wrote or that come from the open web: they reach the
 * public internet and the given schemes, but never this computer or its local network.
 */
export function guardedSession(
  name: string,
  ownSchemes: string[] = [],
  resolve: Resolver = systemResolve,
): NamedSession {
  const session = namedSession(name);
  session.mayRequest = (url) => isPublicRequest(url, resolve, ownSchemes);
  session.addressesOf = (to) => publicPlaces(to, resolve);
  session.mayAnswer = (url, address) => {
    if (!isPrivateAddress(address)) return true;
    const found = `a request reached ${address} after its name checked out as public`;
    log.warn(`${found}; closing what asked for it`);
    reachedPrivately.add(url);
    return false;
  };
  return session;
}

/** Where a host of the public internet can be reached. Nothing of this computer's network is one. */
export async function publicPlaces(
  { host }: { host: string },
  resolve: Resolver = systemResolve,
): Promise<string[]> {
  const address = `http://${host.includes(":") ? `[${host}]` : host}/`;
  const found = isAllowedRequest(address) ? await publicAddresses(host, resolve) : [];
  return found.some(isOfOwnNetwork) ? [] : found;
}

/** Computers at home may have public addresses too, and so may their neighbours. */
function isOfOwnNetwork(address: string): boolean {
  const own = new BlockList();
  for (const one of Object.values(networkInterfaces()).flat()) {
    if (!one?.cidr || one.internal) continue;
    own.addSubnet(one.address, Number(one.cidr.split("/")[1]), familyOf(one.address));
  }
  return own.check(address, familyOf(address));
}

const familyOf = (address: string) => (isIPv6(address) ? "ipv6" : "ipv4");

/** Whether the answer from exactly this address came from this computer or its network after all. */
export function reachedPrivateAddress(url: string): boolean {
  return reachedPrivately.has(url);
}
