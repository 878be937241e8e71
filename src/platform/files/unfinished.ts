import { randomBytes } from "node:crypto";
import { lstat, open, readdir, readlink, rm, symlink } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { sliceUtf16Safe } from "./file-names.ts";

const READABLE_LENGTH = 40;
const PART = /^\..*\.[0-9a-f]{8}\.tmp$/s;
/** Leads nowhere on any computer. */
const CLAIM = "/dev/null/claimed";
/** A new file may seem a little older than it is: the clocks of disks are coarse. */
export const CLOCK_SLACK_MS = 100;

/**
 * Where a file is made before it takes its place. The name is hidden, so that nobody takes it for a
 * file of the creator's, and short: with a suffix, a long one would be too long for the disk.
 */
export function placeBeside(path: string): string {
  const readable = sliceUtf16Safe(basename(path), READABLE_LENGTH);
  return join(dirname(path), `.${readable}.${randomBytes(4).toString("hex")}.tmp`);
}

/** Takes a name that nothing has, for a file that is about to get it. */
export async function claimName(path: string) {
  try {
    await symlink(CLAIM, path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") throw error;
    await (await open(path, "wx")).close(); // perhaps only links can't be made here
  }
}

/**
 * Removes what was begun in a folder before `time` and never finished, as killed processes leave it.
 * `below` says whether to look into its folders, too.
 */
export async function removeUnfinished(folder: string, time: number, below = true) {
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    const isPart = PART.test(entry.name);
    if (entry.isDirectory() && !isPart) {
      if (below) await removeUnfinished(path, time);
      continue;
    }
    const isClaim = entry.isSymbolicLink() && (await readlink(path).catch(() => "")) === CLAIM;
    if (!isClaim && !isPart) continue;
    const found = await lstat(path).catch(() => null);
    if (found && found.ctimeMs < time - CLOCK_SLACK_MS)
      await rm(path, { recursive: true, force: true }).catch(() => {});
  }
}
