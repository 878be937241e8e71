import { lstat, mkdtempDisposable, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { isRunning } from "../../platform/programs.ts";

const PREFIX = "tavren-overlay-";
/** Says which process the folder belongs to. */
const OWNER = "studio.pid";

/** A folder for one overlay's document. */
export async function overlayScratch(dir = tmpdir()) {
  const folder = await mkdtempDisposable(join(dir, PREFIX));
  await writeFile(join(folder.path, OWNER), String(process.pid));
  return folder;
}

/** Removes what studios that were killed have left. Gives the number of folders. */
export async function sweepOverlays(dir = tmpdir()): Promise<number> {
  let swept = 0;
  for (const name of await readdir(dir).catch(() => [])) {
    if (!name.startsWith(PREFIX)) continue;
    const folder = join(dir, name);
    try {
      if ((await lstat(folder)).uid !== (process.getuid?.() ?? 0)) continue;
      const pid = Number(await readFile(join(folder, OWNER), "utf8"));
      if (!pid || isRunning(pid)) continue;
      await rm(folder, { recursive: true, force: true });
      swept++;
    } catch {
      // it is only being made, or goes another time
    }
  }
  return swept;
}
