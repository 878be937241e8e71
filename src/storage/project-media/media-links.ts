import { link, lstat, rm, symlink } from "node:fs/promises";
import { basename, dirname, relative } from "node:path";
import { cloneInto, makeUnderFreeName, moveToNew } from "../../platform/files/new-files.ts";
import { nullIfGone } from "../../platform/files/read-files.ts";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import { buildFile } from "../../platform/files/write-file.ts";
import {
  isWithin,
  KIND_DIRS,
  kindAt,
  MEDIA_DIR,
  makeFolder,
  mediaPath,
  pathInside,
  placeOf,
  STAT_BATCH,
} from "../project/project-layout.ts";
import type { MediaEntry } from "../project/project-manifest.ts";
import { keepsFile } from "./media-book.ts";
import type { KeptFile, MediaDeps, Original } from "./media-deps.ts";
import { type FileFacts, factsOfFile, factsOfLink, linkName, newEntry } from "./media-entry.ts";
import type { WantedMedia } from "./wanted-media.ts";

/**
 * What a system says that allows no symbolic links, or whose disk knows none, as many external and
 * network disks do. Windows then speaks of a folder.
 */
const NO_LINKS = ["EPERM", "EACCES", "ENOTSUP", "ENOSYS", "EISDIR"];

/** Where a Mac puts what is dragged out of a fresh screenshot or another program, until it has landed. */
const PASSING = /\/TemporaryItems\//;

type Copy = (source: string, target: string) => Promise<void>;

/** Where there are no symbolic links, or the original won't stay, a hard link or a copy takes their place. */
export async function linkFileOrFallback(
  source: string,
  target: string,
  { text = source, copy = cloneInto }: { text?: string; copy?: Copy } = {},
): Promise<"symlink" | "copy"> {
  try {
    if (!PASSING.test(source)) {
      await symlink(text, target);
      return "symlink";
    }
  } catch (error) {
    if (!NO_LINKS.includes((error as NodeJS.ErrnoException).code ?? "")) throw error;
  }
  await giveBytes(source, target, copy);
  return "copy";
}

/** The same bytes under another name: for nothing where the disk can, else as a copy. */
async function giveBytes(source: string, target: string, copy: Copy = cloneInto) {
  await link(source, target).catch(() => copy(source, target));
}

/** Brings an original into a media group. */
export async function makeLink(
  asset: WantedMedia,
  group: string,
  original: Original,
  { folder, now, copy }: MediaDeps,
): Promise<MediaEntry> {
  const place = await makeFolder(folder, mediaPath(group, ""));
  return makeUnderFreeName(place, linkName(asset.label, original.path), async (path) => {
    const text = linkText(folder, path, original);
    const made = await linkFileOrFallback(original.path, path, { text, copy });
    const facts = await factsOfMade(path, made, original);
    return newEntry(asset, mediaPath(group, basename(path)), facts, now());
  });
}

/** Copies a file of the media keep to the top folder of its kind. */
export async function makeCopy(
  asset: WantedMedia,
  kept: KeptFile,
  { folder, now }: MediaDeps,
): Promise<MediaEntry> {
  const top = kept.class === "copy" ? MEDIA_DIR : KIND_DIRS[kept.class];
  const place = await makeFolder(folder, top);
  return makeUnderFreeName(place, linkName(asset.label, kept.name), async (path) => {
    await cloneInto(kept.path, path);
    const facts = { ...factsOfFile(kept.class, await lstat(path)), source: kept.source };
    return newEntry(asset, `${top}/${basename(path)}`, facts, now());
  });
}

/** Notes a file that lies in the project already. Null when it lies in no folder of media. */
export async function noteInside(
  asset: WantedMedia,
  file: string,
  { folder, now }: MediaDeps,
): Promise<MediaEntry | null> {
  const path = pathInside(folder, file);
  const kind = path && kindAt(path);
  const found = kind && (await lstat(file).catch(nullIfGone));
  if (!found) return null;
  const entry = newEntry(asset, path, factsOfFile(kind, found), now());
  return asset.inIndex ? { ...entry, confirmed: false, found: true } : entry;
}

