import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";

const CHANGES = [
  "copyFile",
  "link",
  "mkdir",
  "open",
  "rename",
  "rm",
  "symlink",
  "writeFile",
] as const;

/**
 * Does a job as a process does that is killed at its nth change to the disk: nothing changes any more
 * from there on. Answers whether the job had come to its end before.
 */
export async function killedAt(nth: number, job: () => Promise<unknown>): Promise<boolean> {
  const own = { ...fs };
  let changes = 0;
  for (const name of CHANGES) {
    const change = async (...given: unknown[]) => {
      const call = (...args: unknown[]) => Reflect.apply(own[name], fs, args);
      if (name === "open" && !String(given[1] ?? "r").startsWith("w")) return call(...given);
      if (++changes < nth) return call(...given);
      const [path, text] = given;
      if (name === "writeFile" && changes === nth) {
        await call(path, Buffer.from(text as string).subarray(0, 1)); // of a file, a part may be there
      }
      throw new Error("killed");
    };
    Object.assign(fs, { [name]: change });
  }
  syncBuiltinESMExports();
  try {
    await job().catch(() => {});
    return changes < nth;
  } finally {
    Object.assign(fs, own);
    syncBuiltinESMExports();
  }
}

/** Does a job in ever new worlds, killed one step later each time, and checks what each then holds. */
export async function killedAnywhere<T>(
  world: () => Promise<T>,
  job: (at: T) => Promise<unknown>,
  check: (at: T) => Promise<void>,
) {
  for (let nth = 1; ; nth++) {
    const at = await world();
    const isDone = await killedAt(nth, () => job(at));
    try {
      await check(at);
    } catch (error) {
      throw new Error(`killed at change ${nth}: ${(error as Error).message}`, { cause: error });
    }
    if (isDone) return;
  }
}
