import { findProgram } from "./programs.ts";
import { run } from "./run.ts";

const MOST_MS = 60_000;

/** Linux has it, and Macs on which Homebrew has installed it. */
export const hasVips = () => findProgram("vips") !== undefined;

/** Runs vips, which reads phones' HEIC photos, and gives what it prints. */
export function vips(args: string[], signal = AbortSignal.timeout(MOST_MS)): Promise<Buffer> {
  // The vips inside "sharp" notes here where its parts are. This one would look for its own there, in vain.
  delete process.env.VIPSHOME;
  return run("vips", args, signal);
}
