import { constants } from "node:fs";
import { copyFile, mkdir, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { freeName } from "./file-names.ts";
import { move } from "./move.ts";
import { claimName } from "./unfinished.ts";
import { buildFile, flush } from "./write-file.ts";

/** Makes a folder and those that it needs around it. Unlike Node.js, it says when a disk is read-only. */
export async function makeFolders(path: string): Promise<void> {
  try {
    await mkdir(path);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === "EEXIST" && (await stat(path)).isDirectory()) return;
    if (code !== "ENOENT" || dirname(path) === path) throw error;
    await makeFolders(dirname(path));
    await makeFolders(path);
  }
}

/** Moves a file to a place where nothing is. A plain rename would replace what came there meanwhile. */
export async function moveToNew(from: string, to: string, withinMs?: number) {
  await claimName(to);
  try {
    await move(from, to, withinMs);
  } catch (error) {
    await rm(to, { force: true }).catch(() => {});
    throw error;
  }
}

/**
 * Copies a file to a place where nothing is; for nothing, where the disk can share the bytes. With `sync`
 * the copy outlives a power cut: for a source that goes.
 */
export async function cloneInto(
  source: string,
  target: string,
  { sync = false }: { sync?: boolean } = {},
) {
  const clone = async (part: string) => {
    await copyFile(source, part, constants.COPYFILE_FICLONE);
    if (sync) await flush(part);
  };
  await buildFile(target, clone, moveToNew);
  if (sync) await flush(dirname(target), "r").catch(() => {}); // not every system can
}

/** Makes something in a folder under the first free name. Where another is quicker, `make` fails. */
export async function makeUnderFreeName<T>(
  folder: string,
  name: string,
  make: (path: string) => Promise<T>,
): Promise<T> {
  for (let refused = ""; ; ) {
    const free = await freeName(folder, name);
    try {
      return await make(join(folder, free));
    } catch (error) {
      const isTaken = (error as NodeJS.ErrnoException).code === "EEXIST" && free !== refused;
      if (!isTaken) throw error;
      refused = free;
    }
  }
}
