/*
 * Unpacks a gzipped tar as a stream, so that neither the archive nor a large file has to be in
 * memory whole. For an entry, the header is checked first, then its path, its place among earlier
 * entries and the limits; after that the folder or file is written and the padding skipped. Two
 * zero blocks end the archive, and nothing but zeros may follow. Faults of the archive become
 * PackRefused, while faults of the computer stay ordinary errors. What was written before a
 * refusal stays in the target folder.
 */
import { createReadStream } from "node:fs";
import { type FileHandle, mkdir, open } from "node:fs/promises";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { createGunzip } from "node:zlib";
import { faultMessage } from "../../core/log.ts";
import { BlockReader } from "./block-reader.ts";

/**
 * Headers and padded data come in units of this size. The padding is worked out with a bit mask,
 * which needs a power of two.
 */
const BLOCK = 512;
const MAX_PIECE_BYTES = 1024 * 1024;
/** The decompressor's own size makes a file of many small pieces. */
const CHUNK_BYTES = 256 * 1024;

/**
 * The two name fields can hold 155 + 1 + 100 = 256 characters with the slash between them, one
 * more than is taken.
 */
const MAX_PATH = 255;
/**
 * The pattern alone would let "." and ".." through; safeEntryPath turns them away by their final
 * dot. An empty segment, as in "/a" or "a//b", fails the minimum of one character.
 */
const SEGMENT = /^[A-Za-z0-9._@+~-]{1,120}$/;
/** Names that mean a device on Windows. */
const RESERVED = /^(con|prn|aux|nul|com\d|lpt\d)(\..*)?$/i;

/** The pack itself is at fault. A fault of this computer is any other error. */
export class PackRefused extends Error {}

export type UnpackLimits = {
  maxFiles: number;
  maxBytes: number;
  maxFileBytes: number;
  /** Files and folders together. */
  maxEntries?: number;
};
export type Unpacked = { files: number; bytes: number };

/** Unpacks an archive of the plainest form into a folder. Whatever is unusual about it is refused. */
export async function unpackTarGz(archive: string, target: string, limits: UnpackLimits) {
  const plain = createGunzip({ chunkSize: CHUNK_BYTES });
  const read = pipeline(createReadStream(archive, { highWaterMark: CHUNK_BYTES }), plain);
  // Without a handler from the start, a rejection would count as unhandled while unpackTar is
  // still at work.
  read.catch(() => {}); // the fault comes with the stream too
  try {
    return await unpackTar(plain, target, limits);
  } finally {
    // After an early refusal the stream still has data to give. Destroying it ends the pipeline
    // and with it the file stream, and the wait lets both settle before the caller goes on.
    plain.destroy();
    await read.catch(() => {});
  }
}

