import { hash } from "node:crypto";
import { type FileHandle, open, readdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { FrameEmbeddings } from "../../core/answers/scans.ts";
import { makeFolders } from "../../platform/files/new-files.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";

/** Says with which model frames were read, and how many: another one gets a folder of its own. */
const FRAME_INDEX_NAME = "siglip2-b16-1s";
const FOLDER = "frame-index";
const HEAD_BYTES = 8;
const DIGITS = 40;

/** Where it is kept what the frames of films and photos show. */
export function frameIndexDir(userData: string): string {
  return join(userData, FOLDER, FRAME_INDEX_NAME);
}

export function indexFile(folder: string, sig: string): string {
  return join(folder, `${hash("sha256", sig).slice(0, DIGITS)}.idx`);
}

export async function writeIndex(file: string, { dim, times, vectors }: FrameEmbeddings) {
  await makeFolders(dirname(file));
  const floats = [times, vectors].map(({ buffer, byteOffset, byteLength }) =>
    Buffer.from(buffer, byteOffset, byteLength),
  );
  const whole = Buffer.concat([Buffer.from(Uint32Array.of(dim, times.length).buffer), ...floats]);
  await writeAtomic(file, whole, { sync: false });
}

/** Whether there is an index that can be read. */
export async function hasIndex(file: string): Promise<boolean> {
  return (await withIndex(file, async () => true)) ?? false;
}

/** Null for what is missing or damaged. */
export async function readIndex(file: string): Promise<FrameEmbeddings | null> {
  return withIndex(file, async (handle, { dim, count }) => {
    const floats = new Float32Array(count * (1 + dim));
    const { bytesRead } = await handle.read(
      new Uint8Array(floats.buffer),
      0,
      floats.byteLength,
      HEAD_BYTES,
    );
    if (bytesRead !== floats.byteLength) return null;
    return { dim, times: floats.subarray(0, count), vectors: floats.subarray(count) };
  });
}

type Head = { dim: number; count: number };

async function withIndex<T>(
  file: string,
  read: (handle: FileHandle, head: Head) => Promise<T>,
): Promise<T | null> {
  try {
    await using handle = await open(file);
    const { buffer } = await handle.read(new Uint8Array(HEAD_BYTES), 0, HEAD_BYTES, 0);
    const [dim = 0, count = 0] = new Uint32Array(buffer.buffer);
    const { size } = await handle.stat();
    const isWhole = dim > 0 && count > 0 && size === HEAD_BYTES + 4 * count * (1 + dim);
    return isWhole ? await read(handle, { dim, count }) : null;
  } catch {
    return null;
  }
}

/** Removes what earlier models have made. Gives the number of folders. */
export async function dropOtherFrameIndexes(userData: string): Promise<number> {
  const folder = join(userData, FOLDER);
  const names = await readdir(folder).catch((): string[] => []);
  const others = names.filter((name) => name !== FRAME_INDEX_NAME);
  await Promise.all(
    others.map((name) => rm(join(folder, name), { recursive: true, force: true }).catch(() => {})),
  );
  return others.length;
}
