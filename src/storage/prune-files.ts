import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";

export const DAY_MS = 24 * 60 * 60_000;
export const GIB_BYTES = 1024 ** 3;
const STAT_BATCH = 16;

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
  const entries: PruneEntry[] = [];
  for (let next = 0; next < names.length; next += STAT_BATCH) {
    const paths = names.slice(next, next + STAT_BATCH).map((name) => join(folder, name));
    const files = await Promise.all(paths.map((path) => stat(path).catch(() => null)));
    for (const [i, file] of files.entries()) {
      if (!file?.isFile()) continue;
      entries.push({ paths: paths.slice(i, i + 1), sizeBytes: file.size, usedAt: file.mtimeMs });
    }
  }
  return removeEntries(overLimits(entries, limits));
}
