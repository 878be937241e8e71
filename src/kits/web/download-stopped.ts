/**
 * Gives stopped downloads one shared message, and a check that throws it.
 */
export const DOWNLOAD_STOPPED = "cancelled: the download was stopped";

export function ifStopped(signal: AbortSignal | undefined) {
  if (signal?.aborted) throw new Error(DOWNLOAD_STOPPED);
}
