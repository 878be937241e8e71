import { sep } from "node:path";

/** Places that programs write to by their paths: no folder above them may get another name. */
export const beingWritten = new Set<string>();

export function isWrittenInto(folder: string): boolean {
  return [...beingWritten].some((path) => path.startsWith(folder + sep));
}
