import { join } from "node:path";
import { move } from "../../platform/files/move.ts";
import { makeUnderFreeName, moveToNew } from "../../platform/files/new-files.ts";
import { entriesIn } from "../../platform/files/read-files.ts";
import { MAX_DEPTH } from "./project-layout.ts";

/**
 * Some disks hold two files of one name: with its accents composed and apart. To a project both would be
 * the same file, so one of them gets a number, as if it had come into the folder later.
 */
export async function partTwins(folder: string, depth = 0): Promise<void> {
  const items = await entriesIn(folder).catch(() => []);
  for (const item of items) {
    if (item.isDirectory() && !item.name.startsWith(".") && depth < MAX_DEPTH)
      await partTwins(join(folder, item.name), depth + 1);
  }
  const names = new Set(items.map(({ name }) => name));
  for (const item of items) {
    const composed = item.name.normalize("NFC");
    if (composed === item.name || !names.has(composed)) continue;
    const put = item.isDirectory() ? move : moveToNew;
    const number = (free: string) => put(join(folder, item.name), free);
    await makeUnderFreeName(folder, composed, number).catch(() => {}); // perhaps the folder is closed
  }
}
