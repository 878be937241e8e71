import { lstat, realpath, stat } from "node:fs/promises";
import { dirname, join, relative, sep } from "node:path";
import { mendableFault } from "../../core/mendable-faults.ts";
import { folderSegment, placeIn } from "../../platform/files/file-names.ts";
import { makeFolders } from "../../platform/files/new-files.ts";
import { nullIfGone } from "../../platform/files/read-files.ts";

/** The creator's own files, links to originals and copies; its sub-folders are the media groups. */
export const MEDIA_DIR = "media";
/** Media made by the system, agents and models. */
export const GENERATED_DIR = "generated";
export const LIBRARY_DIR = "library";
/** Rendered videos and graphics. */
export const RENDERS_DIR = "renders";
export const DOCS_DIR = "docs";
/** Colour looks travel with their project. */
export const LUTS_DIR = "luts";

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

/** The path without its last segment. */
export function parentOf(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf("/")));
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

/** The same for a project, where a group may also lie behind a link that leads out: null. */
export async function groupIn(folder: string, text: string): Promise<string | null> {
  const group = normalizeGroup(text);
  if (group === null) return null;
  return (await leadsInto(folder, await placeOf(folder, mediaPath(group, "")))) ? group : null;
}

export function inFolder(folder: string, path: string): string {
  return join(folder, ...path.split("/"));
}

/** Where a file of a project lies, or would lie: its folders and itself as the disk spells them. */
export async function placeOf(folder: string, path: string): Promise<string> {
  if (path.normalize("NFD") === path) return inFolder(folder, path);
  return placeIn(folder, path.split("/"));
}

export function diskIsAway(cause?: unknown): never {
  throw mendableFault("disk.away", cause);
}

/** Makes a folder in a project's own, which must be there: without it, its disk is away. */
export async function makeFolder(folder: string, path: string): Promise<string> {
  if (!(await stat(folder).catch(nullIfGone))) diskIsAway();
  const place = await placeOf(folder, path);
  await makeFolders(place);
  return place;
}

/** The path inside a project of a file that lies there; null for any other. */
export function pathInside(folder: string, file: string): string | null {
  if (!isWithin(folder, file)) return null;
  return relative(folder, file).split(sep).join("/").normalize("NFC");
}

/** Whether a path is a folder's own or leads into it. */
export function isWithin(folder: string, path: string): boolean {
  return path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
}

/**
 * Whether a place lies in a project's folder when all links are followed. What isn't there yet would
 * be made there.
 */
export async function leadsInto(folder: string, place: string): Promise<boolean> {
  const root = await realpath(folder);
  for (let at = place; at !== folder; at = dirname(at)) {
    if (await lstat(at).catch(nullIfGone)) {
      const real = await realpath(at).catch(nullIfGone);
      return real !== null && real !== root && isWithin(root, real);
    }
  }
  return true;
}