export async function unpackTar(
  stream: AsyncIterable<Buffer>,
  target: string,
  limits: UnpackLimits,
): Promise<Unpacked> {
  const { maxFiles, maxBytes, maxFileBytes, maxEntries = 2 * maxFiles + 256 } = limits;
  const reader = new BlockReader(stream);
  const placed = new Placed(target);
  const done: Unpacked = { files: 0, bytes: 0 };
  let entries = 0;

  for (;;) {
    // No header means that the stream ran out before the end marker, which is a fault even between
    // two whole entries.
    const header = await reader.take(BLOCK).catch((error) => {
      throw faultWith(`the archive cannot be read: ${faultMessage(error)}`, error);
    });
    if (!header) throw new PackRefused(NO_END);
    if (isZero(header)) {
      await readEnd(reader);
      return done;
    }
    const { type, path, size } = readHeader(header);
    const isFolder = type === "5";
    const segments = safeEntryPath(path, isFolder);
    placed.claim(segments);
    if (++entries > maxEntries) {
      throw new PackRefused("the archive has more entries than a pack may");
    }
    if (isFolder && size !== 0) throw new PackRefused("an archive folder carries data");
    // Has to come before makeFolder. On a file system that tells cases apart, mkdir would gladly
    // make A beside a file a.
    placed.standsInFolders(segments);
    if (isFolder) {
      await placed.makeFolder(segments).catch((error) => {
        throw faultWith(`an archive folder cannot be written: ${faultMessage(error)}`, error);
      });
      continue;
    }
    // For an entry at the top the list is empty, and this makes the target folder itself.
    await placed.makeFolder(segments.slice(0, -1));
    done.files++;
    // Counts the size that the header claims, before the file is opened, so an entry over the
    // limit writes no data.
    done.bytes += size;
    if (done.files > maxFiles) throw new PackRefused("the archive has more files than a pack may");
    if (size > maxFileBytes || done.bytes > maxBytes) {
      throw new PackRefused("the archive is larger than a pack may be");
    }
    // The flag "wx" fails when the name exists already, be it a folder made for an earlier entry
    // or something that was in the target before. That is EEXIST, which faultWith turns into a
    // refusal.
    const file = await open(join(target, ...segments), "wx", 0o644).catch((error) => {
      throw faultWith(`an archive file cannot be written: ${faultMessage(error)}`, error);
    });
    try {
      await copy(reader, file, size);
    } finally {
      await file.close();
    }
    // A size of 4 leaves 508 bytes to skip. A size of 0 or 512 asks for 0 bytes, and take has to
    // answer that with something truthy.
    if (!(await reader.take(-size & (BLOCK - 1)))) throw new PackRefused(CUT);
  }
}

const NO_END = "the archive ends before its end marker";
const CUT = "the archive ends inside a file";

/**
 * The caller has read the first zero block. Reading on to the very end also brings out faults in
 * the last part of the compressed stream.
 */
async function readEnd(reader: BlockReader) {
  const second = await reader.take(BLOCK).catch(refuseBroken(NO_END));
  if (!second || !isZero(second)) throw new PackRefused(NO_END);
  const more = "the archive has data after its end marker";
  for (;;) {
    const rest = await reader.takeUpTo(MAX_PIECE_BYTES).catch(refuseBroken(more));
    if (!rest) return;
    if (!isZero(rest)) throw new PackRefused(more);
  }
}

const refuseBroken = (text: string) => (error: unknown) => {
  throw faultWith(text, error);
};

async function copy(reader: BlockReader, file: FileHandle, size: number) {
  for (let left = size; left > 0; ) {
    const piece = await reader.takeUpTo(Math.min(left, MAX_PIECE_BYTES));
    if (!piece) throw new PackRefused(CUT);
    // On an open file handle, writeFile goes on from the current position, so the pieces line up
    // one after another.
    await file.writeFile(piece);
    left -= piece.length;
  }
}

/** Broken data are the archive's fault. A full disk is not, nor too many open files. */
function faultWith(text: string, error: unknown): Error {
  // An error without a code, or with one such as ENOSPC, is not in the list and keeps its cause.
  const code = (error as { code?: unknown }).code;
  const isArchives = ["Z_DATA_ERROR", "Z_BUF_ERROR", "Z_NEED_DICT", "EEXIST", "ENOTDIR"];
  const isRefused = isArchives.includes(String(code));
  return isRefused ? new PackRefused(text) : new Error(text, { cause: error });
}

const isZero = (bytes: Buffer) => bytes.every((byte) => byte === 0);

function readHeader(header: Buffer) {
  const isPlain = textAt(header, 257, 6) === "ustar" && header[262] === 0;
  if (!isPlain || header.toString("latin1", 263, 265) !== "00") {
    throw new PackRefused("an archive entry is not a plain ustar entry");
  }
  if (!checksumOk(header)) throw new PackRefused("an archive entry is damaged");
  const type = String.fromCharCode(header[156] ?? 0);
  const [prefix, name] = [textAt(header, 345, 155), textAt(header, 0, 100)];
  const size = octal(textAt(header, 124, 12), "size");
  // unpackTar writes whatever is not "5" as a file, so links, devices and extended headers have to
  // stop here. Both "0" and NUL mark a plain file.
  if (!["0", "\0", "5"].includes(type)) {
    throw new PackRefused(
      `an archive entry is not a file or a folder (type ${JSON.stringify(type)})`,
    );
  }
  return { type, path: prefix ? `${prefix}/${name}` : name, size };
}

