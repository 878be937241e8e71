/*
 * Turns a request into a stream of one model file, or passes it on to the font cache. The method
 * is checked first, then fonts, then model addresses. For a model, the shipped files are asked
 * before the store of downloaded ones, and whichever path comes back is measured on disk before it
 * is streamed. Refusals carry the CORS headers too, so a page of another origin can read their
 * status.
 */
import { stat } from "node:fs/promises";
import { scoped } from "../core/log.ts";
import { DESKTOP_APP_SCHEME, DESKTOP_FILES_HOST } from "../core/schemes.ts";
import { streamFile } from "../platform/file-answers.ts";
import type { SchemeHandler } from "../platform/schemes.ts";
import { modelsDir } from "./app-tools.ts";
import { isModelPath, loadShippedModels } from "./shipped-models.ts";
import { CORS, type FontCache, fontRequest } from "./web-fonts.ts";

const log = scoped("app-files");

type ModelStore = {
  /** Where a downloaded model file is, if it is there in this revision. */
  file(path: string, revision: string | null): Promise<string | null> | string | null;
};

/** Answers for the "site" host of the app scheme: web fonts and model files. */
export function appFilesHandler(needs: {
  store: ModelStore | null;
  fonts: Pick<FontCache, "respond">;
}): SchemeHandler {
  // Looked up once for the life of the handler; models added to the folder later are not seen.
  const folder = modelsDir();
  const shipped = folder ? loadShippedModels(folder) : null;
  log.info(
    shipped
      ? `${shipped.size} model files shipped`
      : "no models shipped; models load through the authenticated store",
  );

  return async ({ method, url }) => {
    // Comes before any look at the address, so a preflight for `/anything` gets 204 as well.
    if (method === "OPTIONS") return new Response(null, { status: 204, headers: CORS });
    if (method !== "GET" && method !== "HEAD") return refusal(405, "method not allowed");
    const font = fontRequest(url);
    if (font) return needs.fonts.respond(font, method);
    const model = modelRequest(url);
    if (!model) return refusal(404, "not found");

    const { path, rev } = model;
    // With `net.onnx` shipped as r1, `?v=r2` finds nothing there and goes on to the store. Without
    // a store the result is undefined and ends in the 404 below.
    const file = shipped?.file(path, rev) ?? (await needs.store?.file(path, rev));
    if (!file) return refusal(404, "not found");
    // A file can be listed and yet be gone, and its size is needed for the headers.
    const found = await stat(file).catch(() => null);
    if (!found) {
      log.warn(`shipped file missing on disk: ${path}`);
      return refusal(404, "not found");
    }
    // `end` is inclusive: the 7 bytes of "shipped" are 0 to 6. HEAD gets the same length header
    // without a body.
    const body = method === "HEAD" ? null : streamFile(file, { start: 0, end: found.size - 1 });
    return new Response(body, {
      headers: {
        ...CORS,
        "content-type": modelContentType(path),
        "content-length": String(found.size),
        "cache-control": "public, max-age=31536000, immutable",
      },
    });
  };
}

/** Which model file an address names, and in which revision. */
export function modelRequest(address: string): { path: string; rev: string | null } | null {
  // `URL.parse` gives null for a malformed address instead of throwing.
  const url = URL.parse(address);
  if (url?.protocol !== `${DESKTOP_APP_SCHEME}:` || url.host !== DESKTOP_FILES_HOST) return null;
  // `pathname` keeps its percent escapes, so `faces%2Fnet.onnx` is judged as written and never
  // becomes a path with a folder.
  const path = /^\/models\/(.*)$/.exec(url.pathname)?.[1] ?? "";
  return isModelPath(path) ? { path, rev: url.searchParams.get("v") } : null;
}

function modelContentType(path: string): string {
  if (path.endsWith(".json")) return "application/json";
  return path.endsWith(".txt") ? "text/plain; charset=utf-8" : "application/octet-stream";
}

function refusal(status: number, text: string): Response {
  return new Response(text, { status, headers: { ...CORS, "content-type": "text/plain" } });
}
