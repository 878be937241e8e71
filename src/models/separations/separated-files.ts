import { constants, existsSync } from "node:fs";
import { copyFile, rm } from "node:fs/promises";
import { join, parse } from "node:path";
import { folderSegment, nameWithEnd, numbered } from "../../platform/files/file-names.ts";
import { moveToNew } from "../../platform/files/new-files.ts";
import { placeBeside } from "../../platform/files/unfinished.ts";
import { queueByKey } from "../../platform/queue.ts";
import { hasSameBytes } from "../../storage/media/same-bytes.ts";
import { GENERATED_DIR, makeFolder } from "../../storage/project/project-layout.ts";
import type { SeparationState } from "./separations.ts";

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
      if (await hasSameBytes(kept, placeOf(n))) return placeOf(n);
    }
    const part = placeBeside(join(target, "sound.wav"));
    try {
      await write(part);
      for (let n = 1; ; n++) {
        const path = placeOf(n);
        if (await hasSameBytes(part, path)) return path;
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