/**
 * Reads up to the first NUL, or the whole field when there is none. One byte gives one character.
 */
function textAt(header: Buffer, offset: number, length: number): string {
  return header.toString("latin1", offset, offset + length).split("\0", 1)[0] ?? "";
}

function octal(text: string, what: string): number {
  const digits = text.trim();
  if (!/^[0-7]{1,12}$/.test(digits)) {
    throw new PackRefused(`a ${what} in the archive is not a number`);
  }
  return Number.parseInt(digits, 8);
}

/**
 * Answers false for a wrong sum, but throws PackRefused when the sum field is not an octal number.
 */
export function checksumOk(header: Buffer): boolean {
  const isOwn = (at: number) => at >= 148 && at < 156; // counted as spaces
  const sum = header.reduce((sum, byte, at) => sum + (isOwn(at) ? 32 : byte), 0);
  return sum === octal(textAt(header, 148, 8), "checksum");
}

/** The names on the way to an entry, if every file system takes them. */
export function safeEntryPath(raw: string, isFolder: boolean): string[] {
  // Takes off one slash: "x/" becomes "x", while "x//" keeps an empty segment and is refused.
  const path = isFolder ? raw.replace(/\/$/, "") : raw;
  if (!path || path.length > MAX_PATH) throw new PackRefused("an archive entry has no usable name");
  const segments = path.split("/");
  const isSafe = (name: string) =>
    SEGMENT.test(name) && !RESERVED.test(name) && !name.endsWith(".");
  if (segments.every(isSafe)) return segments;
  const named = JSON.stringify(raw).slice(0, 80);
  throw new PackRefused(`an archive entry has a name the app does not take: ${named}`);
}

/** What has been unpacked so far. Names that differ in case alone are one. */
class Placed {
  #target: string;
  /**
   * Keys of the entries named in the archive, files and folders alike, in lower case.
   */
  #entries = new Set<string>();
  /**
   * Keys of the folders made, including those that merely lie on the way to an entry. A key in
   * #entries that is missing here belongs to a file.
   */
  #folders = new Set<string>();
  /**
   * Paths in their exact case, so that x and X both reach mkdir where they are two folders.
   */
  #made = new Set<string>();

  constructor(target: string) {
    this.#target = target;
  }

  /** Takes the place of an entry, which has to be free. */
  claim(segments: string[]) {
    const key = keyOf(segments);
    if (this.#entries.has(key)) {
      throw new PackRefused(`an archive entry appears twice: ${segments.join("/")}`);
    }
    this.#entries.add(key);
  }

  standsInFolders(segments: string[]) {
    // After a file "a", the entry "a/b" has the way "a", which is a known entry but no folder, and
    // is refused.
    for (const way of waysTo(segments).slice(0, -1).map(keyOf)) {
      if (!this.#entries.has(way) || this.#folders.has(way)) continue;
      throw new PackRefused(`an archive entry sits inside a file: ${segments.join("/")}`);
    }
  }

  async makeFolder(segments: string[]) {
    const path = join(this.#target, ...segments);
    if (this.#made.has(path)) return;
    await mkdir(path, { recursive: true });
    this.#made.add(path);
    for (const way of waysTo(segments)) this.#folders.add(keyOf(way));
  }
}

/**
 * Turns x/y/b.js into x, x/y and x/y/b.js.
 */
const waysTo = (segments: string[]) => segments.map((_, last) => segments.slice(0, last + 1));
const keyOf = (segments: string[]) => segments.join("/").toLowerCase();
