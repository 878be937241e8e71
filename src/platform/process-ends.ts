import { EventEmitter } from "node:events";
import { constants } from "node:os";

export type ExitReason =
  "clean-exit" | "abnormal-exit" | "killed" | "crashed" | "launch-failed" | "integrity-failure";
export type GoneProcess = { type: string; name: string; reason: ExitReason; exitCode: number };

/** Tells of every process of the application that has ended by itself. */
export const processEnds = new EventEmitter<{ gone: [process: GoneProcess] }>();

/** How a child process ended, from what Node.js says of it. */
export function howItEnded(code: number | null, signal: NodeJS.Signals | null) {
  if (signal) {
    const isKill = ["SIGKILL", "SIGTERM", "SIGINT", "SIGHUP"].includes(signal);
    const reason: ExitReason = isKill ? "killed" : "crashed";
    return { reason, exitCode: constants.signals[signal] };
  }
  const reason: ExitReason = code === 0 ? "clean-exit" : "abnormal-exit";
  return { reason, exitCode: code ?? 0 };
}
