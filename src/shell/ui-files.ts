import { existsSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { extname, isAbsolute, join, relative, sep } from "node:path";
import { isSitePath, UI_DIR_OVERRIDE } from "../core/origins.ts";
import { bundle } from "../platform/bundle.ts";
import { answerFile, streamFile } from "../platform/file-answers.ts";
import { folder } from "../platform/identity.ts";
import type { SchemeRequest } from "../platform/schemes.ts";
import { uiContentType } from "./content-types.ts";

/** Up to this size a file is read at once. */
const MAX_INLINE_FILE_BYTES = 512 * 1024;

const NEVER_SERVED = /^\/_serverFn(\/|$)/;
const LONG_LIVED = /^(creative-skills|skill-art|model-icons|studio\/editing-skills)\//;
const FOR_GOOD = "public, max-age=31536000, immutable";
const FOR_LONG = "public, max-age=2592000, stale-while-revalidate=86400";

let chosen: string | null = null;

/** The editor that came with the application. */
export function bundledUiDir(): string {
  return UI_DIR_OVERRIDE ?? join(folder("resources"), "ui");
}

export function currentUiDir(): string {
  return chosen ?? bundledUiDir();
}

/** Takes the editor from another folder from the next request on; null goes back to the built-in. */
export function serveUiFrom(dir: string | null) {
  chosen = dir;
}

/** A file of the editor, by its path inside the UI folder, with "/" between the names. */
export type UiFile = { root: string; name: string };

export type UiTarget =
  { kind: "site" | "missing" | "shell" } | ({ kind: "file"; isImmutable: boolean } & UiFile);

/** What a path of the UI origin means, as it was sent. */
export function uiTarget(root: string, pathname: string): UiTarget {
  if (isSitePath(pathname)) return { kind: "site" };
  const path = decoded(pathname);
  if (path === null || NEVER_SERVED.test(path)) return { kind: "missing" };
  const inside = relative(root, join(root, path));
  if (inside === ".." || inside.startsWith(`..${sep}`) || isAbsolute(inside)) {
    return { kind: "missing" };
  }
  const name = inside.replaceAll(sep, "/");
  const isPage = path.endsWith("/") || !name.slice(name.lastIndexOf("/") + 1).includes(".");
  if (isPage) return { kind: "shell" };
  return { kind: "file", root, name, isImmutable: name.startsWith("assets/") };
}

function decoded(pathname: string): string | null {
  try {
    const path = decodeURIComponent(pathname);
    return /[\0\\]/.test(path) ? null : path;
  } catch {
    return null;
  }
}

function uiCacheControl(name: string): string {
  if (name.startsWith("assets/")) return FOR_GOOD;
  return LONG_LIVED.test(name) ? FOR_LONG : "no-cache";
}

/** Answers with a file of the editor, or with nothing when it can't be had. */
export async function fromDisk(
  request: SchemeRequest,
  { root, name }: UiFile,
  mimeFor: (name: string) => string,
): Promise<Response | null> {
  const path = join(root, name);
  const file = await stat(path).catch(() => null);
  if (!file?.isFile()) return null;
  const { size, mtimeMs, mtime } = file;
  const headers = new Headers({
    "content-type": uiContentType(name, mimeFor),
    "cache-control": uiCacheControl(name),
    etag: `"${size}-${Math.floor(mtimeMs)}"`,
    "last-modified": mtime.toUTCString(),
    "x-content-type-options": "nosniff",
  });
  if (size > MAX_INLINE_FILE_BYTES) {
    return answerFile(request, size, headers, (range) => streamFile(path, range));
  }
  const bytes = await readFile(path).catch(() => null);
  if (bytes?.length !== size) return null; // it was changed meanwhile
  return answerFile(request, size, headers, ({ start, end }) => bytes.subarray(start, end + 1));
}

/** In development, a script of the editor may lie there as its source. */
export async function fromSource({ root, name }: UiFile): Promise<Response | null> {
  if (extname(name) !== ".js") return null;
  const source = join(root, name.replace(/js$/, "ts"));
  if (!existsSync(source)) return null;
  const headers = { "content-type": "text/javascript; charset=utf-8", "cache-control": "no-cache" };
  return new Response(await bundle(source), { headers });
}
