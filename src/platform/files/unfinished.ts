import { hash, randomBytes } from "node:crypto";
import { lstat, open, readlink, rm, symlink } from "node:fs/promises";
import { hostname } from "node:os";
import { basename, dirname, join } from "node:path";
import { sliceUtf16Safe } from "./file-names.ts";
import { entriesIn } from "./read-files.ts";

const READABLE_LENGTH = 40;
/** Computers may share a folder. Each knows by these digits what it has begun there itself. */
const OWN = hash("sha256", hostname()).slice(0, 3);
const PART = /^\..*\.([0-9a-f]{3})[0-9a-f]{5}\.tmp$/s;
/** What another computer hasn't touched for so long is nobody's any more. */
const ABANDONED_MS = 24 * 60 * 60_000;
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
  const digits = OWN + randomBytes(3).toString("hex").slice(1);
  return join(dirname(path), `.${readable}.${digits}.tmp`);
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
  for (const entry of await entriesIn(folder).catch(() => [])) {
    const path = join(folder, entry.name);
    const [, maker] = PART.exec(entry.name) ?? [];
    if (entry.isDirectory() && !maker) {
      if (below) await removeUnfinished(path, time);
      continue;
    }
    const isClaim = entry.isSymbolicLink() && (await readlink(path).catch(() => "")) === CLAIM;
    if (!isClaim && !maker) continue;
    const found = await lstat(path).catch(() => null);
    const isForeign = maker !== undefined && maker !== OWN;
    const latest = isForeign ? Math.min(time, Date.now() - ABANDONED_MS) : time - CLOCK_SLACK_MS;
    if (found && found.ctimeMs < latest)
      await rm(path, { recursive: true, force: true }).catch(() => {});
  }
}
