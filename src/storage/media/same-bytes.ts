/*
 * Compares two files piece by piece, after the cheap tests of presence and size, and stops at the
 * first difference.
 */
import { type FileHandle, open } from "node:fs/promises";

const COMPARED_BYTES = 2 ** 20;

/** Whether a file holds the very bytes of another one, which may not be there. */
export async function hasSameBytes(one: string, other: string): Promise<boolean> {
  await using files = new AsyncDisposableStack();
  const there = await open(other).catch(() => null);
  if (!there) return false;
  files.use(there);
  // Unlike the other file, this one must open: a failure here goes to the caller.
  const own = files.use(await open(one));
  const [{ size }, found] = [await own.stat(), await there.stat()];
  if (!found.isFile() || found.size !== size) return false;
  const next = (file: FileHandle, position: number) =>
    file.read(Buffer.allocUnsafe(COMPARED_BYTES), 0, COMPARED_BYTES, position);
  for (let at = 0; at < size; at += COMPARED_BYTES) {
    const [a, b] = await Promise.all([next(own, at), next(there, at)]);
    // Only the bytes read count, as the rest of an unsafely allocated buffer is leftover memory.
    if (!a.buffer.subarray(0, a.bytesRead).equals(b.buffer.subarray(0, b.bytesRead))) return false;
  }
  return true;
}
