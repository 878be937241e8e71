import { readdir, realpath, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { nameIn, numbered } from "../../platform/files/file-names.ts";
import { cloneInto, makeFolders, makeUnderFreeName } from "../../platform/files/new-files.ts";
import { nullIfGone } from "../../platform/files/read-files.ts";
import { folder } from "../../platform/identity.ts";
import { queueByKey } from "../../platform/queue.ts";
import { contentSigForFile } from "../../storage/media/content-signature.ts";
import {
  GENERATED_DIR,
  isWithin,
  kindAt,
  makeFolder,
  pathInside,
} from "../../storage/project/project-layout.ts";

/** Files that lie here were made for the moment, mostly by an agent. */
export const SCRATCH_ROOTS = [folder("temp"), "/tmp", folder("userData")];

const inTurn = queueByKey();

export type Placed = { placed: "kept" | "copied" | "linked"; path: string };

type Needs = {
  folderlessMediaDir(projectId: string): string;
  scratchRoots: string[];
};

/**
 * Gives a file its place in a project: what would go away with an agent's work is copied, and all else
 * stays where it is. `home` is the project's folder, with links resolved.
 */
export async function placeFile(
  { folderlessMediaDir, scratchRoots }: Needs,
  { projectId, workspace }: ToolContext,
  home: string | null,
  path: string,
): Promise<Placed> {
  const inside = home && pathInside(home, path);
  if (inside && kindAt(inside)) return { placed: "kept", path };
  if (!inside && !(await isIn([...(workspace ? [workspace] : []), ...scratchRoots], path))) {
    return { placed: "linked", path };
  }
  const place = { home, dir: GENERATED_DIR, elsewhere: folderlessMediaDir(projectId) };
  return { placed: "copied", path: await freeCopy(place, path) };
}

type Place = {
  home: string | null;
  dir: string;
  elsewhere: string;
  /** The same file has another name each time that it comes. */
  isNamedAnew?: true;
};

/**
 * Copies a file into one of the folders of a project, or `elsewhere` for a project that has none or whose
 * disk is away, under the first free name. Tells where it lies.
 */
export async function freeCopy(
  { home, dir, elsewhere, isNamedAnew }: Place,
  path: string,
  name = basename(path),
): Promise<string> {
  const isHere = home !== null && (await stat(home).catch(nullIfGone)) !== null;
  const target = isHere ? await makeFolder(home, dir) : elsewhere;
  if (!isHere) await makeFolders(target);
  return inTurn(isNamedAnew ? target : join(target, name), async () => {
    const names = isNamedAnew ? await readdir(target) : await namesLike(target, name);
    const earlier = await copiedBefore(target, names, path);
    if (earlier) return earlier;
    return makeUnderFreeName(target, name, async (free) => {
      await cloneInto(path, free, { sync: true }); // it may be paid for
      return free;
    });
  });
}

/** Agents that lose patience ask again. */
async function copiedBefore(folder: string, names: string[], path: string): Promise<string | null> {
  const { size } = await stat(path);
  for (const name of names) {
    const copy = join(folder, name);
    const found = await stat(copy).catch(nullIfGone);
    if (!found?.isFile() || found.size !== size || name.startsWith(".")) continue;
    if ((await contentSigForFile(copy)) === (await contentSigForFile(path))) return copy;
  }
  return null;
}

/** Files that have a name, or got a number because it was taken. */
async function namesLike(folder: string, name: string): Promise<string[]> {
  const names: string[] = [];
  for (let n = 1; ; n++) {
    const there = await nameIn(folder, numbered(name, n, true));
    if (there === null) return names;
    names.push(there);
  }
}

async function isIn(folders: string[], path: string): Promise<boolean> {
  const real = await Promise.all(folders.map((one) => realpath(one).catch(() => null)));
  return real.some((one) => one !== null && isWithin(one, path));
}
