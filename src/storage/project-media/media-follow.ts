import type { Stats } from "node:fs";
import { lstat, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { entriesIn, nullIfGone } from "../../platform/files/read-files.ts";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import { isContentSig } from "../media/content-signature.ts";
import type { MediaFacts } from "../media/media-facts.ts";
import { reachFile } from "../media/reach-file.ts";
import { partTwins } from "../project/name-twins.ts";
import {
  APP_SETTLED_MS,
  inFolder,
  inMedia,
  kindAt,
  MEDIA_DIR,
  parentOf,
  placeOf,
  SETTLED_MS,
  STAT_BATCH,
} from "../project/project-layout.ts";
import type { MediaBook, MediaEntry } from "../project/project-manifest.ts";
import { forget, isMade } from "./media-book.ts";
import type { MediaDeps } from "./media-deps.ts";
import { linkText } from "./media-links.ts";
import { lookAt, type WalkItem, walkMade, walkMedia } from "./media-walk.ts";

/** What lies at an entry's place. Of what can't be read now, nothing is known. */
export type Seen = {
  place: string;
  isLink: boolean;
  /** The file there, or the one that the link leads to. Null when it leads nowhere. */
  file: Stats | null;
};

/** An asset that went because another file took its place. */
export type Replaced = { assetId: string; path: string };

/** What a look at the files of a media book found. */
export type Look = Awaited<ReturnType<typeof follow>>;

/** The top of a camera's card, by the folders in which recordings lie there. */
const CARD = /^(.*?[\\/])(PRIVATE[\\/])?(DCIM|M4ROOT|AVCHD)[\\/]/i;
/** Pictures that come from programs, under names that creators give: a new one is the next version. */
const DRAWN = /\.(png|svg|gif|webp)$/i;
/** How much later than its entry a file may be born: the clocks of disks are coarse. */
const BIRTH_SLACK_MS = 1000;
const SAME_LENGTH_SEC = 0.1;

/**
 * Finds the files again that were moved or renamed inside the project. Only a `thorough` look drops the
 * assets whose files have gone or were replaced, since only with it the files are found that their clips
 * go on with. Answers also what lies at the places of the others.
 */
export async function follow({ folder, book, now, isMoving }: MediaDeps, thorough = false) {
  const lookedAt = now();
  if (thorough) await partTwins(join(folder, MEDIA_DIR));
  const { seen, unreadable } = await lookAtPlaces(folder, book.media);
  for (const [entry, { isLink, file }] of seen) {
    // Backups, clouds and new disks bring the same files with other numbers.
    if (!isLink && !entry.hidden && file && isSame(file, entry)) entry.entryIno = file.ino;
  }
  const missing = new Set(
    book.media.filter(
      (entry) => !unreadable.has(entry) && seen.get(entry)?.isLink !== (entry.kind === "link"),
    ),
  );
  const removed: string[] = [];
  const replaced: MediaEntry[] = [];
  const vanished: MediaEntry[] = [];
  const mayHaveMoved = (entry: MediaEntry) =>
    missing.has(entry) || (entry.kind !== "render" && isOther(seen.get(entry), entry));
  const strays = new Set(thorough || missing.size > 0 ? book.media.filter(mayHaveMoved) : []);
  if (strays.size === 0) return { lookedAt, seen, removed, replaced, vanished, lost: [] };

  const walk = await walkMedia(folder);
  const items = await lookAt(walk.files);
  const isWhole = walk.isWhole && items.length === walk.files.length;
  const made = [...strays].some(isMade) ? await lookAt(await walkMade(folder)) : [];
  const taken = new Set(book.media.filter((one) => !strays.has(one)).map(({ path }) => path));
  const findFile = fileFinder(folder, [...items, ...made], lookedAt);
  for (const entry of strays) {
    if (entry.kind === "render") continue; // its content tells which file it is now
    const isFree = ({ path }: WalkItem) =>
      !taken.has(path) && (kindAt(path) === "file" || kindAt(path) === entry.kind);
    const item = findFile(entry, missing.has(entry), isFree);
    if (!item) continue;
    if (isMade(entry) && kindAt(item.path) === "file") entry.kind = "copy";
    if (item.path !== entry.path)
      seen.set(entry, await lookAtPlace(item.full, item.target !== null));
    entry.path = item.path;
    taken.add(item.path);
    strays.delete(entry);
  }
  const gone = [...strays].filter((entry) => !seen.has(entry));
  const mayDrop = thorough && !(gone.length && (await isMoving(gone)));
  for (const entry of strays) {
    const isOccupied = seen.has(entry);
    // What takes a link's place may still be in the making: then nobody knows yet what its clips go on with.
    const isKept = !missing.has(entry) || isUnsettled(seen.get(entry)?.file, lookedAt);
    const mayStay = isOccupied ? isKept && !taken.has(entry.path) : inMedia(entry) && !isWhole;
    if (!mayDrop || mayStay) continue;
    seen.delete(entry);
    removed.push(entry.assetId);
    if (isOccupied) replaced.push(entry);
    else vanished.push(entry);
  }
  forget(book, removed);
  return { lookedAt, seen, removed, replaced, vanished, lost: mayDrop ? [] : [...strays] };
}

/**
 * What the creator removed stays hidden, but not a file that came in its place since. And a film that had gone
 * is an asset again, also if it came back when only its clips still named it.
 */
export function showAgain({ seen }: Pick<Look, "seen">, book: MediaBook) {
  const gone = new Set(book.gone?.map(({ sig }) => sig));
  const isAnother = ({ entryIno, addedAt }: MediaEntry, file?: Stats | null) =>
    file && file.ino !== entryIno && file.birthtimeMs > addedAt + BIRTH_SLACK_MS;
  book.media = book.media.filter((entry) =>
    entry.hidden ? !isAnother(entry, seen.get(entry)?.file) : entry.inIndex || !gone.has(entry.sig),
  );
}

/**
 * Drops the assets whose files had got new content when they were `seen`: that is another asset. Answers
 * them, the links that lead to other films of the project by now, each with its place, and the signatures of
 * files that are no films yet.
 */
export async function rewritten(
  { lookedAt, seen }: Pick<Look, "lookedAt" | "seen">,
  { book, looks, original, probe }: MediaDeps,
) {
  const sigs = new Set(book.media.map(({ sig }) => sig));
  const renamed = new Map<MediaEntry, string>();
  const shoots: { entry: MediaEntry; place: string; isAsLong: boolean }[] = [];
  const begun = new Set<string>();
  const replaced = await sideBySide(book.media, STAT_BATCH, async (entry) => {
    const settledMs = inMedia(entry) ? SETTLED_MS : APP_SETTLED_MS;
    const { place, file } = seen.get(entry) ?? {};
    if (!isContentSig(entry.sig)) return [];
    if (!place || !file?.isFile() || isSame(file, entry)) return [];
    if (Math.abs(lookedAt - file.mtimeMs) <= settledMs) {
      if (entry.kind === "link") looks.lookAgain(place);
      return [];
    }
    // An empty file is one that some program has just begun to write.
    if (file.size === 0) return [];
    const now = await looks.at(place, entry.sig);
    if (!now.file) return [];
    // Until it is known what all new files hold, nobody can tell which asset takes the place of this one.
    if (now.file.contentSig !== entry.sig) {
      if (!looks.areDone) return [];
      // The first bytes of all films that a program makes are the same.
      const isBegun = now.facts?.container === null;
      if (isBegun) begun.add(now.file.contentSig);
      // Films of the project may have got each other's names outside: a link goes on to its own.
      const isSwapped = !isBegun && sigs.has(now.file.contentSig);
      const mayHaveMoved = isSwapped || (!isBegun && (await isNextShoot(entry, place, file)));
      const own = entry.kind === "link" && mayHaveMoved && (await original(entry.sig));
      if (own && isSwapped) renamed.set(entry, place);
      else if (own)
        shoots.push({ entry, place, isAsLong: areAsLong(now.facts, await probe(own.path)) });
      else if (await isOtherRecording(entry, place, file))
        seen.set(entry, { place, isLink: true, file: null });
      else return [entry];
      return [];
    }
    entry.size = file.size;
    entry.mtimeMs = file.mtimeMs;
    if (entry.kind !== "link") entry.entryIno = file.ino;
    return [];
  });
  const changed = replaced.flat();
  // Of another shoot a film may be as long by chance, but where most in a folder are, they are the graded ones,
  // or the full ones in place of small stand-ins: their creator only kept the former.
  for (const films of Map.groupBy(shoots, ({ entry }) => dirname(entry.original ?? "")).values()) {
    const areVersions = films.filter(({ isAsLong }) => isAsLong).length > films.length / 2;
    for (const { entry, place } of films) {
      if (areVersions) changed.push(entry);
      else renamed.set(entry, place);
    }
  }
  const removed = changed.map(({ assetId }) => assetId);
  forget(book, removed);
  return { changed, removed, renamed, begun };
}

/**
 * Whether a link leads to what a camera recorded since. Cameras write no film anew, but many count from 1 again
 * on a card that was emptied: the film that was linked is away, and clips must not go on with another. In a copy
 * of a card's folders it is the creator who changes files, unless it is the next card's.
 */
export async function isOtherRecording(
  entry: MediaEntry,
  place: string,
  file: Stats,
): Promise<boolean> {
  if (entry.kind !== "link" || isSame(file, entry)) return false;
  const [, top] = CARD.exec(entry.original ?? "") ?? [];
  if (!top) return false;
  const above = dirname(top);
  const isCard = above === top || (await stat(above)).dev !== file.dev;
  return isCard || isNextShoot(entry, place, file);
}

/**
 * Whether a link leads to the next shoot, whose films a camera calls the same: into a folder that is younger than
 * the link, to what was recorded before it came there. Then the film's own has another name or place, while what
 * was written in its place is the creator's next version. Many disks in a network only tell when a file came.
 */
async function isNextShoot(entry: MediaEntry, place: string, file: Stats): Promise<boolean> {
  const { original, addedAt, entryIno } = entry;
  if (!original || DRAWN.test(original)) return false;
  const folder = await stat(dirname(original)).catch(() => null);
  const folderMs = folder?.birthtimeMs || file.ctimeMs;
  // Macs give a copied folder the birth of the former, and some disks don't tell when a file came.
  const cameMs = Math.max(folderMs, file.ctimeMs);
  // A link that followed its film is younger than its entry, and so is one that was copied with the project.
  const { ino, birthtimeMs } = await lstat(place);
  const madeMs = ino === entryIno ? Math.max(addedAt, birthtimeMs) : addedAt;
  return folderMs > madeMs + BIRTH_SLACK_MS && cameMs > file.mtimeMs + BIRTH_SLACK_MS;
}

/** Programs tell a film's end by its picture or its sound, some frames apart. */
function areAsLong(one?: MediaFacts | null, other?: MediaFacts | null): boolean {
  if (!one?.durationSec || !other?.durationSec) return false;
  return Math.abs(one.durationSec - other.durationSec) < SAME_LENGTH_SEC;
}

/** Whether an entry's file was written to since the entry was made. */
export function hasChanged({ seen }: Pick<Look, "seen">, entry: MediaEntry): boolean {
  const file = seen.get(entry)?.file;
  return Boolean(file && !isSame(file, entry));
}

function isUnsettled(file: Stats | null | undefined, now: number): boolean {
  return Boolean(file && Math.abs(now - file.mtimeMs) <= SETTLED_MS);
}

/** Whether what lies at an entry's place may be another file than it had: a link that leads nowhere may be any. */
function isOther(seen: Seen | undefined, entry: MediaEntry): boolean {
  if (!seen?.file) return seen?.isLink ?? false;
  if (isSame(seen.file, entry)) return false;
  return seen.file.ino !== (seen.isLink ? entry.ino : entry.entryIno);
}

function isSame(file: { size: number; mtimeMs: number }, entry: MediaEntry): boolean {
  return file.size === entry.size && file.mtimeMs === entry.mtimeMs;
}

/**
 * Finds the file that an entry had by its inode, and a link also by what it says. A disk gives the
 * inode of a deleted file to the next new one, so a file that is too young is not the one. Where no
 * births are told, as on many external disks, inodes may be others each time the disk is connected.
 */
function fileFinder(folder: string, items: WalkItem[], now: number) {
  const byInode = Map.groupBy(items, ({ ino }) => ino);
  const byTarget = Map.groupBy(items, ({ target }) => target);

  return (entry: MediaEntry, mayHaveChanged: boolean, isFree: (item: WalkItem) => boolean) => {
    const isLink = entry.kind === "link";
    const changedMs = entry.mtimeMs > now ? 0 : entry.mtimeMs; // a camera's clock may be ahead
    const latestBirthMs = Math.max(entry.addedAt, changedMs) + BIRTH_SLACK_MS;
    const isIts = (item: WalkItem) =>
      (item.target !== null) === isLink &&
      item.bornMs <= latestBirthMs &&
      ((item.bornMs > 0 && (isLink || mayHaveChanged)) || isSame(item, entry));
    const withInode = byInode.get(entry.entryIno ?? 0)?.filter(isIts) ?? [];
    const { original } = entry;
    // What a link says stays as it was at its former place.
    const said = original && linkText(folder, inFolder(folder, entry.path), { path: original });
    const withTarget = (isLink && byTarget.get(said ?? "")) || [];
    const files = [...withInode, ...withTarget].filter(isFree);
    return files.find(({ path }) => path === entry.path) ?? files[0];
  };
}

/** Each folder is read once, and tells how it spells its names. */
async function lookAtPlaces(folder: string, entries: MediaEntry[]) {
  const unreadable = new Set<MediaEntry>();
  const places = new Map<MediaEntry, Pick<Seen, "place" | "isLink">>();
  for (const [parent, inside] of Map.groupBy(entries, ({ path }) => parentOf(path))) {
    const names = await namesAt(folder, parent).catch(() => null);
    for (const entry of inside) {
      const there = names?.get(entry.path);
      if (there) places.set(entry, there);
      else if (!names) unreadable.add(entry);
    }
  }
  const seen = new Map<MediaEntry, Seen>();
  await sideBySide(places, STAT_BATCH, async ([entry, { place, isLink }]) => {
    const there = await lookAtPlace(place, isLink, entry.original).catch(() => null);
    if (there) seen.set(entry, there);
    else unreadable.add(entry);
  });
  return { seen, unreadable };
}

async function lookAtPlace(place: string, isLink: boolean, original?: string): Promise<Seen> {
  const look = isLink ? reachFile(place, original) : stat(place);
  return { place, isLink, file: await look.catch(nullIfGone) };
}

/** What a folder of the project holds, by paths as the book has them. Null when it can't be told. */
async function namesAt(folder: string, parent: string) {
  const place = await placeOf(folder, parent);
  const items = await entriesIn(place).catch(nullIfGone);
  if (!items && (await isAway(folder, parent))) return null;
  const found = new Map<string, { place: string; isLink: boolean }>();
  for (const item of items ?? []) {
    const path = `${parent}/${item.name.normalize("NFC")}`;
    const isExact = path === `${parent}/${item.name}`;
    if (!isExact && found.has(path)) continue;
    found.set(path, { place: join(place, item.name), isLink: item.isSymbolicLink() });
  }
  return found;
}

/** Whether a folder is missing because its disk is away: a link there leads nowhere, or all is gone. */
async function isAway(folder: string, path: string): Promise<boolean> {
  const found = await lstat(inFolder(folder, path)).catch(nullIfGone);
  if (found) return found.isSymbolicLink();
  return path === "" || isAway(folder, parentOf(path));
}
