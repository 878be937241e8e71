import { lstat, readlink, realpath } from "node:fs/promises";
import { join } from "node:path";
import { byName } from "../../platform/files/file-names.ts";
import { entriesIn, type FolderEntry, nullIfGone } from "../../platform/files/read-files.ts";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import { kindFor } from "../media/media-kinds.ts";
import { reachFile } from "../media/reach-file.ts";
import {
  APP_SETTLED_MS,
  GENERATED_DIR,
  LIBRARY_DIR,
  LUTS_DIR,
  MAX_DEPTH,
  MAX_ITEMS,
  MEDIA_DIR,
  RENDERS_DIR,
  SETTLED_MS,
  STAT_BATCH,
} from "../project/project-layout.ts";
import type { MediaBook } from "../project/project-manifest.ts";
import { isMediaName } from "./media-book.ts";

/** Folders whose sub-folders hold nothing to show: that of a render has its page. */
const FLAT_DIRS = [RENDERS_DIR, LUTS_DIR];

/** An item in a project's folder. */
export type Place = {
  /** From the project's folder, composed (NFC), as the book has it. */
  path: string;
  /** Where it lies, as the disk spells it. */
  full: string;
};

export type FoundFile = Place & { isLink: boolean };

/** A file or link as it is: links are not followed. */
export type WalkItem = Place & {
  /** What a link says; null for a file. */
  target: string | null;
  ino: number;
  /** 0 where the disk doesn't tell. */
  bornMs: number;
  mtimeMs: number;
  size: number;
};

/** The creator's files and links in "media" and its groups, within bounds. */
export async function walkMedia(folder: string) {
  const files: FoundFile[] = [];
  const groups: string[] = [];
  let isWhole = true;
  let seen = 0;

  async function read(place: Place, depth: number) {
    if (seen > MAX_ITEMS) return;
    const folders: Place[] = [];
    const items = await itemsIn(place.full).catch(() => {
      isWhole = false;
      return [];
    });
    for (const item of items) {
      if (++seen > MAX_ITEMS) break;
      if (item.name.startsWith(".")) continue;
      if (item.isDirectory()) folders.push(inside(place, item));
      else if (item.isFile() || item.isSymbolicLink()) files.push(inside(place, item));
    }
    for (const { path } of folders) groups.push(path.slice(MEDIA_DIR.length + 1));
    if (depth < MAX_DEPTH) for (const one of folders) await read(one, depth + 1);
  }

  await read({ path: MEDIA_DIR, full: join(folder, MEDIA_DIR) }, 0);
  groups.sort((a, b) => a.localeCompare(b));
  return { files, groups, isWhole };
}

/** The files that the system and agents make, within bounds. */
export async function walkMade(
  folder: string,
  tops = [GENERATED_DIR, LIBRARY_DIR, RENDERS_DIR],
): Promise<FoundFile[]> {
  const files: FoundFile[] = [];

  async function read(place: Place, depth: number) {
    const folders: Place[] = [];
    for (const item of await itemsIn(place.full).catch(() => [])) {
      if (files.length >= MAX_ITEMS) return;
      if (item.name.startsWith(".")) continue;
      if (item.isFile()) files.push(inside(place, item));
      else if (item.isDirectory()) folders.push(inside(place, item));
    }
    if (depth >= MAX_DEPTH || FLAT_DIRS.includes(place.path)) return;
    for (const one of folders) await read(one, depth + 1);
  }

  for (const top of tops) await read({ path: top, full: join(folder, top) }, 0);
  return files;
}

/** Looks at files and links. What has gone meanwhile is left out, like what can't be read. */
export async function lookAt(places: Place[]): Promise<WalkItem[]> {
  const items = await sideBySide(places, STAT_BATCH, async (place) => {
    try {
      const found = await lstat(place.full);
      const target = found.isSymbolicLink() ? await readlink(place.full) : null;
      const { ino, birthtimeMs: bornMs, mtimeMs, size } = found;
      return [{ ...place, target, ino, bornMs, mtimeMs, size }];
    } catch {
      return [];
    }
  });
  return items.flat();
}

/** The media in a project's folder that its book doesn't know and that no program still writes. */
export async function discover(folder: string, book: MediaBook, now: number): Promise<WalkItem[]> {
  const known = new Set(book.media.map(({ path }) => path));
  const isNew = ({ path }: Place) => !known.has(path);
  const isMediaFile = ({ path, size, mtimeMs }: WalkItem, settledMs: number) =>
    isMediaName(path) && size > 0 && Math.abs(now - mtimeMs) > settledMs;

  const found: WalkItem[] = [];
  for (const item of await lookAt((await walkMedia(folder)).files.filter(isNew))) {
    const isMedia = item.target === null ? isMediaFile(item, SETTLED_MS) : await leadsToMedia(item);
    if (isMedia) found.push(item);
  }
  const made = await lookAt((await walkMade(folder)).filter(isNew));
  return [...found, ...made.filter((item) => isMediaFile(item, APP_SETTLED_MS))];
}

async function leadsToMedia({ full, target }: WalkItem): Promise<boolean> {
  if (!(await reachFile(full).catch(() => null))) return false;
  return kindFor(await realpath(full).catch(() => String(target))) !== null;
}

async function itemsIn(folder: string): Promise<FolderEntry[]> {
  return ((await entriesIn(folder).catch(nullIfGone)) ?? []).sort(byName);
}

function inside({ path, full }: Place, item: FolderEntry): FoundFile {
  const { name } = item;
  const isLink = item.isSymbolicLink();
  return { path: `${path}/${name.normalize("NFC")}`, full: join(full, name), isLink };
}
