import { readdir, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import { RecentlyUsed } from "../../platform/recently-used.ts";
import { kindFor } from "./media-kinds.ts";

const MOST_FOLDERS = 20;
const FILES_AT_ONCE = 16;
/** A file that is being copied gets its size without a change of its folder. */
const RECENT_MS = 10_000;

/** Finds files again that got another name in their folder, as creators name what a camera has numbered. */
export class RenamedFiles {
  /** The media in a folder by their sizes, for a moment or until something in it changes. */
  #folders = new RecentlyUsed<Promise<Map<number, string[]>>>(MOST_FOLDERS);

  /** What a file is called now; `isIt` tells it from others of its size. */
  async find(
    formerPath: string,
    size: number,
    isIt: (path: string) => Promise<boolean>,
  ): Promise<string | null> {
    const folder = dirname(formerPath);
    const found = await stat(folder).catch(() => null);
    if (!found) return null;
    const moment = Math.floor(performance.now() / RECENT_MS);
    const state = [folder, found.ino, found.mtimeMs, moment].join("\n");
    const bySize = await (this.#folders.get(state) ?? this.#folders.keep(state, mediaIn(folder)));
    for (const file of bySize.get(size) ?? []) {
      if (await isIt(file).catch(() => false)) return file;
    }
    return null;
  }
}

async function mediaIn(folder: string): Promise<Map<number, string[]>> {
  const bySize = new Map<number, string[]>();
  const names = await readdir(folder).catch(() => []);
  await sideBySide(names.filter(kindFor), FILES_AT_ONCE, async (name) => {
    const file = await stat(join(folder, name)).catch(() => null);
    if (file?.isFile())
      bySize.set(file.size, [...(bySize.get(file.size) ?? []), join(folder, name)]);
  });
  return bySize;
}
