/*
 * Times the opening of a project with many assets as a multiple of what `find` takes. Both go over
 * the same folder in turn, and the project lies in a temporary folder that is removed at the end.
 */
import { execFile } from "node:child_process";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { mediansMs } from "../tests/medians.ts";
import { projectWith } from "../tests/project-with.ts";

const ASSETS = 2000;

/** Opening a project, which looks at every file in its folder, against `find` over that folder. */
export default async function openProject(): Promise<string[]> {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  const { projects, folder } = await projectWith(ASSETS, temp.path);
  // The format makes `find` look up inode, size and date of every file, not just names.
  const [openMs = 0, findMs = 0] = await mediansMs(
    21,
    () => projects.read("film", "project"),
    () => promisify(execFile)("find", [folder, "-printf", "%i %s %T@ %p\\n"]),
  );
  const times = `${openMs.toFixed(1)} ms against ${findMs.toFixed(1)} ms`;
  return [
    `opening ${ASSETS} assets: ${(openMs / findMs).toFixed(1)} times as long as find (${times})`,
  ];
}
