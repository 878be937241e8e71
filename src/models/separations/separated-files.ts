import { constants, existsSync } from "node:fs";
import { copyFile, type FileHandle, open, rm } from "node:fs/promises";
import { join, parse } from "node:path";
import { folderSegment, nameWithEnd, numbered } from "../../platform/files/file-names.ts";
import { moveToNew } from "../../platform/files/new-files.ts";
import { placeBeside } from "../../platform/files/unfinished.ts";
import { queueByKey } from "../../platform/queue.ts";
import { GENERATED_DIR, makeFolder } from "../../storage/project/project-layout.ts";
import type { SeparationState } from "./separations.ts";

const COMPARED_BYTES = 2 ** 20;

const inTurn = queueByKey();

/**
 * Has a sound written into a project's generated folder under a name that people can read, and
 * answers its path. Where the very same sound lies there already, that file is taken: of a sound that is
 * `kept` in a file of its own, nothing is written then.
 */
export function generatedWav(
  folder: string,
  label: string,
  suffix: string,
  write: (path: string) => Promise<unknown>,
  kept?: string,
): Promise<string> {
  return inTurn(folder, async () => {
    const target = await makeFolder(folder, GENERATED_DIR);
    const placeOf = (n: number) => join(target, nameOf(label, suffix, n));
    for (let n = 1; kept && existsSync(placeOf(n)); n++) {
      if (await isSame(kept, placeOf(n))) return placeOf(n);
    }
    const part = placeBeside(join(target, "sound.wav"));
    try {
      await write(part);
      for (let n = 1; ; n++) {
        const path = placeOf(n);
        if (await isSame(part, path)) return path;
        try {
          await moveToNew(part, path);
          return path;
        } catch (error) {
          if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
        }
      }
    } finally {
      await rm(part, { force: true }).catch(() => {});
    }
  });
}

/** Copies a finished separation's outputs, or some of them, into a project. */
export async function stemsInto(
  folder: string,
  { files = {} }: Pick<SeparationState, "files">,
  label: string,
  names = Object.keys(files),
): Promise<Record<string, string>> {
  const paths: Record<string, string> = {};
  for (const name of names) {
    const kept = files[name];
    if (kept === undefined) throw new Error(`the separation has no ${name}`);
    // It costs nothing where the disk can share the bytes.
    const copy = (path: string) => copyFile(kept, path, constants.COPYFILE_FICLONE);
    paths[name] = await generatedWav(folder, label, name, copy, kept);
  }
  return paths;
}

function nameOf(label: string, suffix: string, n: number): string {
  const stem = folderSegment(parse(label).name, "sound");
  return nameWithEnd(stem, numbered(`-${suffix}.wav`, n, true));
}

async function isSame(one: string, path: string): Promise<boolean> {
  await using files = new AsyncDisposableStack();
  const other = await open(path).catch(() => null);
  if (!other) return false;
  files.use(other);
  const own = files.use(await open(one));
  const [{ size }, found] = [await own.stat(), await other.stat()];
  if (!found.isFile() || found.size !== size) return false;
  const next = (file: FileHandle, position: number) =>
    file.read(Buffer.allocUnsafe(COMPARED_BYTES), 0, COMPARED_BYTES, position);
  for (let at = 0; at < size; at += COMPARED_BYTES) {
    const [a, b] = await Promise.all([next(own, at), next(other, at)]);
    if (!a.buffer.subarray(0, a.bytesRead).equals(b.buffer.subarray(0, b.bytesRead))) return false;
  }
  return true;
}
