import { randomUUID } from "node:crypto";
import { join, sep } from "node:path";

/** Places that programs write to by their paths: no folder above them may get another name. */
export const beingWritten = new Set<string>();

/** Has a folder keep its name while files are brought into it and made known, or read. */
export function keepName(folder: string | null): Disposable | null {
  if (folder === null) return null;
  const place = join(folder, randomUUID());
  beingWritten.add(place);
  return { [Symbol.dispose]: () => void beingWritten.delete(place) };
}

export function isWrittenInto(folder: string): boolean {
  return [...beingWritten].some((path) => path.startsWith(folder + sep));
}
