import { EventEmitter } from "node:events";
import type { Stats } from "node:fs";
import { readlink, stat } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { mendableFault } from "../../core/mendable-faults.ts";
import { withinPatience } from "../../platform/within-patience.ts";

/** In this time a disk that was asleep mostly answers. */
const DISK_ANSWERS_MS = 5000;
/** The same while one doesn't: films may lie in many folders there, and a save waits for each. */
const OTHERS_ANSWER_MS = 500;
/** Each look that waits for a disk holds up a thread, of which all reads and saves need one. */
const MOST_WAITING = 8;
/** For so long a folder that has answered isn't asked again: one pass looks at thousands of films. */
const RECENT_MS = 1000;

/** The looks at folders that are under way. */
const looks = new Map<string, Promise<Stats>>();
/** When folders last answered. */
const answeredAt = new Map<string, number>();
/** The looks that were waited for in vain and still aren't answered, each with its folder. */
const silent = new Map<Promise<Stats>, string>();

/** Hears when a disk answers that nobody waited for any more. */
export const disks = new EventEmitter<{ answered: [] }>();

/**
 * Fails when a folder's disk doesn't answer, as in a network that has failed. Each look there may take minutes:
 * then further ones fail at once until it does, and nothing is known of what is there.
 */
export async function reach(folder: string) {
  if (silent.values().some((one) => one === folder)) isSilent();
  const look = looks.get(folder) ?? stat(folder).finally(() => looks.delete(folder));
  looks.set(folder, look);
  const found = await answerOf(look, folder);
  answeredAt.set(folder, performance.now());
  return found;
}

/** What lies at a path, which may be a link to another disk: to `original`, if that is known. */
export async function reachFile(path: string, original?: string): Promise<Stats> {
  const target = original ?? (await readlink(path).catch(() => path));
  const folder = dirname(resolve(dirname(path), target));
  if (silent.size >= MOST_WAITING) isSilent();
  const isRecent = performance.now() - (answeredAt.get(folder) ?? -Infinity) < RECENT_MS;
  if (silent.size > 0 || !isRecent) await reach(folder);
  return answerOf(stat(path), folder); // what is known of a folder may be from before
}

/**
 * Whether a file takes no room on the disk. Then a program may fetch it when somebody reads it, as long as a
 * download takes, but some disks never tell how much room files take.
 */
export function isOnlineOnly({ blocks, size }: Stats): boolean {
  return blocks === 0 && size > 0;
}

async function answerOf(look: Promise<Stats>, folder: string): Promise<Stats> {
  const waitMs = silent.size > 0 ? OTHERS_ANSWER_MS : DISK_ANSWERS_MS;
  const found = await withinPatience(look, { waitMs });
  if (found) return found;
  silent.set(look, folder);
  const end = () => silent.delete(look);
  look.then(() => end() && disks.emit("answered"), end);
  isSilent();
}

function isSilent(): never {
  throw mendableFault("disk.silent");
}
