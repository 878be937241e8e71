import { readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { isRunning } from "../platform/programs.ts";

const PREFIX = "tavren-models";

/** Where the jobs of a lane's worker keep files while it runs. */
export function scratchFolder(lane: string, worker: number): string {
  return join(tmpdir(), `${PREFIX}-${process.pid}-${lane}-${worker}`);
}

/** Removes what the workers of studios that were killed have left. Gives the number of folders. */
export async function sweepModelScratch(dir: string = tmpdir()): Promise<number> {
  const names = await readdir(dir).catch(() => []);
  const left = names.filter((name) => {
    const [, pid] = new RegExp(`^${PREFIX}-(\\d+)-`).exec(name) ?? [];
    return pid !== undefined && !isRunning(Number(pid));
  });
  const remove = (name: string) => rm(join(dir, name), { recursive: true, force: true });
  await Promise.allSettled(left.map(remove));
  return left.length;
}
