import { readdir, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";

/** How long it is remembered which folders may be a missing one. */
const RECENT_MS = 10_000;
/** When so many files of a folder are nowhere, the others aren't looked for either. */
const MOST_MISSED = 8;

type Look = { at: number; folders: Promise<string[]>; missed: number };

/**
 * Finds files again whose folder, or one above it, has another name now. So it is with all on a disk that is
 * connected again and gets another place.
 */
export class MovedFiles {
  #looks = new Map<string, Look>();

  /** Where a file lies now; `isIt` tells the very file from others of its name. */
  async find(path: string, isIt: (path: string) => Promise<boolean>): Promise<string | null> {
    const look = this.#lookFor(dirname(path));
    if (look.missed >= MOST_MISSED) return null;
    const folders = await look.folders;
    for (const folder of folders) {
      const file = join(folder, basename(path));
      if (!(await isIt(file).catch(() => false))) continue;
      look.missed = Number.NEGATIVE_INFINITY;
      folders.unshift(...folders.splice(folders.indexOf(folder), 1)); // the others will be there too
      return file;
    }
    look.missed++;
    return null;
  }

  #lookFor(folder: string): Look {
    const now = performance.now();
    const known = this.#looks.get(folder);
    if (known && now - known.at < RECENT_MS) return known;
    const look = { at: now, folders: foldersLike(folder), missed: 0 };
    this.#looks.set(folder, look);
    return look;
  }
}

/** The folders that would have a folder's path if one name in it were another. The nearest come first. */
async function foldersLike(folder: string): Promise<string[]> {
  const found: string[] = [];
  let below = "";
  // Beside the top folders lie the system's own.
  for (let at = folder; dirname(dirname(at)) !== dirname(at); at = dirname(at)) {
    const items = await readdir(dirname(at), { withFileTypes: true }).catch(() => []);
    for (const item of items) {
      const isHidden = /^[.$]/.test(item.name);
      if (!item.isDirectory() || isHidden || item.name === basename(at)) continue;
      const like = join(dirname(at), item.name, below);
      if (await isFolder(like)) found.push(like);
    }
    // Where a disk was, an empty folder or another disk may be now. Above that nothing has moved.
    if (await isFolder(at)) break;
    below = join(basename(at), below);
  }
  return found;
}

async function isFolder(path: string): Promise<boolean> {
  return (await stat(path).catch(() => null))?.isDirectory() ?? false;
}
