import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { sideBySide } from "./side-by-side.ts";

export const DAY_MS = 24 * 60 * 60_000;
export const GIB_BYTES = 1024 ** 3;
const LOOKS_AT_ONCE = 16;

/** What is kept or removed together: a file, or a file with its notes. */
export type PruneEntry = { paths: string[]; sizeBytes: number; usedAt: number };
export type PruneLimits = { maxBytes: number; maxAgeMs: number; now?: number };

/** The entries to remove. Once one doesn't fit the budget, every older one goes with it. */
export function overLimits<T extends PruneEntry>(entries: T[], limits: PruneLimits): T[] {
  const { maxBytes, maxAgeMs, now = Date.now() } = limits;
  let keptBytes = 0;
  let isFull = false;
  return entries
    .toSorted((a, b) => b.usedAt - a.usedAt)
    .filter(({ sizeBytes, usedAt }) => {
      isFull ||= keptBytes + sizeBytes > maxBytes;
      if (isFull || now - usedAt > maxAgeMs) return true;
      keptBytes += sizeBytes;
      return false;
    });
}

/** What can't be removed now is left to a later pass. */
export async function removeEntries(entries: PruneEntry[]): Promise<number> {
  for (const { paths } of entries) {
    await Promise.all(paths.map((path) => rm(path, { force: true }).catch(() => {})));
  }
  return entries.length;
}

/** Trims the files of a folder whose names end in `suffix`; answers how many went. */
export async function pruneFiles(
  folder: string,
  suffix: string,
  limits: PruneLimits,
): Promise<number> {
  const names = (await readdir(folder).catch(() => []))
    .filter((name) => name.endsWith(suffix))
    .sort();
  const entries = await sideBySide(names, LOOKS_AT_ONCE, async (name) => {
    const path = join(folder, name);
    const file = await stat(path).catch(() => null);
    return file?.isFile() ? [{ paths: [path], sizeBytes: file.size, usedAt: file.mtimeMs }] : [];
  });
  return removeEntries(overLimits(entries.flat(), limits));
}
