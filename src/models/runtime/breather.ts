import { setImmediate as nextTurn } from "node:timers/promises";

const EVERY_MS = 50;

/**
 * For work that keeps the thread busy: called between its steps, it now and then lets in what waits
 * outside, such as the wish to stop.
 */
export function breather(signal?: AbortSignal, everyMs = EVERY_MS): () => Promise<void> {
  let breathedAt = performance.now();
  return async () => {
    if (performance.now() - breathedAt >= everyMs) {
      await nextTurn();
      breathedAt = performance.now();
    }
    signal?.throwIfAborted();
  };
}
