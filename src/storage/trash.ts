import { realpath } from "node:fs/promises";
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
 * places, have none: there it is put aside in a folder next to the projects. What can't go, such as an open
 * file, keeps none of the others.
 */
export async function trash(...paths: string[]) {
  const faults: unknown[] = [];
  for (let at = 0; at < paths.length; at += MOST_AT_ONCE) {
    const some = paths.slice(at, at + MOST_AT_ONCE);
    try {
      await moveToTrash(...some);
    } catch (error) {
      for (const path of some) {
        if (await isThere(path)) await putAside(path, error).catch((fault) => faults.push(fault));
      }
    }
  }
  if (faults.length > 0) throw faults[0];
}

async function putAside(path: string, error: unknown) {
  const root = projectsRoot();
  // The creator may have moved the projects to a larger disk, and left a link to them.
  const aside = `${await realpath(root).catch(() => root)} Trash`;
  const moveAside = async () => {
    await makeFolders(aside);
    const place = join(aside, await freeName(aside, basename(path)));
    await move(path, place);
  };
  await inTurn(aside, moveAside).catch((fault) => {
    throw isDiskFull(fault) || isInUse(fault) ? fault : error;
  });
}
