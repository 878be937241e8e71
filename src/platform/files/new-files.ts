import { randomBytes } from "node:crypto";
import { constants } from "node:fs";
import { copyFile, mkdir, open, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { freeName, sliceUtf16Safe } from "./file-names.ts";

const READABLE_LENGTH = 40;

/**
 * Lets `build` make a file beside its place and then `put`s it there, so that it appears whole. The
 * name it has until then is short: with a suffix, a long one would be too long for the disk.
 */
export async function buildFile(
  target: string,
  build: (part: string) => Promise<unknown>,
  put: (part: string, target: string) => Promise<void>,
) {
  const readable = sliceUtf16Safe(basename(target), READABLE_LENGTH);
  const part = join(dirname(target), `${readable} ${randomBytes(4).toString("hex")}.part`);
  try {
    await build(part);
    await put(part, target);
  } catch (error) {
    await rm(part, { force: true }).catch(() => {});
    throw error;
  }
}

/** Moves a file to a place where nothing is. A plain rename would replace what came there meanwhile. */
export async function moveToNew(from: string, to: string) {
  const claim = await open(to, "wx");
  await claim.close();
  try {
    await rename(from, to);
  } catch (error) {
    await rm(to, { force: true }).catch(() => {});
    throw error;
  }
}

/** Copies a file to a place where nothing is; for nothing, where the disk can share the bytes. */
export async function cloneInto(source: string, target: string) {
  const clone = (part: string) => copyFile(source, part, constants.COPYFILE_FICLONE);
  await mkdir(dirname(target), { recursive: true });
  await buildFile(target, clone, moveToNew);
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
