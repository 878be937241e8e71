import { lstat } from "node:fs/promises";
import { join, parse, relative, sep } from "node:path";
import { namesIn, nullIfGone } from "./read-files.ts";

const MAX_SEGMENT_LENGTH = 80;
/** The longest name that disks take. */
const MAX_NAME_BYTES = 255;
/** What is longer behind a dot is no kind of file, but part of a sentence. */
const MAX_EXTENSION_BYTES = 100;

/** Also with any extension. */
const WINDOWS_DEVICE = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[\d¹²³])(?=\s*(\.|$))/i;

const characters = new Intl.Segmenter(undefined, { granularity: "grapheme" });

/** Files that some program is still writing. */
export const PARTIAL = /\.(part|tmp|download|crdownload)$/i;

export function byName(a: { name: string }, b: { name: string }): number {
  return a.name < b.name ? -1 : a.name > b.name ? 1 : 0;
}

export function sliceUtf16Safe(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text;
  const cut = text.slice(0, maxLength);
  return /[\uD800-\uDBFF]$/.test(cut) ? cut.slice(0, -1) : cut;
}

/** Unpaired halves alone match: in a pair they are one character. */
function stripLoneSurrogates(text: string): string {
  return text.replace(/\p{Surrogate}/gu, "");
}

/** Turns a title into one name that this computer's disks take. */
export function folderSegment(
  title: string,
  fallback = "video",
  platform: string = process.platform,
): string {
  const plain = stripLoneSurrogates(title)
    .normalize("NFC")
    .replace(/[\\/:*?"<>|\p{Cc}]/gu, " ")
    .replace(/\s+/g, " ");
  const name = withoutLeadingDots(plain);
  const cut = sliceUtf16Safe(name, MAX_SEGMENT_LENGTH);
  const whole = cut === name ? name : withoutLeadingDots(cut.trim().normalize("NFC"));
  return (platform === "win32" ? forWindows(whole) : whole) || fallback;
}

/** What Windows itself makes, its Explorer can't always open: devices' names, and dots at the end. */
function forWindows(name: string): string {
  return name.replace(/[.\s]+$/, "").replace(WINDOWS_DEVICE, "$&_");
}

function withoutLeadingDots(name: string): string {
  return name.replace(/^[.\s]+/, "").trim();
}

/** Whether a stored name can only mean a folder right inside its root. */
export function isSafeFolderName(name: string): boolean {
  return name !== "" && !name.startsWith(".") && !/[/\\\0]/.test(name);
}

/**
 * A name whose end says what it is: its beginning gives way, by whole characters, to what disks take. What is
 * made of a file that a Mac has named gets its letters in one piece, as they are written everywhere else.
 */
export function nameWithEnd(given: string, end: string): string {
  const beginning = given.normalize("NFC");
  let room = MAX_NAME_BYTES - Buffer.byteLength(end);
  if (Buffer.byteLength(beginning) <= room) return beginning + end;
  let kept = "";
  for (const { segment } of characters.segment(beginning)) {
    room -= Buffer.byteLength(segment);
    if (room < 0) break;
    kept += segment;
  }
  return kept.trimEnd() + end;
}

export function numbered(base: string, n: number, isFile = false): string {
  const dot = isFile ? base.lastIndexOf(".") : -1;
  const isExtension = dot > 0 && Buffer.byteLength(base.slice(dot)) <= MAX_EXTENSION_BYTES;
  const [stem, extension] = isExtension ? [base.slice(0, dot), base.slice(dot)] : [base, ""];
  return nameWithEnd(stem, n < 2 ? extension : ` ${n}${extension}`);
}

/**
 * A composed name (NFC) as the folder has it, or null. Some disks compare bytes, and a file from
 * another system may lie there with its accents apart.
 */
export async function nameIn(folder: string, name: string): Promise<string | null> {
  if (await lstat(join(folder, name)).catch(nullIfGone)) return name;
  if (name.normalize("NFD") === name) return null;
  return (await namesIn(folder)).find((one) => one.normalize("NFC") === name) ?? null;
}

/** Where the last of these composed names lies, or would lie, each in the folder of the one before. */
export async function placeIn(folder: string, names: string[]): Promise<string> {
  let place = folder;
  for (const name of names) place = join(place, (await nameIn(place, name)) ?? name);
  return place;
}

/** As agents, pages and people write a name. */
const asWritten = (name: string) => name.normalize("NFC").replace(/\s/g, " ");

/**
 * A path as the disk has it, if anything lies there. Macs name files with the parts of "é" and "가", and
 * their screen recordings with a narrow blank before "AM".
 */
export async function asOnDisk(path: string): Promise<string> {
  if (/^[!-~]*$/.test(path)) return path;
  const { root } = parse(path);
  try {
    if (await lstat(path).catch(nullIfGone)) return path;
    let place = root;
    for (const name of relative(root, path).split(sep)) {
      const isThere = await lstat(join(place, name)).catch(nullIfGone);
      const names = isThere ? [name] : await namesIn(place);
      place = join(place, names.find((one) => asWritten(one) === asWritten(name)) ?? name);
    }
    return place;
  } catch {
    return path;
  }
}

/** The first of "clip.mov", "clip 2.mov", "clip 3.mov" that nothing in the folder has, not even a dead link. */
export async function freeName(folder: string, name: string): Promise<string> {
  for (let n = 1; ; n++) {
    const candidate = numbered(name, n, true);
    if ((await nameIn(folder, candidate)) === null) return candidate;
  }
}

/**
 * The first free folder of a name. `own` is the folder that is to get the name: it doesn't stand in
 * its own way, also where the file system takes "trip" and "Trip" for one. Nor does what else `isOwn`.
 */
export async function freeFolder(
  root: string,
  name: string,
  {
    own,
    isTaken,
    isOwn = async () => false,
  }: {
    own?: string;
    isTaken: (folder: string) => boolean;
    isOwn?: (path: string) => Promise<boolean>;
  },
): Promise<string> {
  const look = (path: string) => lstat(path, { bigint: true }).catch(nullIfGone);
  const ownEntry = own === undefined ? null : await look(own);
  for (let n = 1; ; n++) {
    const candidate = join(root, numbered(name, n));
    if (candidate === own) return own;
    if (isTaken(candidate)) continue;
    const entry = await look(candidate);
    if (!entry || (await isOwn(candidate))) return candidate;
    if (own !== undefined && entry.ino === ownEntry?.ino && entry.dev === ownEntry.dev) {
      return candidate.normalize("NFC") === own.normalize("NFC") ? own : candidate;
    }
  }
}
