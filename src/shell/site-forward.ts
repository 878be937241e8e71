import { faultMessage, scoped } from "../core/log.ts";
import type { SchemeRequest } from "../platform/schemes.ts";
import { offlineText } from "./load-page.ts";
import { APP_HEADERS, type AppRule, type Fetch } from "./update-rule.ts";

const log = scoped("ui");

/** Which frame asks. Pages may send it, and are not believed. */
const ASKING_FRAME_HEADER = "x-tavren-asking-frame";

const REQUEST_DROPPED = new Set([
  ASKING_FRAME_HEADER,
  ...Object.values(APP_HEADERS),
  "host",
  "cookie",
  "cookie2",
  "origin",
  "referer",
  "connection",
  "keep-alive",
  "te",
  "trailer",
  "transfer-encoding",
  "upgrade",
  "content-length",
  "user-agent",
  "accept-encoding", // the network client decodes what it asked for itself
]);
const REQUEST_PREFIX_DROPPED = /^(sec|proxy)-/;
const STATIC_REQUEST_DROPPED = ["cache-control", "pragma"];

const RESPONSE_DROPPED = new Set([
  "set-cookie",
  "set-cookie2",
  "connection",
  "keep-alive",
  "transfer-encoding",
  "trailer",
  "upgrade",
  "alt-svc",
  "strict-transport-security",
  "clear-site-data",
  "www-authenticate", // the browser would ask for a password in its own window
  "access-control-allow-origin",
  "access-control-allow-credentials",
  "access-control-allow-methods",
  "access-control-allow-headers",
  "access-control-expose-headers",
  "access-control-max-age",
]);

const REDIRECTS = [301, 302, 303, 307, 308];
const SAME_METHOD = [307, 308];
const MAX_REDIRECTS = 20;

export type Site = {
  siteOrigin: string;
  uiOrigin: string;
  /** A request with the session's cookies. */
  fetch: Fetch;
  rule: AppRule;
};

/** Something the editor lacks and the site may have. It is asked for without credentials. */
type StaticAsset = { timeoutMs: number };

/** Asks the site what a page asked of the UI origin, and brings its answer. */
export async function forward(
  request: SchemeRequest,
  site: Site,
  asset?: StaticAsset,
): Promise<Response> {
  const { method, url, body, signal } = request;
  const { pathname, search } = new URL(url);
  const address = site.siteOrigin + pathname + search;
  const late = new AbortController();
  const timer = asset && setTimeout(() => late.abort(), asset.timeoutMs);
  const init: RequestInit = {
    method,
    headers: requestHeaders(request, site, asset !== undefined),
    credentials: asset ? "omit" : "include",
    signal: AbortSignal.any([signal, late.signal]),
    ...(body && method !== "GET" && method !== "HEAD" && { body, duplex: "half" }),
  };
  const isDocument = request.headers.get("sec-fetch-mode") === "navigate";
  let answer: Response;
  try {
    answer = await (isDocument ? openDocument(address, init, site) : site.fetch(address, init));
  } catch (error) {
    if (signal.aborted) return plainAnswer(499, "cancelled");
    const isLate = late.signal.aborted;
    const why = isLate ? `timed out after ${asset?.timeoutMs}ms` : faultMessage(error);
    log.warn(`${method} ${pathname}: ${why}`);
    if (isDocument) return pageAnswer(502, offlineText()); // somebody sees it
    return plainAnswer(isLate ? 504 : 502, "unavailable");
  } finally {
    clearTimeout(timer);
  }
  await site.rule.note(answer);
  const { status } = answer;
  if (status < 200 || status > 599) {
    await answer.body?.cancel();
    log.warn(`${method} ${pathname}: the site answered ${status}`);
    return plainAnswer(502, "unavailable");
  }
  return new Response(answer.body, { status, headers: answerHeaders(answer, site) });
}

/**
 * Follows the site's redirects by hand, and leaves one that leads away from it to the browser:
 * another site's page must not run on the UI origin, and its address may be good for one visit.
 */
async function openDocument(
  address: string,
  init: RequestInit,
  { siteOrigin, fetch }: Site,
): Promise<Response> {
  let at = address;
  let asked = init;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const answer = await fetch(at, { ...asked, redirect: "manual" });
    const location = answer.headers.get("location");
    if (!location || !REDIRECTS.includes(answer.status)) return answer;
    const next = new URL(location, at);
    const keepsMethod = SAME_METHOD.includes(answer.status);
    if (next.origin === siteOrigin && asked.body && keepsMethod) {
      return answer; // only the browser can send the form again
    }
    await answer.body?.cancel();
    if (next.origin !== siteOrigin) {
      return new Response(null, { status: 302, headers: { location: next.href } });
    }
    at = next.href;
    if (asked.method === "POST" && !keepsMethod) asked = withoutBody(asked);
  }
  throw new Error("too many redirects");
}

function withoutBody({ body: _, ...init }: RequestInit): RequestInit {
  const headers = new Headers(init.headers);
  headers.delete("content-type");
  return { ...init, method: "GET", headers };
}

function requestHeaders({ headers }: SchemeRequest, { siteOrigin, rule }: Site, isAsset: boolean) {
  const kept = new Headers(headers);
  for (const name of headers.keys()) {
    const isDropped = REQUEST_DROPPED.has(name) || REQUEST_PREFIX_DROPPED.test(name);
    if (isDropped || (isAsset && STATIC_REQUEST_DROPPED.includes(name))) kept.delete(name);
  }
  kept.set("origin", siteOrigin);
  for (const [name, value] of Object.entries(rule.headers)) kept.set(name, value);
  return kept;
}

function answerHeaders({ headers, url }: Response, { siteOrigin, uiOrigin }: Site): Headers {
  const kept = new Headers(headers);
  // Scripts may have what another site sent, but the browser's cache must not show it as a page.
  const isFromElsewhere = url !== "" && new URL(url).origin !== siteOrigin;
  if (isFromElsewhere) kept.append("vary", "sec-fetch-mode");
  for (const name of RESPONSE_DROPPED) kept.delete(name);
  if (headers.has("content-encoding")) {
    kept.delete("content-encoding"); // the body has arrived decoded
    kept.delete("content-length");
  }
  const location = URL.parse(headers.get("location") ?? "", siteOrigin);
  if (headers.has("location") && location?.origin === siteOrigin) {
    kept.set("location", uiOrigin + location.pathname + location.search + location.hash);
  }
  return kept;
}

export const plainAnswer = (status: number, text: string) => ownAnswer(status, text, "plain");
const pageAnswer = (status: number, text: string) => ownAnswer(status, text, "html");

function ownAnswer(status: number, text: string, kind: "plain" | "html"): Response {
  const headers = { "content-type": `text/${kind}; charset=utf-8`, "cache-control": "no-store" };
  return new Response(text, { status, headers });
}
