import { EventEmitter } from "node:events";
import type { Stats } from "node:fs";
import { readlink, stat } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { withinPatience } from "../../platform/within-patience.ts";

/** In this time a disk that was asleep mostly answers. */
const DISK_ANSWERS_MS = 5000;

/** The folders that were waited for in vain, until they answer. */
const silent = new Set<string>();

/** Hears when a disk answers that nobody waited for any more. */
export const disks = new EventEmitter<{ answered: [] }>();

/**
 * What lies at a path. Where a disk doesn't answer, as in a network that has failed, each look may take
 * minutes: then all looks in that folder fail until one is answered, and nothing is known of what is there.
 */
export async function reach(path: string, folder: string): Promise<Stats> {
  if (!silent.has(folder)) {
    const look = stat(path);
    const found = await withinPatience(look, { signal: AbortSignal.timeout(DISK_ANSWERS_MS) });
    if (found) return found;
    silent.add(folder);
    const end = () => silent.delete(folder);
    look.then(() => end() && disks.emit("answered"), end);
  }
  throw new Error("a disk doesn't answer: connect it, then try again");
}

/** The same for what may be a link, perhaps to another disk. */
export async function reachFile(path: string): Promise<Stats> {
  const target = await readlink(path).catch(() => path);
  return reach(path, dirname(resolve(dirname(path), target)));
}
