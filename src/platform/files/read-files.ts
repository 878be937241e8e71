import { constants, type Dirent } from "node:fs";
import { lstat, readdir, readFile } from "node:fs/promises";
import { join } from "node:path";

/** Opening a pipe would otherwise wait until somebody writes, and nobody could stop that. */
const WITHOUT_WAITING = constants.O_RDONLY | constants.O_NONBLOCK;

/**
 * Answers a failed look at a path: null when nothing is there. Any other failure says nothing about
 * that and passes on, since what merely can't be read now must not be taken for gone.
 */
export function nullIfGone(error: unknown): null {
  const { code } = error as NodeJS.ErrnoException;
  if (code === "ENOENT" || code === "ENOTDIR") return null;
  throw error;
}

export async function readText(path: string): Promise<string | null> {
  const bytes = await readFile(path, { flag: WITHOUT_WAITING }).catch(nullIfGone);
  return bytes?.toString() ?? null; // for large files much faster than to read text
}

/** Null also for a text that is no JSON. */
export function parse(text: string | null): unknown {
  if (text === null) return null;
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** The names in a folder; none when there is no such folder. */
export async function namesIn(folder: string): Promise<string[]> {
  return (await readdir(folder).catch(nullIfGone)) ?? [];
}

export type FolderEntry = Pick<
  Dirent,
  "name" | "parentPath" | "isFile" | "isDirectory" | "isSymbolicLink"
>;

/**
 * What lies in a folder. On Windows its list takes for links whatever a cloud such as OneDrive keeps: only a
 * look at each tells what it is.
 */
export async function entriesIn(folder: string): Promise<FolderEntry[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  if (process.platform !== "win32") return entries;
  const looks = entries.map(async (entry) => {
    if (!entry.isSymbolicLink()) return entry;
    const { name, parentPath } = entry;
    const found = await lstat(join(folder, name)).catch(() => null);
    return found ? Object.assign(found, { name, parentPath }) : entry;
  });
  return Promise.all(looks);
}

/** The same with what lies in the folders there, and in theirs. Links aren't followed. */
export async function entriesBelow(folder: string): Promise<FolderEntry[]> {
  const entries = await entriesIn(folder);
  const inner = entries.filter((entry) => entry.isDirectory());
  const below = await Promise.all(inner.map(({ name }) => entriesBelow(join(folder, name))));
  return [...entries, ...below.flat()];
}
