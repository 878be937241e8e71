import { createHash } from "node:crypto";
import { type FileHandle, open } from "node:fs/promises";
import { contentSig } from "../../core/payloads/fields.ts";

export const CONTENT_SIG_PREFIX = "tavren2:";
const SLICE_BYTES = 64 * 1024;
const MAX_WHOLE_BYTES = 5 * SLICE_BYTES;

/**
 * Names a file by its size and bytes, alike on every computer. Of a large file only five slices
 * count, so that an hour of video costs no more than a song.
 */
export async function contentSigForFile(path: string): Promise<string> {
  await using file = await open(path);
  return await contentSigOf(file);
}

export async function contentSigOf(file: FileHandle): Promise<string> {
  const { size } = await file.stat();
  const read = ([start, length]: [number, number]) => readSlice(file, start, length);
  const [first = [0, 0], ...rest] = slicesOf(size);
  // Alone: a file that is fetched only now may let its readers wait for minutes.
  const slices = [await read(first), ...(await Promise.all(rest.map(read)))];
  const digest = createHash("sha256").update(`${size}\n`);
  for (const slice of slices) digest.update(slice);
  return `${CONTENT_SIG_PREFIX}${digest.digest("hex").slice(0, 32)}:${size}`;
}

function slicesOf(size: number): [start: number, length: number][] {
  if (size <= MAX_WHOLE_BYTES) return [[0, size]];
  const last = size - SLICE_BYTES;
  const middles = [0.25, 0.5, 0.75].map((part) => Math.floor(size * part) - SLICE_BYTES / 2);
  return [0, ...middles, last].map((start) => [start, SLICE_BYTES]);
}

/** Shorter than asked only where the file ends, which a single read doesn't promise. */
async function readSlice(file: FileHandle, start: number, length: number): Promise<Buffer> {
  const slice = Buffer.allocUnsafe(length);
  let filled = 0;
  while (filled < length) {
    const { bytesRead } = await file.read(slice, filled, length - filled, start + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return slice.subarray(0, filled);
}

export function isContentSig(value: unknown): value is string {
  return contentSig.safeParse(value).success;
}

/** The size in bytes at the end of a signature. */
export function sigSize(sig: string): number | null {
  const digits = /:(\d+)$/.exec(sig)?.[1];
  const size = Number(digits);
  return digits !== undefined && Number.isSafeInteger(size) ? size : null;
}
