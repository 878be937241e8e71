import type { Stats } from "node:fs";
import { stat } from "node:fs/promises";
import { withinPatience } from "../../platform/within-patience.ts";

/** In this time a disk that was asleep mostly answers. */
const DISK_ANSWERS_MS = 5000;

/** The looks that still wait for a disk, and that nobody waits for any more. */
const late = new Set<Promise<Stats>>();

/**
 * What a link leads to, perhaps on another disk. When one doesn't answer, as in a network that has failed, each
 * look there may take minutes: then all looks fail until it does, and nothing is known of those files.
 */
export async function reachFile(path: string): Promise<Stats> {
  if (late.size === 0) {
    const look = stat(path);
    const found = await withinPatience(look, { signal: AbortSignal.timeout(DISK_ANSWERS_MS) });
    if (found) return found;
    late.add(look);
    const end = () => late.delete(look);
    look.then(end, end);
  }
  throw new Error("a disk doesn't answer");
}
