import { lstat, mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { numbered, sliceUtf16Safe } from "../../platform/files/file-names.ts";
import { moveToNew } from "../../platform/files/new-files.ts";
import { buildFile } from "../../platform/files/write-file.ts";
import { queueByKey } from "../../platform/queue.ts";
import { inFolder, LUTS_DIR } from "./project-layout.ts";

/** The paths under which looks are read. */
const LUT_FILE = /^luts\/[^/\\]+\.cube$/;
export const LUT_TEXT_MAX = 16 * 1024 * 1024;
const MAX_STEM_LENGTH = 80;

const inTurn = queueByKey();

/** Keeps a look and answers its path in the project. The same look is kept once. */
export function writeProjectLut(folder: string, name: string, given: string): Promise<string> {
  const text = given.toWellFormed(); // as a file has it: else it would never be found equal
  return inTurn(folder, async () => {
    // Not the project's folder too: it may be on a volume that is away.
    await mkdir(join(folder, LUTS_DIR)).catch(unlessThere);
    for (let n = 1; ; n++) {
      const path = `${LUTS_DIR}/${numbered(lutFileName(name), n, true)}`;
      const file = inFolder(folder, path);
      const read = () => readFile(file, "utf8").catch(() => null);
      const there = await read();
      if (there === null) {
        await buildFile(file, (part) => writeFile(part, text), moveToNew).catch(unlessThere);
      }
      // Another program may have been quicker, with the same look or another.
      if ((there ?? (await read())) === text) return path;
    }
  });
}

/** The text of a look; null for whatever else a path names. */
export async function readProjectLut(folder: string, path: string): Promise<string | null> {
  if (!LUT_FILE.test(path)) return null;
  try {
    const file = inFolder(folder, path);
    const found = await lstat(file);
    return found.isFile() && found.size <= LUT_TEXT_MAX ? await readFile(file, "utf8") : null;
  } catch {
    return null;
  }
}

export function lutFileName(name: string): string {
  const plain = name
    .replace(/\.cube$/i, "")
    .replace(/[\p{Cc}/\\:*?<>|"]/gu, " ")
    .replace(/^[\s.]+/, "")
    .trim();
  return `${sliceUtf16Safe(plain, MAX_STEM_LENGTH).trim() || "LUT"}.cube`;
}

function unlessThere(error: NodeJS.ErrnoException) {
  if (error.code !== "EEXIST") throw error;
}
