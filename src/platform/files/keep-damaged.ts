import { dirname, join, parse } from "node:path";
import { cloneInto } from "./new-files.ts";

/**
 * Copies a file that can't be understood aside, before another takes its place: somebody may still
 * mend it. The file itself stays, should the disk be full.
 */
export async function keepDamaged(path: string, now = Date.now()): Promise<void> {
  const { name, ext } = parse(path);
  await cloneInto(path, join(dirname(path), `${name}.unreadable-${now}${ext}`));
}
