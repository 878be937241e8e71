import { randomBytes } from "node:crypto";
import { renameSync, rmSync, writeFileSync } from "node:fs";
import { lstat, readdir, rename, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { queueByKey } from "../queue.ts";
import { sliceUtf16Safe } from "./file-names.ts";

const READABLE_LENGTH = 40;
/** A new file may seem a little older than it is: the clocks of disks are coarse. */
const CLOCK_SLACK_MS = 100;
const UNFINISHED = /^\..*\.[0-9a-f]{8}\.tmp$/s;

const inTurn = queueByKey();

/**
 * Where a file is made before it takes its place. The name is hidden, so that nobody takes it for a
 * file of the creator's, and short: with a suffix, a long one would be too long for the disk.
 */
function placeBeside(path: string): string {
  const readable = sliceUtf16Safe(basename(path), READABLE_LENGTH);
  return join(dirname(path), `.${readable}.${randomBytes(4).toString("hex")}.tmp`);
}

/** Lets `build` make a file beside its place and then `put`s it there, so that it appears whole. */
export async function buildFile(
  path: string,
  build: (part: string) => Promise<unknown>,
  put: (part: string, path: string) => Promise<void> = rename,
) {
  const part = placeBeside(path);
  try {
    await build(part);
    await put(part, path);
  } catch (error) {
    await rm(part, { force: true }).catch(() => {});
    throw error;
  }
}

/**
 * Writes a file so that it appears whole or not at all. Writes of one path land in the order of
 * their calls. With `sync` false a power cut may still lose the new text: for what can be made again.
 */
export function writeFileWhole(
  path: string,
  data: string | Uint8Array,
  { sync = true }: { sync?: boolean } = {},
): Promise<void> {
  return inTurn(path, () => buildFile(path, (part) => writeFile(part, data, { flush: sync })));
}

/** The same at once, for a small file that must be on disk before anything else happens. */
export function writeFileWholeNow(path: string, data: string) {
  const part = placeBeside(path);
  try {
    writeFileSync(part, data, { flush: true });
    renameSync(part, path);
  } catch (error) {
    rmSync(part, { force: true });
    throw error;
  }
}

/**
 * Removes the files that were begun in a folder before `time` and never took their place, as a killed
 * process leaves them. `below` says whether to look into its folders, too.
 */
export async function removeUnfinished(folder: string, time: number, below = true) {
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) {
      if (below) await removeUnfinished(path, time);
    } else if (UNFINISHED.test(entry.name)) {
      const found = await lstat(path).catch(() => null);
      if (found && found.ctimeMs < time - CLOCK_SLACK_MS)
        await rm(path, { force: true }).catch(() => {});
    }
  }
}
