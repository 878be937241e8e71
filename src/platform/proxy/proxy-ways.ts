import { once } from "node:events";
import {
  connect,
  isIPv6,
  type LookupFunction,
  type Socket,
  type TcpNetConnectOpts,
} from "node:net";
import { parentPort, receiveMessageOnPort, workerData } from "node:worker_threads";
import { BRIDGE_PATHS } from "../addresses.ts";
import { isSecret } from "../secret.ts";
import { askGuard, type Outside } from "./proxy-guard.ts";
import type { Notice, ProxySettings } from "./proxy-settings.ts";

export const MAX_HEAD_BYTES = 256 * 1024;
/** A host has several network addresses; the next is tried when one stays silent this long. */
const NEXT_ADDRESS_MS = 1000;

const { ownHosts, username, password, gate }: ProxySettings = workerData;
const guard = gate && askGuard(gate);
/** The scheme server's. */
export const { socketPath }: ProxySettings = workerData;
const credentials = Buffer.from(`${username}:${password}`).toString("base64");
const admitted = new Map<string, string>();
const bridged = new Set<string>();
const ports = new Set<string>();

/** Whether the browser asks, by its `proxy-authorization` header. */
export function isBrowser(authorization = ""): boolean {
  const [, given] = /^basic +(\S+)$/i.exec(authorization) ?? [];
  return isSecret(given, credentials);
}

export function isOwnHost(url: URL): boolean {
  return ownHosts.some((end) => url.hostname.endsWith(end));
}

export function hasBridge(url: URL): boolean {
  hearNotices();
  return bridged.has(url.hostname);
}

/** The document that whoever asks for this address may have. */
export function admittedDocument(address: string): string | undefined {
  hearNotices();
  return admitted.get(address);
}

/** Whether a page and a worker may meet by this token, which they do once. */
export function expectsPort(token: string): boolean {
  hearNotices();
  return ports.delete(token);
}

/** Done when a request comes, so that none can overtake the notice that it needs. */
function hearNotices() {
  for (;;) {
    const received = parentPort && receiveMessageOnPort(parentPort);
    if (!received) return;
    const notice: Notice = received.message;
    if ("bridged" in notice) bridged.add(notice.bridged);
    else if ("port" in notice) ports.add(notice.port);
    else admitted.set(notice.address, notice.html);
  }
}

/** Whether the scheme server answers, and not the host itself. */
export function leadsHome(url: URL): boolean {
  // Cookies don't know ports: on another one too, the outside would be told the bridge's secret.
  return isOwnHost(url) || (url.pathname.startsWith(BRIDGE_PATHS) && hasBridge(url));
}

/** Every connection is made here. */
export async function reach(url: URL): Promise<Socket> {
  const isHome = leadsHome(url);
  const outside = { host: url.hostname.replace(/^\[|\]$/g, ""), port: Number(url.port || 80) };
  const far = isHome ? connect(socketPath) : connect(await wayTo(outside));
  far.on("error", () => {}); // "close" follows
  await once(far, "connect");
  if (!isHome) guard?.tell({ ...outside, address: far.remoteAddress ?? "" });
  return far;
}

async function wayTo(outside: Outside): Promise<TcpNetConnectOpts> {
  const way = { ...outside, noDelay: true, autoSelectFamilyAttemptTimeout: NEXT_ADDRESS_MS };
  if (!guard) return way;
  // The name isn't looked up again: it could lead elsewhere by now.
  const addresses = await guard.permitted(outside);
  const [first] = addresses;
  if (!first) throw new Error("it is out of bounds for this page");
  if (addresses.length === 1) return { ...way, host: first };
  const found = addresses.map((address) => ({ address, family: isIPv6(address) ? 6 : 4 }));
  return { ...way, lookup: ((_name, _options, done) => done(null, found)) as LookupFunction };
}

export function unreachable(url: URL, error: Error): string {
  return `${url.host} can't be reached: ${error.message}\n`;
}
