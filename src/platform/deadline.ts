export class TimedOut extends Error {}

/** The most that a sleep takes of the time: on Macs and Windows, timers go on while the computer sleeps. */
const STEP_MS = 250;

/** Settles as the work does, or fails with the message when the time is over. The work goes on. */
export async function deadline<T>(work: Promise<T>, ms: number, message: string): Promise<T> {
  const over = Promise.withResolvers<never>();
  let timer: NodeJS.Timeout | undefined;
  const waitFor = (leftMs: number) => {
    const goOn = () =>
      leftMs > STEP_MS ? waitFor(leftMs - STEP_MS) : over.reject(new TimedOut(message));
    timer = setTimeout(goOn, Math.min(leftMs, STEP_MS)).unref();
  };
  waitFor(ms);
  try {
    return await Promise.race([work, over.promise]);
  } catch (error) {
    throw error instanceof Error ? error : new Error(String(error));
  } finally {
    clearTimeout(timer);
  }
}
