import { lookup } from "node:dns/promises";
import { isIP, isIPv4 } from "node:net";

/** Gives every address of a host name. */
export type Resolver = (hostname: string) => Promise<string[]>;

const NETWORK_SCHEMES = ["http:", "https:", "ws:", "wss:"];
const LOCAL_NAMES = /(^|\.)(localhost|local|internal|lan|home|intranet|corp)$/i;

/** Whether an IP address isn't a public one. What is no address is not private either. */
export function isPrivateAddress(address: string): boolean {
  const ip = rawIp(address);
  if (isIPv4(ip)) return privateV4(ip.split(".").map(Number));
  if (!isIP(ip)) return false;
  const bytes = v6Bytes(ip);
  return bytes === null || privateV6(bytes);
}

const rawIp = (address: string) =>
  address.replace(/^\[/, "").replace(/%.*/s, "").replace(/\]$/, "");

function privateV4([a = 0, b = 0]: number[]): boolean {
  return (
    [0, 10, 127].includes(a) ||
    (a === 169 && b === 254) ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 192 && b === 168) ||
    (a === 100 && b >= 64 && b <= 127) ||
    a >= 224
  );
}

/** Many an IPv6 address only leads to the IPv4 address that it holds. */
function privateV6(bytes: number[]): boolean {
  const begins = (...beginning: number[]) => beginning.every((byte, i) => bytes[i] === byte);
  const zeros = (count: number) => Array<number>(count).fill(0);
  const last = bytes.slice(12);
  if (begins(...zeros(12))) return true; // unspecified, loopback, and an old form of IPv4
  if (begins(...zeros(10), 255, 255) || begins(...zeros(8), 255, 255, 0, 0)) return privateV4(last);
  if (begins(0, 0x64, 0xff, 0x9b)) return bytes.slice(4, 12).some(Boolean) || privateV4(last);
  if (begins(0x20, 0x02)) return privateV4(bytes.slice(2, 6)); // 6to4
  if (begins(0x20, 0x01, 0, 0)) {
    // Teredo: its server, and the client, whose bits are turned around
    return privateV4(bytes.slice(4, 8)) || privateV4(last.map((byte) => byte ^ 255));
  }
  const [first = 0, second = 0] = bytes;
  return (first & 0xfe) === 0xfc || (first === 0xfe && second >= 0x80) || first === 0xff;
}

function v6Bytes(text: string): number[] | null {
  const hex = text.toLowerCase().replace(/(?<=:)(\d+)\.(\d+)\.(\d+)\.(\d+)$/, (_quad, ...parts) => {
    const [a = 0, b = 0, c = 0, d = 0] = parts.slice(0, 4).map(Number);
    return `${(a * 256 + b).toString(16)}:${(c * 256 + d).toString(16)}`;
  });
  const [before = [], after, more] = hex
    .split("::")
    .map((part) => (part === "" ? [] : part.split(":")));
  if (more) return null;
  const missing = 8 - before.length - (after?.length ?? 0);
  if (after ? missing < 0 : missing !== 0) return null;
  const groups = [...before, ...Array<string>(missing).fill("0"), ...(after ?? [])];
  if (!groups.every((group) => /^[0-9a-f]{1,4}$/.test(group))) return null;
  return groups.map((group) => Number.parseInt(group, 16)).flatMap((n) => [n >> 8, n & 255]);
}

const hostOf = ({ hostname }: URL) => hostname.replace(/\.+$/, "");

/** Whether a request may be made, as far as its address alone can tell. */
export function isAllowedRequest(address: string, ownSchemes: string[] = []): boolean {
  const url = URL.parse(address);
  if (!url) return false;
  if (url.protocol === "data:") return true;
  if (url.protocol === "blob:") {
    const inner = address.trim().slice("blob:".length);
    return inner.startsWith("null/") || isAllowedRequest(inner, ownSchemes);
  }
  if (ownSchemes.includes(url.protocol.slice(0, -1))) return true;
  if (!NETWORK_SCHEMES.includes(url.protocol)) return false;
  const host = hostOf(url);
  return host !== "" && !LOCAL_NAMES.test(host) && !isPrivateAddress(host);
}

/** Whether a request reaches only the public internet, by every address that its host has. */
export async function isPublicRequest(
  address: string,
  resolve: Resolver,
  ownSchemes: string[] = [],
): Promise<boolean> {
  if (!isAllowedRequest(address, ownSchemes)) return false;
  const url = new URL(address);
  if (!NETWORK_SCHEMES.includes(url.protocol) || ownSchemes.includes(url.protocol.slice(0, -1))) {
    return true;
  }
  return (await publicAddresses(hostOf(url), resolve)).length > 0;
}

/** Where a host can be reached; nowhere when only one of its addresses isn't public. */
export async function publicAddresses(host: string, resolve: Resolver): Promise<string[]> {
  const ip = rawIp(host);
  const addresses = isIP(ip) ? [ip] : await resolve(host).catch(() => []);
  return addresses.some(isDisallowedResolvedAddress) ? [] : addresses;
}

export function isDisallowedResolvedAddress(address: string): boolean {
  return !isIP(rawIp(address)) || isPrivateAddress(address);
}

/** Every address that the system knows for a name, of both families. */
export const systemResolve: Resolver = async (hostname) =>
  (await lookup(hostname, { all: true })).map(({ address }) => address);

/** The address that a person or an agent has typed, if it can be a public page's. */
export function webAddress(raw: unknown): URL {
  if (typeof raw !== "string" || raw.trim() === "") throw new Error("`url` is required");
  const typed = raw.trim();
  const url = URL.parse(/^[a-z][a-z0-9+.-]*:/i.test(typed) ? typed : `https://${typed}`);
  if (!url) throw new Error(`not a web address: ${raw}`);
  if (url.protocol !== "http:" && url.protocol !== "https:") {
    throw new Error("only http and https pages can be opened");
  }
  if (!isAllowedRequest(url.href)) {
    const refused = "only public web pages can be opened, not this computer or its local network";
    throw new Error(refused);
  }
  return url;
}

/** The same, if by what its name leads to it is one. */
export async function checkPublicUrl(
  raw: unknown,
  resolve: Resolver = systemResolve,
): Promise<URL> {
  const url = webAddress(raw);
  const host = hostOf(url);
  if (isIP(rawIp(host))) return url;
  const addresses = await resolve(host).catch(() => []);
  if (!addresses.length) {
    throw new Error(`could not find ${url.hostname}: check the address`);
  }
  if (addresses.some(isDisallowedResolvedAddress)) {
    const refused = "points into the local network; only public web pages can be opened";
    throw new Error(`${url.hostname} ${refused}`);
  }
  return url;
}
