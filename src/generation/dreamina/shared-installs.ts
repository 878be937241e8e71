import type { DreaminaRegion } from "../../core/answers/dreamina.ts";
import { reasonOf } from "../../models/shared-runs.ts";

type Install<T> = (region: DreaminaRegion, signal: AbortSignal) => Promise<T>;

/**
 * Installs a region's files once for all who ask meanwhile. Whoever stops it stops it for all, and
 * everybody waits until it has tidied up.
 */
export function sharedInstalls<T>(install: Install<T>) {
  const running = new Map<DreaminaRegion, { result: Promise<T>; stop: AbortController }>();

  function begin(region: DreaminaRegion) {
    const stop = new AbortController();
    const result = install(region, stop.signal).finally(() => running.delete(region));
    const run = { result, stop };
    running.set(region, run);
    return run;
  }

  return async (region: DreaminaRegion, signal?: AbortSignal): Promise<T> => {
    signal?.throwIfAborted();
    const { result, stop } = running.get(region) ?? begin(region);
    const leave = () => signal && stop.abort(reasonOf(signal));
    signal?.addEventListener("abort", leave, { once: true });
    try {
      return await result;
    } finally {
      signal?.removeEventListener("abort", leave);
    }
  };
}
