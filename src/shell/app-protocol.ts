/*
 * Maps an address of the UI origin to a file below the UI folder and reads it whole into the
 * answer. The checks run in a fixed order: origin, method, decoding, then whether the joined path
 * is still inside the folder. A read that fails is a 404, unless scripts may be built from their
 * sources.
 */
import { readFile } from "node:fs/promises";
import { extname, join, relative } from "node:path";
import { APP_UI_ORIGIN, DESKTOP_APP_SCHEME } from "../core/schemes.ts";
import { bundle } from "../platform/bundle.ts";
import type { SchemeRequest } from "../platform/schemes.ts";
import { defaultSession } from "../platform/session.ts";

const CONTENT_TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".svg": "image/svg+xml",
};

type Options = {
  /** The folder of the UI to serve now. */
  uiDir(): string;
  /** In development a script may lie there as its source. */
  fromSources: boolean;
};

/** Serves the UI's files to the application's windows, and its one page for every page address. */
export function installAppProtocol(options: Options) {
  defaultSession.schemes.handle(DESKTOP_APP_SCHEME, (request) => answer(request, options));
}

async function answer({ method, url }: SchemeRequest, { uiDir, fromSources }: Options) {
  // The slash matters: without it, a longer host that merely begins with the origin would match
  // too.
  if (!url.startsWith(`${APP_UI_ORIGIN}/`)) return plain(404, "not found");
  if (method !== "GET" && method !== "HEAD") return plain(405, "method not allowed");
  const path = decoded(new URL(url).pathname);
  if (path === null) return plain(404, "not found");
  // Only the last segment decides: `/en/studio` and `/a.b/` get the page, `/assets/app.js` names a
  // file.
  const name = path.slice(path.lastIndexOf("/") + 1).includes(".") ? path : "/index.html";
  const file = join(uiDir(), name);
  // Tested after decoding and joining, since `%2e%2e%2f` turns into `../` only then.
  if (relative(uiDir(), file).startsWith("..")) return plain(404, "not found");
  const body = await readFile(file).catch(() => (fromSources ? sourceOf(file) : null));
  if (!body) return plain(404, "not found");
  const type = CONTENT_TYPES[extname(file)] ?? "application/octet-stream";
  return new Response(method === "HEAD" ? null : body, {
    headers: { "content-type": type, "cache-control": "no-cache" },
  });
}

function decoded(path: string): string | null {
  try {
    const text = decodeURIComponent(path);
    // A backslash separates folders on Windows, and a NUL is no part of a file name.
    return /[\0\\]/.test(text) ? null : text;
  } catch {
    return null;
  }
}

async function sourceOf(script: string): Promise<string | undefined> {
  // Only the ending changes: `js/app.js` is built from `js/app.ts`.
  return extname(script) === ".js" ? bundle(script.replace(/js$/, "ts")) : undefined;
}

function plain(status: number, text: string): Response {
  const headers = { "content-type": "text/plain; charset=utf-8", "cache-control": "no-store" };
  return new Response(text, { status, headers });
}
