/*
 * Fetches an address over the web while checking each step of a chain of redirects and bounding
 * time and size. Two thin clients, one for the sources of skills and one for pages to be read, set
 * headers and a timeout and share the same core. They differ in how a failure is told, which a
 * table of words handed to the core decides. The core resolves with the whole body for statuses
 * outside 300 to 399, so callers have to look at the status themselves.
 */
import { webFetch } from "../../browser/browsing-session.ts";
import { isRefused } from "../../browser/refused-request.ts";
import { messageOf } from "../../platform/because.ts";
import { checkPublicUrl } from "../../platform/public-address.ts";
import { readBounded } from "../../platform/read-bounded.ts";
import { followRedirects } from "../../platform/redirects.ts";
import { PageExtractSsrfError, SkillSourceError } from "./skill-source-error.ts";

export const MAX_JSON_FETCH_BYTES = 2 * 1024 * 1024;
/**
 * Counts the first request too, which leaves five redirects.
 */
const MAX_REQUESTS = 6;
export const NOT_PUBLIC =
  "the address leads to a private network; only public web pages can be opened";

/** The way to the web. The application has this one; tests hand in their own. */
export type WebDeps = {
  fetch?: (url: string, init: RequestInit) => Promise<Response>;
  /**
   * Has to reject an address that may not be asked; the URL it resolves to is the one that is
   * used.
   */
  checkUrl?: (address: string) => Promise<URL>;
  allowHttp?: boolean;
};
type Asked = {
  headers?: Record<string, string>;
  maxBytes?: number;
  /** For each of the requests that redirects lead to. */
  timeoutMs?: number;
  signal?: AbortSignal;
};
export type GuardedFetchResult = {
  /**
   * Where the redirects ended, which may be another host than the one asked for.
   */
  finalUrl: string;
  status: number;
  headers: Headers;
  body: Buffer;
};

/** How the two clients say what went wrong. */
type Words = {
  refused(message: string): Error;
  notHttps(scheme: string): string;
  noLocation(status: number): string;
  tooManyRedirects: string;
  tooLarge(maxBytes: number): string;
  failed(error: unknown): unknown;
};

const FOR_SOURCES: Words = {
  refused: (message) => new SkillSourceError("ssrf_blocked", message),
  notHttps: (scheme) => `Blocked non-HTTPS protocol: ${scheme}`,
  noLocation: (status) => `Redirect (${status}) missing Location header`,
  tooManyRedirects: `Exceeded maximum redirect hops (${MAX_REQUESTS - 1})`,
  tooLarge: (maxBytes) => `Response exceeded maximum allowed size (${maxBytes} bytes)`,
  // Timeouts, network errors and bodies that are too large all get this one code; only the message
  // tells them apart.
  failed: (error) => new SkillSourceError("fetch_failed", messageOf(error)),
};
const FOR_PAGES: Words = {
  refused: (message) => new PageExtractSsrfError(message),
  notHttps: (scheme) => `only https URLs are allowed (${scheme})`,
  noLocation: (status) => `redirect without location (${status})`,
  tooManyRedirects: "too many redirects",
  tooLarge: (maxBytes) => `page exceeded ${maxBytes} bytes`,
  // Passed on as it came, so callers of the page client can meet errors of other types.
  failed: (error) => error,
};

/** Whatever skills are made of comes by this. Every answer counts but a redirect. */
export function guardedFetch(
  address: string,
  asked: Asked,
  deps: WebDeps,
): Promise<GuardedFetchResult> {
  // A caller's own `user-agent`, spelled like this, takes the place of the default.
  const headers = { "user-agent": "Tavren-Desktop-SkillResolver/1.0", ...asked.headers };
  // The order counts: a caller's timeout replaces the 15 seconds, and the merged headers come last
  // so that `asked` can't bring back its own.
  return get(address, { timeoutMs: 15_000, ...asked, headers }, deps, FOR_SOURCES);
}

/** Pages that are to be read come by this. */
export function guardedPageFetch(
  address: string,
  { accept, ...asked }: Omit<Asked, "headers"> & { accept?: string },
  deps: WebDeps,
): Promise<GuardedFetchResult> {
  const headers = {
    "user-agent": "Mozilla/5.0 (compatible; Tavren-Desktop/1.0)",
    accept: accept ?? "text/html,application/xhtml+xml,application/json;q=0.9,*/*;q=0.8",
  };
  return get(address, { timeoutMs: 12_000, ...asked, headers }, deps, FOR_PAGES);
}

/** The address, if it may be asked. */
export async function checkedAddress(
  address: string,
  { checkUrl = (url) => checkPublicUrl(url), allowHttp = false }: WebDeps,
  words: Pick<Words, "refused" | "notHttps"> = FOR_PAGES,
): Promise<URL> {
  // A rejection of any kind becomes a refusal, so a check that can't be completed stops the
  // request as well.
  const url = await checkUrl(address).catch((error) => {
    throw words.refused(messageOf(error) || "URL failed public address check");
  });
  if (!allowHttp && url.protocol !== "https:") throw words.refused(words.notHttps(url.protocol));
  return url;
}

async function get(
  address: string,
  { headers, maxBytes = MAX_JSON_FETCH_BYTES, timeoutMs = 0, signal }: Asked,
  deps: WebDeps,
  words: Words,
): Promise<GuardedFetchResult> {
  const { fetch = webFetch } = deps;
  // Remembers the very error the check threw, so that the catch below can tell it by identity and
  // pass it on without wrapping it again.
  let refusal: unknown;
  const check = (next: string) =>
    checkedAddress(next, deps, words).catch((error) => {
      refusal = error;
      throw error;
    });
  const ask = (url: URL) => {
    // A new timeout for each request: six requests of up to 15 seconds each may add up to 90. The
    // caller's signal spans them all.
    const signals = [AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])];
    // Redirects come back as answers instead of being followed by fetch, since otherwise the next
    // address would be asked without passing the check.
    return fetch(url.href, {
      headers,
      redirect: "manual",
      credentials: "omit",
      signal: AbortSignal.any(signals),
    });
  };
  try {
    const reached = await followRedirects(address, { check, ask, maxRequests: MAX_REQUESTS });
    const answer = reached.answer as Response; // nothing is enough but an answer
    const { status } = answer;
    // A status from this range that is left over has no Location, as with a 304, or comes after
    // the last request allowed. The error is thrown inside the try, so it gets the client's words
    // too.
    if (status >= 300 && status <= 399) {
      const isLost = !answer.headers.get("location");
      throw new Error(isLost ? words.noLocation(status) : words.tooManyRedirects);
    }
    const body = await readBounded(answer, maxBytes, words.tooLarge(maxBytes));
    return { finalUrl: reached.url.href, status, headers: answer.headers, body };
  } catch (error) {
    // Has to come first: a refusal is already in the client's words and would otherwise be wrapped
    // a second time.
    if (error === refusal) throw error;
    throw isRefused(error) ? words.refused(NOT_PUBLIC) : words.failed(error);
  }
}
