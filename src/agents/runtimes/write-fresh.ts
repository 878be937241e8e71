import { lstat, readFile, rm, writeFile } from "node:fs/promises";
import { buildFile } from "../../platform/files/write-file.ts";

/**
 * Makes a path a file of its own that holds just this, whatever was there: a folder, or a link to a
 * file that is not ours to write. What already is as it should be stays untouched.
 */
export async function writeFresh(
  path: string,
  content: string | Uint8Array,
  mode = 0o666,
): Promise<void> {
  const found = await lstat(path).catch(() => null);
  if (found?.isDirectory()) await rm(path, { recursive: true });
  else if (found?.isFile() && found.nlink === 1) {
    const bytes = await readFile(path).catch(() => null);
    if (bytes?.equals(Buffer.from(content))) return;
  }
  await buildFile(path, (part) => writeFile(part, content, { flag: "wx", mode }));
}
