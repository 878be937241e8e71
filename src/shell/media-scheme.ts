import { stat } from "node:fs/promises";
import { scoped } from "../core/log.ts";
import { originOf } from "../core/navigation.ts";
import { hexId } from "../core/payloads/fields.ts";
import { MEDIA_HOST, MEDIA_SCHEME } from "../core/schemes.ts";
import { defaultSession } from "../platform/browser/session.ts";
import { answerFile, streamFile } from "../platform/file-answers.ts";
import type { SchemeRequest } from "../platform/schemes.ts";

const log = scoped("media");

type Options = {
  isAllowedRequester(origin: string): boolean;
  uiOrigin: string;
};
type Registry = {
  peek(handle: string): { path: string; mime: string; mtimeMs: number } | null;
};

/** Serves registered files of this computer by their handles, which say nothing of where they are. */
export function installMediaProtocol(registry: Registry, options: Options) {
  defaultSession.schemes.handle(MEDIA_SCHEME, (request) => answer(request, registry, options));
  log.info(`protocol ${MEDIA_SCHEME}:// installed`);
}

async function answer(request: SchemeRequest, registry: Registry, options: Options) {
  const { method, url, headers: asked } = request;
  const requester = originOf(asked.get("origin") ?? "") ?? originOf(asked.get("referer") ?? "");
  if (requester && !options.isAllowedRequester(requester)) return refusal(403, "forbidden");
  const headers = corsHeaders(requester ?? options.uiOrigin);
  if (method === "OPTIONS") return new Response(null, { status: 204, headers });
  if (method !== "GET" && method !== "HEAD") return refusal(405, "method not allowed");

  const { host, pathname } = new URL(url);
  const handle = pathname.replace(/^\/+/, "");
  const isOurs = host === MEDIA_HOST && hexId.safeParse(handle).success;
  const entry = isOurs ? registry.peek(handle) : null;
  if (!entry) return refusal(404, "not found");
  const file = await stat(entry.path).catch(() => null);
  if (!file) log.warn(`missing file for handle ${handle}: ${entry.path}`);
  if (!file?.isFile()) return refusal(404, "not found");

  headers.set("content-type", entry.mime);
  headers.set("cache-control", "no-store"); // the file may change under its handle
  headers.set("last-modified", new Date(entry.mtimeMs).toUTCString());
  return answerFile(request, file.size, headers, (range) => streamFile(entry.path, range));
}

function corsHeaders(origin: string): Headers {
  return new Headers({
    "access-control-allow-origin": origin,
    "access-control-allow-methods": "GET, HEAD, OPTIONS",
    "access-control-allow-headers": "Range, Content-Type",
    "access-control-expose-headers": "Content-Length, Content-Range, Accept-Ranges, Last-Modified",
    "access-control-max-age": "600",
    vary: "Origin",
  });
}

function refusal(status: number, text: string): Response {
  return new Response(text, { status, headers: { "content-type": "text/plain" } });
}
