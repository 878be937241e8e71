import { lstat, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { z } from "zod";
import { isRunning } from "../../platform/programs.ts";

export const SCRATCH_PREFIX = "tavren-export-";
const NOTE = "export.json";

const Note = z.object({ pid: z.int(), partial: z.string().regex(/\.[0-9a-f]{24}\.part$/) });

/** Notes in an export's scratch folder what a studio that is killed would leave beside the film. */
export async function noteExport(scratch: string, partial: string) {
  await writeFile(join(scratch, NOTE), JSON.stringify({ pid: process.pid, partial }));
}

/** Removes what exports of studios that were killed have left. Gives their number. */
export async function sweepExports(dir: string = tmpdir()): Promise<number> {
  let swept = 0;
  for (const name of await readdir(dir).catch(() => [])) {
    if (!name.startsWith(SCRATCH_PREFIX)) continue;
    const scratch = join(dir, name);
    try {
      // Anybody may put a folder here that names a file of ours.
      if ((await lstat(scratch)).uid !== (process.getuid?.() ?? 0)) continue;
      const { pid, partial } = Note.parse(JSON.parse(await readFile(join(scratch, NOTE), "utf8")));
      if (isRunning(pid)) continue;
      await rm(partial, { force: true });
      await rm(scratch, { recursive: true, force: true });
      swept++;
    } catch {
      // it is no export's, or goes another time
    }
  }
  return swept;
}
