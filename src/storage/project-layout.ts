import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { folderSegment } from "./file-names.ts";
import { nullIfGone } from "./read-files.ts";

/** The creator's own files, links to originals and copies; its sub-folders are the media groups. */
export const MEDIA_DIR = "media";
/** Media made by the system, agents and models. */
export const GENERATED_DIR = "generated";
export const LIBRARY_DIR = "library";
/** Rendered videos and graphics. */
export const RENDERS_DIR = "renders";
export const DOCS_DIR = "docs";

export const KIND_DIRS = {
  generated: GENERATED_DIR,
  library: LIBRARY_DIR,
  render: RENDERS_DIR,
} as const;

/** A file in "media" that changed this recently may still be in the making. */
export const SETTLED_MS = 2000;
/** The same for files that programs make in the other folders. */
export const APP_SETTLED_MS = 10_000;
/** How long an entry that the editor hasn't taken up is left alone. */
export const UNCONFIRMED_MS = 60_000;

/** Bounds of one walk: levels below a top folder, items in all, and looks at files at a time. */
export const MAX_DEPTH = 8;
export const MAX_ITEMS = 20_000;
export const STAT_BATCH = 16;

/** What a file is to the media book, by the top folder it lies in. */
export function kindAt(path: string): "file" | "generated" | "library" | "render" | null {
  switch (path.split("/", 1)[0]) {
    case MEDIA_DIR:
      return "file";
    case GENERATED_DIR:
      return "generated";
    case LIBRARY_DIR:
      return "library";
    case RENDERS_DIR:
      return "render";
    default:
      return null;
  }
}

export function inMedia(entry: { kind: string }): boolean {
  return entry.kind === "link" || entry.kind === "file" || entry.kind === "copy";
}

export function groupOf(path: string): string {
  const [top, ...rest] = path.split("/");
  return top === MEDIA_DIR ? rest.slice(0, -1).join("/") : "";
}

export function under(path: string, group: string): boolean {
  return path.startsWith(`${MEDIA_DIR}/${group}/`);
}

export function mediaPath(group: string, name: string): string {
  return group ? `${MEDIA_DIR}/${group}/${name}` : `${MEDIA_DIR}/${name}`;
}

/** The path of a media group as the creator typed it, made safe; null when it can't be one. */
export function normalizeGroup(text: string): string | null {
  if (!text.trim()) return "";
  const segments = text.split("/").map((segment) => folderSegment(segment, ""));
  return segments.includes("") ? null : segments.join("/");
}

export function inFolder(folder: string, path: string): string {
  return join(folder, ...path.split("/"));
}

export async function present(
  folder: string,
  entry: { kind: string; path: string },
): Promise<boolean> {
  const found = await lstat(inFolder(folder, entry.path)).catch(nullIfGone);
  if (!found) return false;
  return entry.kind === "link" ? found.isSymbolicLink() : found.isFile() || found.isDirectory();
}

export async function isLink(path: string): Promise<boolean> {
  const found = await lstat(path).catch(() => null);
  return found?.isSymbolicLink() ?? false;
}

export async function entryIno(path: string): Promise<number | null> {
  const found = await lstat(path).catch(() => null);
  return found?.ino ?? null;
}

export function isSymlinkPermissionError(error: unknown): boolean {
  const { code } = error as NodeJS.ErrnoException;
  return code === "EPERM" || code === "EACCES";
}
