/*
 * Asks the account for its skills and writes each answer to a folder on disk, one JSON file for
 * the list and one per skill. When asking fails, the last copy is returned with isKept set, and
 * the error goes on only if no usable copy exists.
 */
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { z } from "zod";
import { faultMessage, faultText } from "../../core/log.ts";
import { parse, readText } from "../../platform/files/read-files.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import type { Logger } from "../../platform/log.ts";
import type { AccountSkills } from "../../skills/account-skills.ts";

/**
 * These schemas check the copies read back from disk, not the account's answers. Fields they don't
 * name are kept in the file but dropped on reading.
 */
const Row = z.object({
  id: z.string(),
  title: z.string(),
  line: z.string(),
  defaultPrompt: z.string().optional(),
});
const Skill = z.object({
  id: z.string(),
  title: z.string(),
  description: z.string(),
  body: z.string(),
  summary: z.string().optional(),
  defaultPrompt: z.string().optional(),
});

type Needs = {
  account: Pick<AccountSkills, "list" | "read">;
  /** A folder for the signed-in account; null while there is none. */
  keptDir(): Promise<string | null>;
  log: Pick<Logger, "warn">;
};
/** `isKept`: the site couldn't be reached, and this is what it said before. */
type Read<T> = { found: T; isKept: boolean };

/** The account's skills, which still answer when the site doesn't: as they were last read. */
export function keptAccountSkills({ account, keptDir, log }: Needs) {
  async function read<T>(
    name: string,
    schema: z.ZodType<T>,
    { ask, what }: { ask: () => Promise<T | null>; what: string },
  ): Promise<Read<T | null>> {
    // Without a folder the account is still asked, but nothing is written and there is nothing to
    // fall back on.
    const folder = await keptDir().catch(() => null);
    const file = folder && join(folder, name);
    try {
      const found = await ask();
      // A null answer is passed on but not written, so an earlier copy stays.
      if (file && found !== null) await keep(file, found, what);
      return { found, isKept: false };
    } catch (error) {
      // A missing, unreadable or misshapen copy fails the schema and leads to the first error
      // being thrown again. An empty list is a valid copy.
      const kept = file && schema.safeParse(parse(await readText(file).catch(() => null))).data;
      if (!kept) throw error;
      return { found: kept, isKept: true };
    }
  }

  // A failed write is only logged, as the answer itself is already there.
  async function keep(file: string, value: unknown, what: string) {
    try {
      await mkdir(dirname(file), { recursive: true });
      await writeAtomic(file, JSON.stringify(value), { sync: false });
    } catch (error) {
      log.warn(`[skills] ${what} not kept: ${faultText(error)}`);
    }
  }

  return {
    async list(): Promise<Read<z.infer<typeof Row>[]>> {
      const what = "the account's skill list was";
      const { found, isKept } = await read("list.json", z.array(Row), {
        ask: () => account.list(),
        what,
      });
      return { found: found ?? [], isKept };
    },

    async read(id: string): Promise<Read<z.infer<typeof Skill> | null>> {
      try {
        return await read(`${id}.json`, Skill, { ask: () => account.read(id), what: `${id} was` });
      } catch (error) {
        throw new Error(
          `Tavren could not be reached to read this Skill and no copy of it was read on this computer before (${faultMessage(error)}); tell the creator.`,
        );
      }
    },
  };
}
