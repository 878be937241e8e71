import { isUtf8 } from "node:buffer";
import { gunzipSync, inflateRawSync } from "node:zlib";
import { faultMessage } from "../../core/log.ts";
import { tarEntries } from "../../platform/files/untar.ts";
import { olderCharset } from "../../platform/identity.ts";
import { isIgnoredPath, MAX_EXTERNAL_PACKAGE_BYTES } from "./package-files.ts";
import { SkillSourceError } from "./skill-source-error.ts";

const MAX_FILES = 500;
const MAX_ZIP_COMPRESSION_RATIO = 100;
/** A small file may shrink as it likes. */
const RATIO_FROM_BYTES = 16 * 1024;

const END_SIGNATURE = 0x06054b50;
const CENTRAL_SIGNATURE = 0x02014b50;
const LOCAL_SIGNATURE = 0x04034b50;
const [END_LENGTH, CENTRAL_LENGTH, LOCAL_LENGTH] = [22, 46, 30];
const MAX_COMMENT = 0xffff;
const SMALLEST_CHUNK = 64;
const [FILE_TYPE, FOLDER, LINK] = [0xf000, 0x4000, 0xa000];

type Limits = { maxTotalBytes?: number; maxFiles?: number };
/** By their paths, in the archive's order. Macs pack letters in their parts, and texts name them whole. */
export type ArchiveFiles = Map<string, Uint8Array>;

const unsafe = (message: string) => new SkillSourceError("archive_unsafe", message);

/** The files that have been read, within the limits. */
class Unpacked {
  readonly files: ArchiveFiles = new Map();
  #maxTotalBytes: number;
  #maxFiles: number;
  #total = 0;

  constructor({ maxTotalBytes = MAX_EXTERNAL_PACKAGE_BYTES, maxFiles = MAX_FILES }: Limits) {
    this.#maxTotalBytes = maxTotalBytes;
    this.#maxFiles = maxFiles;
  }

  get bytesLeft(): number {
    return this.#maxTotalBytes - this.#total;
  }

