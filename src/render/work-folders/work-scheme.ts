/*
 * Answers requests of the work scheme with files of open work folders. A request passes through
 * fixed steps: its token gives the folder, its path gives a file inside it, and the file comes
 * from the skill store if that has it, else from disk. HTML that the editor plays gets the live
 * bridge on the way out and is sent whole, while other files on disk can be sent in ranges. The
 * handler keeps no state of its own; closing a folder in WorkFolders takes effect with the next
 * request.
 */
import { readFile, stat } from "node:fs/promises";
import { extname } from "node:path";
import { scoped } from "../../core/log.ts";
import { WORK_SCHEME } from "../../core/schemes.ts";
import { defaultSession } from "../../platform/browser/session.ts";
import { answerFile, streamFile } from "../../platform/file-answers.ts";
import { asOnDisk } from "../../platform/files/file-names.ts";
import type { SchemeHandler, SchemeRequest } from "../../platform/schemes.ts";
import { injectLiveHostBridge, isLiveHostHtmlRequest } from "./live-host.ts";
import type { WorkFolders } from "./work-folders.ts";
import { readableIn, sessionSkillPath, workFilePath } from "./work-paths.ts";

/** Gives a file of the installed skills by its package and its path in it. */
export type SkillFileReader = (path: string) => Promise<Uint8Array<ArrayBuffer> | null>;

type Needs = {
  /** The content type of a media file's name, "application/octet-stream" for any other. */
  mimeFor(name: string): string;
  /**
   * Without a reader, or when it gives null, a skill's file is looked for on disk.
   */
  skillFile?: SkillFileReader;
};

/**
 * Keys are in lower case because the extension is lowered before the lookup. This table goes
 * before mimeFor, which is asked only for extensions that it lacks.
 */
const TEXT_TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".htm": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".svg": "image/svg+xml",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
  ".ttf": "font/ttf",
  ".otf": "font/otf",
};

/** Serves open work folders to every page that knows their tokens. */
export function installWorkProtocol(folders: WorkFolders, needs: Needs) {
  defaultSession.schemes.handle(WORK_SCHEME, createWorkProtocolHandler(folders, needs));
  scoped("work").info(`protocol ${WORK_SCHEME}:// installed`);
}

/** Answers a page of another session as one of the application's windows would be. */
export const askDefaultSession: SchemeHandler = ({ url, method, headers }) =>
  defaultSession.schemes.request(url, { method, headers });

export function createWorkProtocolHandler(folders: WorkFolders, needs: Needs): SchemeHandler {
  return async (request) => {
    const { method, url } = request;
    if (method !== "GET" && method !== "HEAD") return refusal(405, "method not allowed");
    const [, token = "", path = "/"] = /^[^:]+:\/\/([^/?#]*)([^?#]*)/.exec(url) ?? [];
    const root = folders.root(token);
    const meant = root === null ? null : workFilePath(root, path);
    // An unknown token and a path that leads outside get the same answer, which doesn't tell a
    // page which of the two it was.
    if (root === null || meant === null) return refusal(404, "not found");
    // The disk may spell a name in another Unicode form than the address, so all later steps use
    // the spelling found there.
    const file = await asOnDisk(meant);

    const headers = new Headers({
      "access-control-allow-origin": "*",
      "cache-control": "no-store",
      "content-type": TEXT_TYPES[extname(file).toLowerCase()] ?? needs.mimeFor(file),
    });
    // The store is asked before the disk is touched, so a skill's file is served even when the
    // folder has no copy of it.
    const skill = sessionSkillPath(root, file);
    const kept = skill === null ? null : await needs.skillFile?.(skill);
    if (kept) return answerWhole(request, file, kept, headers);
    return (await answerFromDisk(request, root, file, headers)) ?? refusal(404, "not found");
  };
}

async function answerFromDisk(
  request: SchemeRequest,
  root: string,
  file: string,
  headers: Headers,
): Promise<Response | null> {
  // Has to come before stat and the reading, as both follow links wherever they lead.
  if (!(await readableIn(root, file))) return null;
  const found = await stat(file).catch(() => null);
  if (!found?.isFile()) return null;
  headers.set("last-modified", found.mtime.toUTCString());
  if (!isLiveHostHtmlRequest(request.url, file)) {
    // The size found above is what ranges are measured against; the bytes are streamed only for
    // the range that is sent.
    return answerFile(request, found.size, headers, (range) => streamFile(file, range));
  }
  // The file may vanish after stat, in which case null leads to a 404 like any missing file.
  const page = await readFile(file).catch(() => null);
  return page && answerWhole(request, file, page, headers);
}

async function answerWhole(
  { method, url }: SchemeRequest,
  file: string,
  content: Uint8Array<ArrayBuffer>,
  headers: Headers,
): Promise<Response> {
  let body = content;
  if (isLiveHostHtmlRequest(url, file)) {
    // The page is decoded as UTF-8, changed and encoded again, so the length is counted from the
    // new bytes and not from the text.
    body = Buffer.from(await injectLiveHostBridge(new TextDecoder().decode(content)));
    headers.set("content-length", String(body.length));
  }
  // HEAD goes through the same work, so its headers match those of a GET; only the body is
  // dropped.
  return new Response(method === "HEAD" ? null : body, { headers });
}

function refusal(status: number, text: string): Response {
  return new Response(text, { status, headers: { "content-type": "text/plain" } });
}
