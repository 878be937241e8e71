import { readFileSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { parse } from "../../platform/files/read-files.ts";

/** So many digests of packs that are not wanted are remembered. */
const KEPT_LIST = 50;
export const STATE_FILE = "state.json";

const count = z.int().min(1);
const digest = z.string().regex(/^[0-9a-f]{64}$/);

/** What every build of the editor says of itself. */
const UiBuild = z.object({
  number: count,
  /** What it expects of the application. */
  shellLevel: count,
  commit: z
    .string()
    .regex(/^[0-9a-f]{40}$/)
    .nullable()
    .catch(null),
});
export type UiBuild = z.infer<typeof UiBuild>;

const Pack = z.object({
  number: z.int(),
  commit: z.string(),
  sha256: digest,
  shellLevel: z.int(),
  /** A folder beside the state file. */
  dir: z.string().regex(/^\d+-([0-9a-f]{12}|[0-9a-f]{64})$/),
});
export type Pack = z.infer<typeof Pack>;

const Digests = z
  .array(z.unknown())
  .catch([])
  .transform((all) => lastOf(all.flatMap((one) => digest.safeParse(one).data ?? [])));

const State = z.object({
  /** The one to use at the next start. */
  current: Pack.nullable().catch(null),
  /** The number of the last one that was used. */
  taken: count.catch(0),
  /** They did not start. */
  abandoned: Digests,
  /** Their contents were not what they should be. */
  refused: Digests,
});
export type PackState = z.infer<typeof State>;

export const lastOf = (digests: string[]) => digests.slice(-KEPT_LIST);

/** Nothing when the folder holds no build that says what it is. */
export function readUiBuild(folder: string): UiBuild | null {
  return UiBuild.safeParse(read(join(folder, "ui.json"))).data ?? null;
}

export function readState(root: string): PackState {
  return State.safeParse(read(join(root, STATE_FILE))).data ?? State.parse({});
}

function read(file: string): unknown {
  try {
    return parse(readFileSync(file, "utf8"));
  } catch {
    return null;
  }
}
