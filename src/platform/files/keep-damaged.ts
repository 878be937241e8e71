import { copyFileSync } from "node:fs";
import { dirname, join, parse } from "node:path";
import { cloneInto } from "./new-files.ts";

/**
 * Copies a file that can't be understood aside, before another takes its place: somebody may still
 * mend it. The file itself stays, should the disk be full.
 */
export async function keepDamaged(path: string, now = Date.now()): Promise<void> {
  await cloneInto(path, asideOf(path, now));
}

/** The same at once, for a small file. */
export function keepDamagedNow(path: string, now = Date.now()) {
  copyFileSync(path, asideOf(path, now));
}

function asideOf(path: string, now: number): string {
  const { name, ext } = parse(path);
  return join(dirname(path), `${name}.unreadable-${now}${ext}`);
}
