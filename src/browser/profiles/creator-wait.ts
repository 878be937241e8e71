import { setTimeout as wait } from "node:timers/promises";
import type { CreatorResolution, HandoffSurface } from "./handoff-surface.ts";

type Waiting = Parameters<HandoffSurface["waitForCreatorResolution"]>[0];

const POLL_MS = 1000;
const SHORTEST_POLL_MS = 250;

/** Waits until the creator has done what a page needs them for, or has given up. */
export async function waitForCreator(
  { pollPredicate, pollIntervalMs = POLL_MS, timeoutMs, signal }: Waiting,
  by: {
    /** What the creator has said by now. It counts once. */
    answer?(): CreatorResolution | undefined;
    /** Ends a pause early. */
    woken?(): Promise<unknown>;
    shortestMs?: number;
  } = {},
): Promise<CreatorResolution> {
  const pauseMs = Math.max(pollIntervalMs, by.shortestMs ?? SHORTEST_POLL_MS);
  const until = performance.now() + timeoutMs;
  while (performance.now() < until) {
    const woken = by.woken?.(); // also by an answer that comes while the page is looked at
    const answer = signal?.aborted ? "creator_cancelled" : by.answer?.();
    if (answer) return answer;
    if (await pollPredicate?.().catch(() => false)) return "resolved_automatically";
    const over = new AbortController();
    const ends = signal ? AbortSignal.any([signal, over.signal]) : over.signal;
    const pause = wait(pauseMs, undefined, { signal: ends, ref: false }).catch(() => {});
    await Promise.race([pause, ...(woken ? [woken] : [])]);
    over.abort();
  }
  return "timed_out";
}
