/**
 * What the work gives, or nothing when the time is over or the signal aborts before. The work goes on
 * either way. Without `waitMs` only the signal ends the wait.
 */
export async function withinPatience<T>(
  work: Promise<T>,
  { waitMs, signal }: { waitMs?: number; signal?: AbortSignal },
): Promise<T | undefined> {
  if (signal?.aborted) return;
  const over = Promise.withResolvers<undefined>();
  const giveUp = () => over.resolve(undefined);
  const timer = waitMs === undefined ? undefined : setTimeout(giveUp, waitMs).unref();
  signal?.addEventListener("abort", giveUp);
  try {
    return await Promise.race([work, over.promise]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", giveUp);
  }
}
