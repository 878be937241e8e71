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
  session.addressesOf = async ({ host }) => {
    const address = `http://${host.includes(":") ? `[${host}]` : host}/`;
    return isAllowedRequest(address) ? publicAddresses(host, resolve) : [];
  };
  session.mayAnswer = (url, address) => {
    if (!isPrivateAddress(address)) return true;
    const found = `a request reached ${address} after its name checked out as public`;
    log.warn(`${found}; closing what asked for it`);
    reachedPrivately.add(url);
    return false;
  };
  return session;
}

/** Whether the answer from exactly this address came from this computer or its network after all. */
export function reachedPrivateAddress(url: string): boolean {
  return reachedPrivately.has(url);
}
