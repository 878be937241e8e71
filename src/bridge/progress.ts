import { invoke, on } from "../platform/page-side/bridge-world.ts";

/** Asks for long work and passes on how far it is, from 0 to 1. `mine` is in the pushes about it. */
export async function invokeWithProgress(
  channel: string,
  payload: unknown,
  pushes: string,
  mine: Record<string, string>,
  progress?: (fraction: number) => void,
): Promise<unknown> {
  const stop = on(pushes, (push) => {
    const about = push as Record<string, unknown>;
    const isMine = Object.entries(mine).every(([key, value]) => about[key] === value);
    if (isMine) progress?.(Number(about.fraction));
  });
  try {
    return await invoke(channel, payload);
  } finally {
    stop();
  }
}
