import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { z } from "zod";
import { folder } from "../../platform/identity.ts";

export const SCRATCH_PREFIX = "tavren-export-";

const Note = z.object({
  scratch: z.string(),
  partial: z.string().regex(/\.[0-9a-f]{24}\.part$/),
});

/** Not with the temporary files: a computer that lost its power may begin without them. */
const notes = () => join(folder("userData"), "exports");
const noteOf = (scratch: string) => join(notes(), `${basename(scratch)}.json`);

/** Notes what a studio that is killed would leave of an export. */
export async function noteExport(scratch: string, partial: string) {
  await mkdir(notes(), { recursive: true });
  await writeFile(noteOf(scratch), JSON.stringify({ scratch, partial }), { flush: true });
}

export const forgetExport = (scratch: string) => rm(noteOf(scratch), { force: true });

/** Removes what exports of earlier runs have left. Gives their number. */
export async function sweepExports(startedAt = performance.timeOrigin): Promise<number> {
  let swept = 0;
  for (const name of await readdir(notes()).catch(() => [])) {
    const note = join(notes(), name);
    try {
      if ((await stat(note)).mtimeMs >= startedAt) continue;
      const { scratch, partial } = Note.parse(JSON.parse(await readFile(note, "utf8")));
      await stat(dirname(partial)); // its disk may come back only later
      await rm(partial, { force: true });
      if (basename(scratch).startsWith(SCRATCH_PREFIX)) {
        await rm(scratch, { recursive: true, force: true });
      }
      await rm(note);
      swept++;
    } catch {
      // it is no note, or goes another time
    }
  }
  return swept;
}
