import { lstat, readlink, rmdir, stat, symlink } from "node:fs/promises";
import { basename, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { isSafeFolderName } from "../../platform/files/file-names.ts";
import { moveToNew } from "../../platform/files/new-files.ts";
import { entriesBelow, entriesIn, nullIfGone } from "../../platform/files/read-files.ts";
import { contentSigForFile } from "../media/content-signature.ts";
import { kindFor } from "../media/media-kinds.ts";
import { MEDIA_DIR, makeFolder, parentOf, pathInside, placeOf } from "./project-layout.ts";
import type { MediaEntry, ProjectManifest } from "./project-manifest.ts";

/** So many of a project's files tell whether a folder is its own. */
const MOST_LOOKED_AT = 50;
/** Disks and programs that copy files keep the time of a change, but not to the millisecond. */
const SAME_TIME_MS = 2000;

/**
 * What stays the same when a folder gets another name. A disk may give a number again, so its birth counts
 * too: where that isn't told, nothing stays the same.
 */
export async function markOf(folder: string): Promise<ProjectManifest["folderMark"]> {
  const { ino, birthtimeMs: bornMs } = await stat(folder);
  return bornMs > 0 ? { ino, bornMs } : undefined;
}

/**
 * The folder beside a project's former one that is the same under another name, or that has most of its
 * files and few others: then it came here anew from another computer. Else it is another project's of that
 * computer, which may share a film or a logo with this one.
 */
export async function renamedFolder(
  root: string,
  { media, folderMark }: Pick<ProjectManifest, "media" | "folderMark">,
  isTaken: (folder: string) => boolean,
): Promise<string | null> {
  const known = tellingFiles(media);
  let best: { folder: string | null; count: number } = { folder: null, count: known.length / 2 };
  for (const item of await entriesIn(root).catch(() => [])) {
    const folder = join(root, item.name);
    if (!item.isDirectory() || !isSafeFolderName(item.name) || isTaken(folder)) continue;
    const mark = await markOf(folder).catch(() => undefined);
    if (mark && isDeepStrictEqual(mark, folderMark)) return folder;
    const found = await Promise.all(known.map((entry) => isFileOf(folder, entry)));
    const count = found.filter(Boolean).length;
    if (count > best.count && (await isMostlyOf(folder, media))) best = { folder, count };
  }
  return best.folder;
}

function tellingFiles(media: MediaEntry[]): MediaEntry[] {
  const files = media.filter(({ kind }) => kind !== "link"); // links often don't get to other computers
  return (files.length ? files : media).slice(-MOST_LOOKED_AT);
}

/** Whether a folder beside a project's has most of these files. The other computer may have changed some since. */
export async function isBeside(
  root: string,
  files: MediaEntry[],
  isTaken: (folder: string) => boolean,
): Promise<boolean> {
  for (const item of await entriesIn(root).catch(() => [])) {
    const folder = join(root, item.name);
    if (!item.isDirectory() || isTaken(folder)) continue;
    if (await hasMost(folder, files)) return true;
  }
  return false;
}

/**
 * Whether a folder with most of a project's files is only a copy, such as a backup: it also has the `rest` that
 * is still in the project, or was there before that came.
 */
export async function isCopy(folder: string, rest: MediaEntry[]): Promise<boolean> {
  const { bornMs = Number.POSITIVE_INFINITY } = (await markOf(folder).catch(() => null)) ?? {};
  return rest.some(({ addedAt }) => addedAt > bornMs) || hasMost(folder, rest);
}

/** Whether most of these files of a project's folder lie in another one, each at the same place. */
async function hasMost(folder: string, files: MediaEntry[]): Promise<boolean> {
  const found = await Promise.all(tellingFiles(files).map((entry) => isFileOf(folder, entry)));
  return found.filter(Boolean).length > found.length / 2;
}

/** Whether a folder holds more than links. */
export async function hasFiles(folder: string): Promise<boolean> {
  const items = await entriesBelow(folder).catch(() => []);
  return items.some((item) => item.isFile() && !item.name.startsWith("."));
}

/** Whether a project's folder is there, and not only what is left of one that was moved file by file. */
export async function isInPlace(folder: string, media: MediaEntry[]): Promise<boolean> {
  if (!(await lstat(folder).catch(nullIfGone))) return false;
  if (media.length === 0) return true;
  for (const { path } of media) {
    try {
      if (await lstat(await placeOf(folder, path)).catch(nullIfGone)) return true;
    } catch {
      return true; // what can't be read now may be there
    }
  }
  return false;
}

/** Takes along what a project still has in its former folder, as links, which aren't synchronised everywhere. */
export async function takeRest(former: string, folder: string, media: MediaEntry[]) {
  for (const { path } of media) {
    const file = await placeOf(former, path).catch(() => "");
    if (!(await lstat(file).catch(() => null))) continue;
    try {
      await moveToNew(file, join(await makeFolder(folder, parentOf(path)), basename(file)));
    } catch {
      // It has come there already, or can't be moved: then it stays where the creator finds it.
    }
  }
  const items = await entriesBelow(former).catch(() => []);
  const folders = items.filter((item) => item.isDirectory());
  const inside = folders.map(({ parentPath, name }) => join(parentPath, name));
  for (const empty of [former, ...inside].sort().reverse()) await rmdir(empty).catch(() => {});
}

/**
 * Makes the links anew that a folder lacks since it was copied: many disks, clouds and programs leave them out,
 * and no creator has removed them. Answers the media without those whose disk takes no links.
 */
export async function withLinks(folder: string, media: MediaEntry[]): Promise<MediaEntry[]> {
  const kept: MediaEntry[] = [];
  for (const entry of media) {
    const { path, original } = entry;
    try {
      if (original && !(await lstat(await placeOf(folder, path)).catch(nullIfGone))) {
        const place = join(await makeFolder(folder, parentOf(path)), basename(path));
        await symlink(original, place);
        entry.entryIno = (await lstat(place)).ino;
      }
      kept.push(entry);
    } catch {
      // It isn't known any more, and so comes as a copy.
    }
  }
  return kept;
}

/** Whether most of the creator's media in a folder are at places that a project's media book knows. */
async function isMostlyOf(folder: string, media: MediaEntry[]): Promise<boolean> {
  const known = new Set(media.map(({ path }) => path));
  const top = join(folder, MEDIA_DIR);
  const items = await entriesBelow(top).catch(() => []);
  const files = items.filter((item) => !item.isDirectory() && kindFor(item.name) !== null);
  const own = files.filter(({ parentPath, name }) =>
    known.has(pathInside(folder, join(parentPath, name)) ?? ""),
  );
  return own.length >= files.length / 2;
}

async function isFileOf(folder: string, entry: MediaEntry): Promise<boolean> {
  const place = await placeOf(folder, entry.path).catch(() => "");
  const target = entry.kind === "link" && (await readlink(place).catch(() => null));
  if (target && target === entry.original) return true;
  // A link may have come as the file that it led to.
  const file = await lstat(place).catch(() => null);
  if (!file?.isFile() || file.size !== entry.size) return false;
  if (Math.abs(file.mtimeMs - entry.mtimeMs) < SAME_TIME_MS) return true;
  return (await contentSigForFile(place).catch(() => null)) === entry.sig; // it was copied without its time
}
