/**
 * Turns the wait a caller asks for into milliseconds within fixed bounds, and describes the
 * arguments shared by the tools that run jobs.
 */
const WAIT_SEC = 40;
const MAX_WAIT_SEC = 50;

/** What every tool takes that runs a job. */
export const waitSecSchema = {
  type: "number",
  minimum: 0,
  maximum: MAX_WAIT_SEC,
  description: `Longest wait in this call (default ${WAIT_SEC}).`,
};
export const cancelSchema = {
  type: "boolean",
  description: "Stop it while it runs (with the same arguments).",
};

export function waitMsOf(waitSec: unknown): number {
  // Text, NaN and infinity count as 40 seconds; a number is clamped, so 80 gives 50000 and -5
  // gives 0.
  const seconds = typeof waitSec === "number" && Number.isFinite(waitSec) ? waitSec : WAIT_SEC;
  return Math.min(Math.max(seconds, 0), MAX_WAIT_SEC) * 1000;
}
