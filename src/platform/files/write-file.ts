import { rmSync, writeFileSync } from "node:fs";
import { open, rename, rm, writeFile } from "node:fs/promises";
import { queueByKey } from "../queue.ts";
import { isDiskFull } from "./disk-faults.ts";
import { moveNow, onceFree } from "./move.ts";
import { placeBeside } from "./unfinished.ts";

const inTurn = queueByKey();

/** Lets `build` make a file beside its place and then `put`s it there, so that it appears whole. */
export async function buildFile(
  path: string,
  build: (part: string) => Promise<unknown>,
  put: (part: string, path: string) => Promise<void> = rename,
) {
  const part = placeBeside(path);
  try {
    await build(part);
    await onceFree(() => put(part, path));
  } catch (error) {
    await rm(part, { force: true }).catch(() => {});
    throw error;
  }
}

/**
 * Writes a file so that it appears whole or not at all. Writes of one path land in the order of
 * their calls. With `sync` false a power cut may still lose the new text: for what can be made again.
 */
export function writeAtomic(
  path: string,
  data: string | Uint8Array,
  { sync = true }: { sync?: boolean } = {},
): Promise<void> {
  return inTurn(path, () => buildFile(path, (part) => writeFile(part, data, { flush: sync })));
}

/** The same at once, for a small file that must be on disk before anything else happens. */
export function writeAtomicNow(path: string, data: string) {
  const part = placeBeside(path);
  try {
    writeFileSync(part, data, { flush: true });
    moveNow(part, path);
  } catch (error) {
    rmSync(part, { force: true });
    throw error;
  }
}

/** Has the disk keep a file now: systems write it up to half a minute later. */
export async function flush(path: string, flags: "r" | "r+" = "r+") {
  try {
    await using file = await open(path, flags);
    await file.sync();
  } catch (error) {
    // Some network disks can't do this, and have the file all the same.
    if (isDiskFull(error) || (error as NodeJS.ErrnoException).code === "EIO") throw error;
  }
}
