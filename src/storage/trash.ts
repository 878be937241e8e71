import { lstat, realpath } from "node:fs/promises";
import { basename, join } from "node:path";
import { isDiskFull, isInUse } from "../platform/files/disk-faults.ts";
import { freeName } from "../platform/files/file-names.ts";
import { move } from "../platform/files/move.ts";
import { makeFolders } from "../platform/files/new-files.ts";
import { queueByKey } from "../platform/queue.ts";
import { trash as moveToTrash } from "../platform/system.ts";
import { isThere } from "./project/project-index.ts";
import { projectsRoot } from "./projects-root.ts";

/** More may not fit on a command line. */
const MOST_AT_ONCE = 20;

const inTurn = queueByKey();

/**
 * Moves what lies in a project to the trash. Network shares, and disks that the creator may only write to in
 * places, have none: there it is put aside in a folder next to the projects.
 */
export async function trash(...paths: string[]) {
  if (paths.length === 1) return trashOne(paths[0] ?? "");
  for (let at = 0; at < paths.length; at += MOST_AT_ONCE) {
    const some = paths.slice(at, at + MOST_AT_ONCE);
    await moveToTrash(...some).catch(() => {}); // whatever stays goes by itself
    for (const path of some) if (await isThere(path)) await trashOne(path);
  }
}

async function trashOne(path: string) {
  try {
    await moveToTrash(path);
  } catch (error) {
    const root = projectsRoot();
    // The creator may have moved the projects to a larger disk, and left a link to them.
    const aside = `${await realpath(root).catch(() => root)} Trash`;
    const putAside = async () => {
      await lstat(path);
      await makeFolders(aside);
      const place = join(aside, await freeName(aside, basename(path)));
      await move(path, place);
    };
    await inTurn(aside, putAside).catch((fault) => {
      throw isDiskFull(fault) || isInUse(fault) ? fault : error;
    });
  }
}
