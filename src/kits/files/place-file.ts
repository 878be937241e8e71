import { realpath, stat } from "node:fs/promises";
import { basename } from "node:path";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { cloneInto, makeFolders, makeUnderFreeName } from "../../platform/files/new-files.ts";
import { nullIfGone } from "../../platform/files/read-files.ts";
import { folder } from "../../platform/identity.ts";
import {
  GENERATED_DIR,
  isWithin,
  kindAt,
  makeFolder,
  pathInside,
} from "../../storage/project/project-layout.ts";

/** Files that lie here were made for the moment, mostly by an agent. */
export const SCRATCH_ROOTS = [folder("temp"), "/tmp", folder("userData")];

export type Placed = { placed: "kept" | "copied" | "linked"; path: string };

type Needs = {
  folderlessMedia(projectId: string): string;
  scratchRoots: string[];
};

/**
 * Gives a file its place in a project: what would go away with an agent's work is copied, and all else
 * stays where it is. `home` is the project's folder, with links resolved.
 */
export async function placeFile(
  { folderlessMedia, scratchRoots }: Needs,
  { projectId, workspace }: ToolContext,
  home: string | null,
  path: string,
): Promise<Placed> {
  const inside = home && pathInside(home, path);
  if (inside && kindAt(inside)) return { placed: "kept", path };
  if (!inside && !(await isIn([...(workspace ? [workspace] : []), ...scratchRoots], path))) {
    return { placed: "linked", path };
  }
  const place = { home, dir: GENERATED_DIR, elsewhere: folderlessMedia(projectId) };
  return { placed: "copied", path: await copyIntoProject(place, path) };
}

/**
 * Copies a file into one of the folders of a project, or `elsewhere` for a project that has none or whose
 * disk is away, under the first free name. Tells where it lies.
 */
export async function copyIntoProject(
  { home, dir, elsewhere }: { home: string | null; dir: string; elsewhere: string },
  path: string,
  name = basename(path),
): Promise<string> {
  const isHere = home !== null && (await stat(home).catch(nullIfGone)) !== null;
  const target = isHere ? await makeFolder(home, dir) : elsewhere;
  if (!isHere) await makeFolders(target);
  return makeUnderFreeName(target, name, async (free) => {
    await cloneInto(path, free);
    return free;
  });
}

async function isIn(folders: string[], path: string): Promise<boolean> {
  const real = await Promise.all(folders.map((one) => realpath(one).catch(() => null)));
  return real.some((one) => one !== null && isWithin(one, path));
}
