/*
 * Renames, moves, removes and trashes the files that the media panel shows, and keeps the media
 * book in step with the disk. Paths are checked and turned into places on disk first, and a rename
 * reaches the book's entry only once the disk has it. removeFiles decides what becomes of each
 * entry and hands those whose file must go to trashFiles in one batch, which then asks the disk
 * what is really gone. The functions change the caller's book object in place.
 */
import { lstat, rm } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import type { Removal, RenamedFile } from "../../core/answers/panel.ts";
import { mendableFault } from "../../core/mendable-faults.ts";
import { folderSegment, nameIn } from "../../platform/files/file-names.ts";
import { move } from "../../platform/files/move.ts";
import { makeUnderFreeName, moveToNew } from "../../platform/files/new-files.ts";
import { isOwnName } from "../../platform/files/own-name.ts";
import { nullIfGone } from "../../platform/files/read-files.ts";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import { kindFor } from "../media/media-kinds.ts";
import {
  GENERATED_DIR,
  LIBRARY_DIR,
  LUTS_DIR,
  MEDIA_DIR,
  makeFolder,
  mediaPath,
  parentOf,
  RENDERS_DIR,
} from "../project/project-layout.ts";
import type { MediaBook, MediaEntry } from "../project/project-manifest.ts";
import { noteGone } from "../project-media/asset-swaps.ts";
import { giveLabel, isMade, tombstone } from "../project-media/media-book.ts";
import type { MediaDeps, ProjectMedia } from "../project-media/media-deps.ts";
import { letGo, moveEntry } from "../project-media/media-links.ts";
import { shown } from "./media-panel.ts";
import { groupAt, ownPath } from "./panel-paths.ts";

/**
 * Kinds of book entries that moveFiles takes. One of another kind is passed over without an error.
 */
const MOVABLE = ["link", "file", "copy", "generated", "library"];
const AT_ONCE = 20;
/**
 * Concerns files that the book has no entry for. Renders and LUTs aren't listed, so moveFiles
 * leaves them where they are.
 */
const MOVABLE_FROM = [MEDIA_DIR, GENERATED_DIR, LIBRARY_DIR];

/** Gives a file another name. Its kind of file stays, whatever the creator types. */
export async function renameFile(
  from: string,
  name: string,
  { folder, book }: ProjectMedia,
): Promise<RenamedFile> {
  const { path, place } = await ownFile(folder, from);
  if (topOf(path) === LUTS_DIR) throw new Error("a LUT keeps its name");
  const typed = folderSegment(name, "");
  if (!typed) throw new Error("not a file name");
  const extension = extname(path);
  // Endings are compared without regard to case. For "lake.mp4", "sea" becomes "sea.mp4",
  // "sea.MP4" stays as typed, and "sea.mov" becomes "sea.mov.mp4".
  const isSameKind = extname(typed).toLowerCase() === extension.toLowerCase();
  const label = isSameKind ? typed : `${typed}${extension}`;

  const entry = shown(book, path);
  const renamed = { assetId: entry?.assetId ?? null, path: `${parentOf(path)}/${label}`, label };
  if (renamed.path === path) return renamed;
  if (await isOwnName(place, label)) {
    await move(place, join(dirname(place), label));
  } else {
    const there = await nameIn(dirname(place), label);
    await moveToNew(place, join(dirname(place), there ?? label)).catch(explainTaken);
  }
  // Reached only when the move on disk succeeded, so a taken name leaves the entry with its old
  // path and label.
  if (entry) {
    Object.assign(entry, { path: renamed.path, name: label });
    giveLabel(entry, label);
  }
  return renamed;
}

/** Moves files into a media group. What was made or came from the library is the creator's copy there. */
export async function moveFiles(paths: string[], into: string, { folder, book }: ProjectMedia) {
  const group = await groupAt(folder, into);
  if (group === null) throw new Error("media moves only into the media folder");
  for (const one of paths) {
    const { path, place } = await ownFile(folder, one);
    // A file that is in the group already stays, as a search for a free name there would meet the
    // file's own.
    if (`${parentOf(path)}/` === mediaPath(group, "")) continue;
    const entry = shown(book, path);
    if (entry) {
      if (!MOVABLE.includes(entry.kind)) continue;
      await moveEntry(folder, entry, group, basename(path));
      if (isMade(entry)) entry.kind = "copy";
    } else if (MOVABLE_FROM.includes(topOf(path))) {
      const target = await makeFolder(folder, mediaPath(group, ""));
      await makeUnderFreeName(target, basename(path), (free) => moveToNew(place, free));
    }
  }
}

/**
 * Takes files out of the project. The creator's own files stay on disk, and so do copies of media
 * `inUse` that have no other file here.
 */
