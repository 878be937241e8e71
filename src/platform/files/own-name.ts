import { lstat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { namesIn, nullIfGone } from "./read-files.ts";

/** Whether a name in a file's folder is that file's own: some disks take "a.mp4" and "A.mp4" for one. */
export async function isOwnName(file: string, name: string): Promise<boolean> {
  const there = await lstat(join(dirname(file), name)).catch(nullIfGone);
  const own = there && (await lstat(file).catch(nullIfGone));
  if (!own || own.ino !== there.ino || own.dev !== there.dev) return false;
  return !(await namesIn(dirname(file))).includes(name); // two names of one file are no such case
}