/** Whether something of an entry's kind lies at its path. */
export async function isInPlace(folder: string, { path, kind }: MediaEntry): Promise<boolean> {
  const found = await lstat(await placeOf(folder, path)).catch(nullIfGone);
  return found !== null && found.isSymbolicLink() === (kind === "link");
}

/** Moves an entry's file into a media group. */
export async function moveEntry(folder: string, entry: MediaEntry, group: string, name: string) {
  const from = await placeOf(folder, entry.path);
  const place = await makeFolder(folder, mediaPath(group, ""));
  entry.name = await makeUnderFreeName(place, name, async (path) => {
    await moveToNew(from, path);
    return basename(path);
  });
  entry.path = mediaPath(group, entry.name);
}

/** Leads links that are broken, each at its place, to where files of their content lie now. */
export async function repoint(broken: Map<MediaEntry, string>, deps: MediaDeps) {
  const { folder, failures } = deps;
  const fail = (error: unknown) => {
    failures.push(error);
    return null;
  };
  const found = await sideBySide(broken, STAT_BATCH, async ([entry, place]) => {
    const original = await deps.original(entry.sig).catch(fail);
    const mayLead = original && (isWithin(folder, original.path) || deps.linkable(original.path));
    return mayLead ? [{ entry, place, original }] : [];
  });
  const links = found.flat();
  for (const { entry, original } of links) entry.original = original.path;
  // The stored book knows first what the links will say: by that they are found when they are moved.
  if (links.length) await deps.save();
  await sideBySide(links, STAT_BATCH, ({ entry, place, original }) =>
    aim(folder, entry, place, original).catch(fail),
  );
}

/** Gives a link another original. The old link stays until the new one takes its place. */
export async function aim(folder: string, entry: MediaEntry, place: string, original: Original) {
  let made: Made = "symlink";
  const text = linkText(folder, place, original);
  const build = async (part: string) => {
    made = await linkFileOrFallback(original.path, part, { text });
  };
  await buildFile(place, build);
  Object.assign(entry, await factsOfMade(place, made, original));
}

/** Puts a file itself in the place of a link to it. */
export async function takeOver(entry: MediaEntry, place: string, file: string) {
  await buildFile(place, (part) => giveBytes(file, part));
  Object.assign(entry, factsOfFile("file", await lstat(place)));
}

/** Takes an entry's file out of the project. The creator's own files stay, and are only hidden. */
export async function letGo(
  entry: MediaEntry,
  { folder, trash }: Pick<MediaDeps, "folder" | "trash">,
): Promise<"gone" | "hidden"> {
  if (keepsFile(entry)) {
    entry.hidden = true;
    entry.inIndex = false;
    return "hidden";
  }
  const place = await placeOf(folder, entry.path);
  const found = await lstat(place).catch(nullIfGone);
  // Where there are no symbolic links, the creator's original shares its bytes with what lies here.
  const isShared = entry.kind === "copy" && found !== null && found.nlink > 1;
  if (isShared || (entry.kind === "link" && found?.isSymbolicLink())) await rm(place);
  else if (entry.kind !== "link" && found) await trash(place);
  return "gone";
}

/** Removes what was made for entries that the book doesn't get. */
export async function removeMade({ folder, made }: MediaDeps) {
  for (const { path } of made) {
    await rm(await placeOf(folder, path), { force: true }).catch(() => {});
  }
}

type Made = Awaited<ReturnType<typeof linkFileOrFallback>>;

async function factsOfMade(place: string, made: Made, original: Original): Promise<FileFacts> {
  const own = await lstat(place);
  return made === "copy" ? factsOfFile("copy", own) : factsOfLink(original, own.ino);
}

/** Within a project links are relative, so that they outlive its next title. */
export function linkText(folder: string, place: string, { path }: Pick<Original, "path">): string {
  return isWithin(folder, path) ? relative(dirname(place), path) : path;
}
