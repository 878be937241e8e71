import type { Protocol } from "devtools-protocol";
import { CookieJar, domainMatch, getPublicSuffix, pathMatch } from "tough-cookie";

type Cookie = Protocol.Network.Cookie;
/** A request may have been redirected to its address, from where it began. */
type Step = { url: string; begunAt: string };

const SAME_SITE = { strict: "Strict", lax: "Lax", none: "None" } as const;
const THIS_COMPUTER = /^(.+\.)?localhost$|^127(\.\d+){3}$|^\[::1\]$/;

/** Those of all cookies that a browser would send. */
export function cookiesSent(jar: Cookie[], { url, begunAt }: Step): Cookie[] {
  const { hostname, pathname } = new URL(url);
  const site = siteOf(begunAt);
  const isSameSite = siteOf(url) === site;
  return jar.filter(
    ({ domain, path, secure, sameSite, partitionKey }) =>
      (domain === hostname || (domain.startsWith(".") && domainMatch(hostname, domain))) &&
      pathMatch(pathname, path) &&
      (!secure || isSecure(url)) &&
      (isSameSite || sameSite === "None") &&
      (!partitionKey || partitionKey.topLevelSite === site),
  );
}

/** Reads a `set-cookie` header. Gives nothing when a browser wouldn't let the answer set it. */
export async function cookieSet(
  header: string,
  { url, begunAt }: Step,
  jar: Cookie[],
): Promise<Protocol.Network.CookieParam | undefined> {
  const rules = new CookieJar(undefined, { prefixSecurity: "strict" });
  const text = Buffer.from(header, "latin1").toString();
  const cookie = await rules.setCookie(text, url, { ignoreError: true });
  if (!cookie?.domain || !cookie.path) return undefined;

  const { key: name, value, domain, path, secure, httpOnly, hostOnly, extensions } = cookie;
  const sameSite = SAME_SITE[cookie.sameSite as keyof typeof SAME_SITE];
  const topLevelSite = siteOf(begunAt);
  if (sameSite !== "None" && siteOf(url) !== topLevelSite) return undefined;
  // Anybody on the way can have written an answer that came over an open connection.
  const isProtected = (known: Cookie) =>
    known.secure &&
    known.name === name &&
    (domainMatch(known.domain, domain) || domainMatch(domain, known.domain));
  if (!isSecure(url) && jar.some(isProtected)) return undefined;

  const isForSubdomains = !hostOnly && ownedDomain(domain);
  const isPartitioned = extensions?.some((word) => /^partitioned$/i.test(word));
  return {
    name,
    value,
    path,
    secure,
    httpOnly,
    sameSite,
    // Given the address too, the browser would make every cookie of an https site a secure one.
    domain: isForSubdomains ? `.${domain}` : new URL(url).hostname,
    // One that has run out removes the cookie; without a time it ends with the browser.
    expires: cookie.isPersistent() ? Math.max(0, (cookie.expiryTime() ?? 0) / 1000) : -1,
    ...(isPartitioned && { partitionKey: { topLevelSite, hasCrossSiteAncestor: false } }),
  };
}

/** Browsers trust a connection that doesn't leave the computer. */
function isSecure(url: string): boolean {
  const { protocol, hostname } = new URL(url);
  return protocol === "https:" || THIS_COMPUTER.test(hostname);
}

/** Such as https://shop.example for all of its hosts. */
function siteOf(url: string): string {
  const { protocol, hostname } = new URL(url);
  return `${protocol}//${ownedDomain(hostname) ?? hostname}`;
}

/** The part of a host's name that somebody has registered. Numbers and plain names have none. */
function ownedDomain(hostname: string): string | undefined {
  return getPublicSuffix(hostname, { ignoreError: true });
}
