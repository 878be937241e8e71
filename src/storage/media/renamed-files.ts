import { stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { entriesIn } from "../../platform/files/read-files.ts";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import { RecentlyUsed } from "../../platform/recently-used.ts";
import { kindFor } from "./media-kinds.ts";

const MOST_FOLDERS = 100;
const FILES_AT_ONCE = 16;
/** A file that is being copied gets its size without a change of its folder. */
const RECENT_MS = 10_000;
const MOST_SORTED_INTO = 100;
const MOST_MEDIA = 5000;

/**
 * Finds files again that got another name in their folder, as creators name what a camera has numbered, or
 * that were sorted into folders inside it or taken out into the one above.
 */
export class RenamedFiles {
  /** The media in a folder by their sizes, for a moment or until something in it changes. */
  #folders = new RecentlyUsed<Promise<Map<number, string[]>>>(MOST_FOLDERS);

  /**
   * What a file is called now; `isIt` tells it from others of its size. So many folders are looked into, from its
   * own one down.
   */
  async find(
    formerPath: string,
    size: number,
    isIt: (path: string) => Promise<boolean>,
    most = MOST_SORTED_INTO,
  ): Promise<string | null> {
    const folder = dirname(formerPath);
    for (const [place, mostFolders] of [
      [folder, most],
      [dirname(folder), 1],
    ] as const) {
      const found = await stat(place).catch(() => null);
      if (!found) continue;
      const moment = Math.floor(performance.now() / RECENT_MS);
      const search = `${place}\n${mostFolders}\n`;
      const state = search + [found.ino, found.mtimeMs, moment].join("\n");
      if (!this.#folders.has(state)) this.#folders.drop(search); // what it held before
      const bySize = await (this.#folders.get(state) ??
        this.#folders.keep(state, mediaIn(place, mostFolders)));
      for (const file of bySize.get(size) ?? []) {
        if (await isIt(file).catch(() => false)) return file;
      }
    }
    return null;
  }
}

/** Looks into folders from the top down, until they or their files are too many. */
async function mediaIn(top: string, mostFolders: number): Promise<Map<number, string[]>> {
  const bySize = new Map<number, string[]>();
  const folders = [top];
  for (const folder of folders) {
    if (bySize.size > MOST_MEDIA) break;
    const items = await entriesIn(folder).catch(() => []);
    const inside = items.filter((item) => item.isDirectory() && !/^[.$]/.test(item.name));
    const room = mostFolders - folders.length;
    folders.push(...inside.slice(0, room).map(({ name }) => join(folder, name)));
    const media = items.filter((item) => !item.isDirectory() && kindFor(item.name));
    await sideBySide(media, FILES_AT_ONCE, async ({ name }) => {
      const file = await stat(join(folder, name)).catch(() => null);
      if (file?.isFile())
        bySize.set(file.size, [...(bySize.get(file.size) ?? []), join(folder, name)]);
    });
  }
  return bySize;
}
