import { renameSync } from "node:fs";
import { rename } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";
import { isInUse } from "./disk-faults.ts";

const LOOKED_AT_MS = 1000;
const LOOK_EVERY_MS = 50;

/** Moves a file or folder, which may be new or just have been open. */
export function move(from: string, to: string, withinMs?: number): Promise<void> {
  return onceFree(() => rename(from, to), withinMs);
}

/**
 * Tries a move again for a moment, with what has to be checked before it. On Windows antivirus programs keep
 * new files so long, and what they replace.
 */
export async function onceFree<T>(tryIt: () => Promise<T>, withinMs = LOOKED_AT_MS): Promise<T> {
  for (const end = performance.now() + withinMs; ; await wait(LOOK_EVERY_MS)) {
    try {
      return await tryIt();
    } catch (error) {
      if (!isInUse(error) || performance.now() > end) throw error;
    }
  }
}

/** Moves a file before anything else happens. */
export function moveNow(from: string, to: string) {
  for (const end = performance.now() + LOOKED_AT_MS; ; ) {
    try {
      return renameSync(from, to);
    } catch (error) {
      if (!isInUse(error) || performance.now() > end) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, LOOK_EVERY_MS);
    }
  }
}
