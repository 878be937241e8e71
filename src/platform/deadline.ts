export class TimedOut extends Error {}

/** Settles as the work does, or fails with the message when the time is over. The work goes on. */
export async function deadline<T>(work: Promise<T>, ms: number, message: string): Promise<T> {
  const over = Promise.withResolvers<never>();
  const timer = setTimeout(() => over.reject(new TimedOut(message)), ms).unref();
  try {
    return await Promise.race([work, over.promise]);
  } catch (error) {
    throw error instanceof Error ? error : new Error(String(error));
  } finally {
    clearTimeout(timer);
  }
}