export async function removeFiles(
  paths: string[],
  inUse: ReadonlySet<string>,
  deps: MediaDeps,
): Promise<Removal> {
  const { folder, book } = deps;
  const removed: string[] = [];
  const leaving = new Map<MediaEntry, string>();
  const usedElsewhere = ({ sig, assetId }: MediaEntry) => {
    const isSpare = (one: MediaEntry) => one.sig === sig && !one.hidden && one.assetId !== assetId;
    // Entries already on their way out don't count as spares. If two copies of one media in use
    // are removed together, the first leaves because the second is there, and the second is then
    // hidden instead of trashed.
    return inUse.has(sig) && !book.media.some((one) => isSpare(one) && !leaving.has(one));
  };
  try {
    for (const one of paths) {
      const { path, place } = await ownPath(folder, one);
      const entry = shown(book, path);
      if (!entry) {
        // Without an entry, only a link whose ending belongs to no media kind is deleted. Other
        // files that the book doesn't know stay untouched.
        const isPlainLink = kindFor(path) === null && (await lookAt(place))?.isSymbolicLink();
        if (isPlainLink) await rm(place);
        continue;
      }
      if (entry.kind !== "link" && usedElsewhere(entry)) {
        Object.assign(entry, { hidden: true, inIndex: false });
      } else {
        // Only notes the file. The trashing waits until the loop is through, so that all files go
        // in one call.
        const trash = async () => void leaving.set(entry, path);
        const isGone = (await letGo(entry, { folder, trash })) === "gone";
        if (leaving.has(entry)) continue;
        if (isGone) drop(book, entry);
      }
      removed.push(entry.assetId);
    }
  } finally {
    tombstone(book, removed); // also before a failure, or they would come back
  }
  const gone = await trashFiles([...leaving.values()], deps);
  return { removed: [...removed, ...gone.removed], trashed: gone.trashed };
}

/** Moves files to the trash, the creator's own too. Of a link only the link goes. */
export async function trashFiles(
  paths: string[],
  { folder, book, trash }: MediaDeps,
): Promise<Removal> {
  const removed: string[] = [];
  const trashed: string[] = [];
  const asked = await sideBySide(paths, AT_ONCE, async (one) => {
    const own = await ownPath(folder, one);
    const file = await lookAt(own.place);
    return { ...own, isLink: file?.isSymbolicLink(), isFile: file && !file.isSymbolicLink() };
  });
  // Folders count as files here, since only links and empty places are excluded. A path where
  // nothing lies is in neither group, yet its entry is still dropped below.
  const files = asked.filter(({ isFile }) => isFile);
  try {
    for (const { place, isLink } of asked) if (isLink) await rm(place);
    if (files.length > 0) await trash(...files.map(({ place }) => place));
  } finally {
    const pages: string[] = [];
    // The disk is asked again, because trash may fail after it has taken some of the files. Those
    // that are gone leave the book even then.
    for (const { path, place, isFile } of asked) {
      if (await lookAt(place)) continue; // it could not be moved
      if (isFile) {
        trashed.push(path);
        pages.push(...(await pageOf(path, place)));
      }
      const entry = book.media.find((entry) => entry.path === path);
      if (entry) {
        drop(book, entry);
        removed.push(entry.assetId);
      }
    }
    tombstone(book, removed);
    if (pages.length > 0) await trash(...pages);
  }
  return { removed, trashed };
}

/** A render may have a folder beside it, of its own name, with the page that it was made from. */
async function pageOf(path: string, place: string): Promise<string[]> {
  const extension = extname(place);
  // Without an extension there would be no shorter name to look for: slice(0, -0) gives an empty
  // string.
  if (topOf(path) !== RENDERS_DIR || !extension) return [];
  const page = place.slice(0, -extension.length);
  return (await lookAt(page))?.isDirectory() ? [page] : [];
}

function drop(book: MediaBook, entry: MediaEntry) {
  book.media = book.media.filter((one) => one !== entry);
  noteGone(book, [entry]);
  if (entry.kind !== "link") tombstone(book, [`sig:${entry.sig}`]);
}

/** A file that is to be moved, and no folder. */
async function ownFile(folder: string, text: string) {
  const own = await ownPath(folder, text);
  // A path where nothing lies passes this check, and so does a link to a folder, as the link
  // itself is looked at.
  const file = await lookAt(own.place);
  if (file?.isDirectory()) throw new Error("only files can be renamed or moved here, not folders");
  return own;
}

/**
 * Uses lstat so that links are seen as links, and one whose target is missing still counts as
 * there.
 */
const lookAt = (place: string) => lstat(place).catch(nullIfGone);

function explainTaken(error: NodeJS.ErrnoException): never {
  throw error.code === "EEXIST" ? mendableFault("file.nameTaken") : error;
}

const topOf = (path: string) => path.split("/", 1)[0] ?? "";
