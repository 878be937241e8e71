import { on } from "../platform/page-side/bridge-world.ts";

/** Passes on how far long work is, from 0 to 1, until it ends. `mine` is in the pushes about it. */
export async function withProgress<Result>(
  work: () => Promise<Result>,
  pushes: string,
  mine: Record<string, string>,
  progress?: (fraction: number) => void,
): Promise<Result> {
  const stop = on(pushes, (push) => {
    const about = push as Record<string, unknown>;
    const isMine = Object.entries(mine).every(([key, value]) => about[key] === value);
    if (isMine) progress?.(Number(about.fraction));
  });
  try {
    return await work();
  } finally {
    stop();
  }
}
