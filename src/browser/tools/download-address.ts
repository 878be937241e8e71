import { createHash } from "node:crypto";
import { dirname } from "node:path";
import { guardedSession } from "../../platform/browser/guarded-session.ts";
import { cookieHeader } from "../../platform/browser/session-fetch.ts";
import { downloadFile } from "../../platform/download-file.ts";
import { makeFolders } from "../../platform/files/new-files.ts";
import { buildFile } from "../../platform/files/write-file.ts";
import { checkPublicUrl } from "../../platform/public-address.ts";
import { followRedirects } from "../../platform/redirects.ts";
import type { CdpSession } from "../cdp/cdp-session.ts";
import type { Download, DownloadResult, Fetch, InterceptorDeps } from "./download.ts";

const MAX_REDIRECT_HOPS = 8;
const COOKIES_MS = 5000;
const VERSION_MS = 3000;

/** Reaches no address but one that was looked up and found public, whenever a name changes. */
const askPublicly: Fetch = (url, init) =>
  guardedSession("browser-downloads").fetch(url, { ...init, credentials: "omit" });

/** Saves what is at an address, asked for as the page would. */
export async function downloadAddress(
  cdp: CdpSession,
  address: string,
  destination: string,
  options: Download,
  deps: InterceptorDeps,
): Promise<DownloadResult> {
  const { maxBytes, signal, onProgress } = options;
  const check = async (url: string) => (deps.checkUrl ?? checkPublicUrl)(url);
  const client = options.fetchImpl ?? deps.fetchImpl ?? (deps.checkUrl ? fetch : askPublicly);
  const first = await check(address);
  const known = await knownToPage(cdp, first.href);
  const stopIfAborted = () => {
    if (signal?.aborted) throw new Error("cancelled: download aborted");
  };

  let requests = 0;
  let final = first;
  let mimeType = "";
  let total: number | undefined;
  async function ask(url: URL, init: RequestInit): Promise<Response> {
    stopIfAborted();
    const headers = new Headers();
    if (known.userAgent) headers.set("user-agent", known.userAgent);
    if (options.referer) headers.set("referer", options.referer);
    // They are the first address's own.
    if (++requests === 1 && known.cookies) headers.set("cookie", known.cookies);
    for (const [name, value] of Object.entries(options.headers ?? {})) headers.set(name, value);
    return client(url.href, { ...init, headers, redirect: "manual" });
  }
  async function follow(_url: string, init: RequestInit): Promise<Response> {
    const reached = await followRedirects(first.href, {
      check: async (url) => (url === first.href ? first : check(url)),
      ask: (url) => ask(url, init),
      maxRequests: MAX_REDIRECT_HOPS + 1,
    });
    final = reached.url;
    return reached.answer as Response;
  }
  function judge({ status, ok, headers }: Response) {
    if (status >= 300 && status < 400) {
      throw new Error(
        headers.has("location")
          ? "download_redirect_loop: exceeded maximum redirect hops"
          : `download_redirect_invalid: HTTP ${status} without Location header`,
      );
    }
    if (!ok) throw new Error(`download_http_error: HTTP ${status} downloading media`);
    const length = headers.get("content-length") ?? "";
    total = /^\d+$/.test(length) ? Number(length) : undefined;
    if (total !== undefined && total > maxBytes) {
      const refused = `content-length ${length} exceeds limit ${maxBytes}`;
      throw new Error(`download_too_large: ${refused}`);
    }
    const [type = ""] = (headers.get("content-type") ?? "application/octet-stream").split(";", 1);
    mimeType = type.trim();
  }

  const digest = createHash("sha256");
  let bytes = 0;
  await makeFolders(dirname(destination));
  await buildFile(destination, (part) =>
    downloadFile(follow, first.href, part, {
      maxBytes,
      tooLarge: `download_too_large: stream exceeded ${maxBytes} bytes`,
      request: { signal: signal ?? null },
      judge,
      onPiece(piece) {
        stopIfAborted();
        digest.update(piece);
        bytes += piece.length;
      },
      onProgress: (done) => onProgress?.(done, total),
    }),
  ).catch((error) => {
    stopIfAborted();
    throw error;
  });
  const sha256 = digest.digest("hex");
  return { path: destination, bytes, mimeType, finalUrl: final.href, sha256 };
}

/** What the site knows the page by. */
async function knownToPage(cdp: CdpSession, url: string) {
  const [jar, version] = await Promise.all([
    cdp
      .send("Network.getCookies", { urls: [url] }, { timeoutMs: COOKIES_MS })
      .catch(() => undefined),
    cdp.send("Browser.getVersion", undefined, { timeoutMs: VERSION_MS }).catch(() => undefined),
  ]);
  return { cookies: cookieHeader(jar?.cookies ?? []), userAgent: version?.userAgent };
}
