import type { Stats } from "node:fs";
import { stat } from "node:fs/promises";
import { scoped } from "../core/log.ts";
import { originOf } from "../core/navigation.ts";
import { contentSig, hexId } from "../core/payloads/fields.ts";
import { MEDIA_HOST, MEDIA_SCHEME } from "../core/schemes.ts";
import { defaultSession } from "../platform/browser/session.ts";
import { answerFile, streamFile } from "../platform/file-answers.ts";
import type { SchemeRequest } from "../platform/schemes.ts";

const log = scoped("media");

type Options = {
  isAllowedRequester(origin: string): boolean;
  uiOrigin: string;
};
type Entry = {
  path: string;
  mime: string;
  size: number;
  mtimeMs: number;
  contentSig?: string;
  kept?: true;
};
type Registry = {
  peek(handle: string): Entry | null;
  resolve(handle: string): Promise<Entry | null>;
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

  const { host, pathname, search } = new URL(url);
  const handle = pathname.replace(/^\/+/, "");
  const isOurs = host === MEDIA_HOST && hexId.safeParse(handle).success;
  const known = isOurs ? registry.peek(handle) : null;
  if (!known) return refusal(404, "not found");
  const { path } = known;
  const file = await stat(path).catch(() => null);
  if (!file) log.warn(`missing file for handle ${handle}: ${path}`);
  if (!file?.isFile()) return refusal(404, "not found");

  const entry = isSame(known, file) ? known : ((await registry.resolve(handle)) ?? known);
  const { contentSig: content } = entry;
  const wanted = search.slice(1);
  if (isContentSig(wanted) && wanted !== content) return refusal(404, "the file has changed");
  // A player asks for a film piece by piece, and the browser keeps some for the next one that plays
  // this address: it has to name the content, or they get half of what lay there before.
  const isPlayer = /^(audio|video)$/.test(asked.get("sec-fetch-dest") ?? "");
  if (isPlayer && isContentSig(content) && wanted !== content) {
    headers.set("location", `${url.split("?")[0]}?${content}`);
    return new Response(null, { status: 307, headers });
  }

  headers.set("content-type", entry.mime);
  headers.set("cache-control", "no-store"); // the file may change under its handle
  headers.set("last-modified", new Date(entry.mtimeMs).toUTCString());
  return answerFile(request, file.size, headers, (range) => {
    const pieces = streamFile(path, range);
    return entry.kept ? pieces : ReadableStream.from(unlessWritten(path, file, pieces));
  });
}

const isContentSig = (text?: string) => contentSig.safeParse(text).success;

/** The media keep's files are never written again, only their times are. */
function isSame({ kept, size, mtimeMs }: Entry, file: Stats): boolean {
  return kept === true || (size === file.size && mtimeMs === file.mtimeMs);
}

/**
 * Breaks off when something is written over the file: a page can't tell new pieces from old ones. What is
 * deleted or replaced can be read to its end, but another file may have come before the first piece was read.
 */
async function* unlessWritten(path: string, before: Stats, pieces: AsyncIterable<Uint8Array>) {
  let isOpen = false;
  for await (const piece of pieces) {
    const now = await stat(path).catch(() => before);
    const isIts = now.ino === before.ino ? now.mtimeMs === before.mtimeMs : isOpen;
    if (!isIts) throw new Error(`${path} was changed while a page read it`);
    isOpen = true;
    yield piece;
  }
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