  checkCount() {
    if (this.files.size < this.#maxFiles) return;
    throw unsafe(`Archive exceeds maximum entry count (${this.#maxFiles}).`);
  }

  checkSize(bytes: number) {
    if (bytes <= this.bytesLeft) return;
    throw unsafe(`Archive uncompressed size exceeds limit (${this.#maxTotalBytes} bytes).`);
  }

  add(path: string, bytes: Uint8Array) {
    this.checkSize(bytes.length);
    this.#total += bytes.length;
    this.files.set(path.normalize("NFC"), bytes);
  }
}

const withoutLastSlashes = (path: string) => path.replace(/(?<!\/)\/+$/, "");

type ZipEntry = {
  name: string;
  isEncrypted: boolean;
  method: number;
  packedBytes: number;
  bytes: number;
  fileType: number;
  localAt: number;
};

/** Reads a ZIP that strangers made. Whatever could leave the package or fill the memory refuses it all. */
export function extractSafeZip(
  input: Uint8Array,
  options: Limits & { maxCompressionRatio?: number } = {},
): ArchiveFiles {
  const zip = Buffer.from(input.buffer, input.byteOffset, input.byteLength);
  const { maxCompressionRatio = MAX_ZIP_COMPRESSION_RATIO } = options;
  const unpacked = new Unpacked(options);
  const isTooSmall = (bytes: number, packed: number) =>
    bytes > RATIO_FROM_BYTES && packed > 0 && bytes / packed > maxCompressionRatio;

  for (const entry of zipEntries(zip)) {
    const { name, packedBytes, bytes, fileType } = entry;
    if (entry.isEncrypted) throw unsafe(`Encrypted ZIP entries are not supported: ${name}`);
    if (fileType === LINK) throw unsafe(`Archive contains symbolic link: ${name}`);
    const path = withoutLastSlashes(name);
    if (!path || path === "/") continue;
    if (/[\\\0]|^\/|^[a-z]:/i.test(path)) throw unsafe(`Archive contains unsafe path: ${name}`);
    if (path.split("/").some((segment) => segment === "." || segment === "..")) {
      throw unsafe(`Archive contains path traversal: ${name}`);
    }
    if (name.endsWith("/") || fileType === FOLDER || isIgnoredPath(path)) continue;
    unpacked.checkCount();
    unpacked.checkSize(bytes);
    if (isTooSmall(bytes, packedBytes)) {
      const ratio = `${maxCompressionRatio}:1`;
      throw unsafe(`Archive entry exceeds compression ratio limit (${ratio}): ${name}`);
    }
    const content = contentOf(zip, entry, unpacked.bytesLeft);
    if (isTooSmall(content.length, packedBytes)) {
      const ratio = `${maxCompressionRatio}:1`;
      throw unsafe(`Archive entry inflated beyond compression ratio limit (${ratio}): ${name}`);
    }
    unpacked.add(path, content);
  }
  return unpacked.files;
}

function* zipEntries(zip: Buffer): Generator<ZipEntry> {
  const end = endOfDirectory(zip);
  const count = zip.readUInt16LE(end + 10);
  const size = zip.readUInt32LE(end + 12);
  const start = zip.readUInt32LE(end + 16);
  if (count === 0xffff || size === 0xffffffff || start === 0xffffffff) {
    throw unsafe("ZIP64 archives exceed supported external skill limits.");
  }
  if (start + size > end) {
    throw unsafe("Corrupt ZIP archive: central directory out of bounds.");
  }
  const directory = zip.subarray(start, start + size);
  for (let index = 0, at = 0; index < count; index++) {
    if (at + CENTRAL_LENGTH > directory.length) {
      throw unsafe("Corrupt ZIP archive: truncated central directory entry.");
    }
    const field = (offset: number) => directory.readUInt16LE(at + offset);
    if (directory.readUInt32LE(at) !== CENTRAL_SIGNATURE) {
      throw unsafe("Corrupt ZIP archive: invalid central directory signature.");
    }
    const nameEnd = at + CENTRAL_LENGTH + field(28);
    const next = nameEnd + field(30) + field(32);
    if (next > directory.length) {
      throw unsafe("Corrupt ZIP archive: entry name out of bounds.");
    }
    yield {
      name: nameFrom(directory.subarray(at + CENTRAL_LENGTH, nameEnd)),
      isEncrypted: (field(8) & 1) === 1,
      method: field(10),
      packedBytes: directory.readUInt32LE(at + 20),
      bytes: directory.readUInt32LE(at + 24),
      fileType: field(40) & FILE_TYPE,
      localAt: directory.readUInt32LE(at + 42),
    };
    at = next;
  }
}

/** Windows writes names in the character set of its own language. Most such skills come from China. */
function nameFrom(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString();
  return new TextDecoder(olderCharset() ?? "gbk").decode(bytes);
}

/** The last record; behind it there may be a comment, which may hold anything. */
function endOfDirectory(zip: Buffer): number {
  if (zip.length < END_LENGTH) throw unsafe("Archive is too small to be a valid ZIP file.");
  const last = zip.length - END_LENGTH;
  for (let at = last; at >= Math.max(0, last - MAX_COMMENT); at--) {
    const isEnd = zip.readUInt32LE(at) === END_SIGNATURE;
    if (isEnd && at + END_LENGTH + zip.readUInt16LE(at + 20) === zip.length) return at;
  }
  throw unsafe("Invalid ZIP archive: missing End of Central Directory.");
}

function contentOf(zip: Buffer, entry: ZipEntry, bytesLeft: number): Uint8Array {
  const { name, method, packedBytes, bytes, localAt } = entry;
  const isThere = localAt + LOCAL_LENGTH <= zip.length;
  if (!isThere || zip.readUInt32LE(localAt) !== LOCAL_SIGNATURE) {
    throw unsafe(`Corrupt ZIP local file header for: ${name}`);
  }
  const names = zip.readUInt16LE(localAt + 26) + zip.readUInt16LE(localAt + 28);
  const start = localAt + LOCAL_LENGTH + names;
  if (start + packedBytes > zip.length) {
    throw unsafe(`Corrupt ZIP compressed data range for: ${name}`);
  }
  const packed = zip.subarray(start, start + packedBytes);
  if (method === 0) return packed;
  if (method !== 8) throw unsafe(`Unsupported ZIP compression method (${method}) for: ${name}`);
  try {
    return inflated(packed, { bytes, bytesLeft });
  } catch (error) {
    const why = faultMessage(error);
    throw unsafe(`Archive inflation failed or exceeded size guard (${name}): ${why}`);
  }
}

/** The inflater takes no bound of 0, under which an empty file still fits. */
function inflated(packed: Buffer, { bytes, bytesLeft }: { bytes: number; bytesLeft: number }) {
  const content = inflateRawSync(packed, {
    maxOutputLength: Math.max(1, bytesLeft),
    chunkSize: Math.max(SMALLEST_CHUNK, bytes + 1), // at once, where the entry says how much there is
  });
  if (content.length > bytesLeft) throw new Error("there is no room left for it");
  return content;
}

/** The same for a tar that gzip has packed. */
export function extractSafeTarGz(input: Uint8Array, options: Limits = {}): ArchiveFiles {
  const { maxTotalBytes = MAX_EXTERNAL_PACKAGE_BYTES } = options;
  const unpacked = new Unpacked(options);
  let tar: Buffer<ArrayBuffer>;
  try {
    tar = gunzipSync(input, { maxOutputLength: 2 * maxTotalBytes });
  } catch (error) {
    throw unsafe(`Gzip decompression failed or exceeded limit: ${faultMessage(error)}`);
  }
  for (const { path: given, type, size, bytes } of tarEntries(tar)) {
    if (size === null) throw unsafe("Invalid tar entry size.");
    if (!bytes) throw unsafe("Truncated tar archive.");
    const raw = given.replace(/^\.\//, "");
    if (type === "1" || type === "2") throw unsafe(`Archive contains link entry: ${raw}`);
    if (!["", "0", "5"].includes(type)) {
      throw unsafe(`Unsupported tar entry type (${type}): ${raw}`);
    }
    const path = withoutLastSlashes(raw);
    if (/[\\\0]|^\//.test(path) || path.split("/").includes("..")) {
      throw unsafe(`Archive contains unsafe path: ${raw}`);
    }
    if (type === "5" || !path || isIgnoredPath(path)) continue;
    unpacked.checkCount();
    unpacked.add(path, Buffer.from(bytes));
  }
  return unpacked.files;
}
