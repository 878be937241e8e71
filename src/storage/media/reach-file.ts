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

/** How often a look is taken whether folders that were missing are there again, and for how many. */
const LOOK_AGAIN_MS = 2000;
const MOST_MISSING = 20;

/** The looks at folders that are under way. */
const looks = new Map<string, Promise<Stats>>();
/** When folders last answered. */
const answeredAt = new Map<string, number>();
/** The looks that were waited for in vain and still aren't answered, each with its folder. */
const silent = new Map<Promise<Stats>, string>();

/** Folders of films that weren't there: mostly their disk isn't connected. */
const missing = new Set<string>();
let isLookingAgain = false;

/** Hears when a disk answers that nobody waited for any more, or is connected again. */
export const disks = new EventEmitter<{ answered: [] }>();

/**
 * Fails when a folder's disk doesn't answer, as in a network that has failed. Each look there may take minutes:
 * then further ones fail at once until it does, and nothing is known of what is there.
 */
export async function reach(folder: string) {
  if (silent.values().some((one) => one === folder)) isSilent();
  const found = await answerOf(lookAt(folder), folder);
  answeredAt.set(folder, performance.now());
  return found;
}

/** Ends when a folder's disk answers, however long that takes: who waits for its films holds up one thread. */
export async function whenReached(folder: string) {
  if (hasJustAnswered(folder)) return;
  await lookAt(folder);
  answeredAt.set(folder, performance.now());
}

function lookAt(folder: string): Promise<Stats> {
  const look = looks.get(folder) ?? stat(folder).finally(() => looks.delete(folder));
  looks.set(folder, look);
  return look;
}

const hasJustAnswered = (folder: string) =>
  performance.now() - (answeredAt.get(folder) ?? -Infinity) < RECENT_MS;

/** What lies at a path, which may be a link to another disk: to `original`, if that is known. */
export async function reachFile(path: string, original?: string): Promise<Stats> {
  const target = original ?? (await readlink(path).catch(() => path));
  const folder = dirname(resolve(dirname(path), target));
  if (silent.size >= MOST_WAITING) isSilent();
  if (silent.size > 0 || !hasJustAnswered(folder)) {
    await reach(folder).catch((error) => {
      if (error.code === "ENOENT") lookForSoon(folder);
      throw error;
    });
  }
  return answerOf(stat(path), folder); // what is known of a folder may be from before
}

function lookForSoon(folder: string) {
  missing.delete(folder);
  missing.add(folder); // those asked for last are looked for
  for (const former of missing) if (missing.size > MOST_MISSING) missing.delete(former);
  if (!isLookingAgain) lookLater();
}

function lookLater() {
  isLookingAgain = missing.size > 0;
  if (isLookingAgain) setTimeout(lookForMissing, LOOK_AGAIN_MS).unref();
}

async function lookForMissing() {
  const isThere = (folder: string) =>
    reach(folder).then(
      () => missing.delete(folder),
      () => false,
    );
  let isAnyThere = false;
  for (const folder of [...missing]) {
    if (silent.size > 0) break; // each further look would hold up a thread, too
    if (await isThere(folder)) isAnyThere = true;
  }
  lookLater();
  if (isAnyThere) disks.emit("answered");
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
