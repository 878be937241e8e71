import { type SpawnOptions, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import type { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { faultMessage } from "../../core/log.ts";
import { endingWithUs, findProgram } from "../../platform/programs.ts";

const COMPLAINT_LENGTH = 400;
/** Of what a program says beside its output, the end will do. */
const MAX_ASIDE_LENGTH = 4000;

type Options = {
  /** Which of its outputs is wanted. */
  capture?: "stdout" | "stderr";
  signal?: AbortSignal | undefined;
  /** Its working folder. */
  cwd?: string;
  /** What it reads from its standard input. */
  input?: Uint8Array | undefined;
  /** What its failure is told as, by its code and its last words. */
  faultOf?(code: number | null, said: string): string;
};

const unread = (code: number | null, said: string) => `reading the file failed (${code}): ${said}`;

/** Runs a program that reads media to its end, and gives what it printed. It ends with this process. */
export async function run(
  program: string,
  args: string[],
  { capture = "stderr", signal, cwd, input, faultOf = unread }: Options = {},
): Promise<string> {
  const stopped = new Error("cancelled: the call was stopped");
  if (signal?.aborted) throw stopped;
  // What is missing must fail to start by itself, not inside another program.
  const isThere = existsSync(program) || findProgram(program);
  const [command, commandArgs] = isThere ? endingWithUs(program, args) : [program, args];
  const options: SpawnOptions = {
    cwd,
    stdio: [input ? "pipe" : "ignore", capture === "stdout" ? "pipe" : "ignore", "pipe"],
    windowsHide: true,
    detached: process.platform !== "win32", // the terminal's Ctrl+C is not for it
  };
  const child = spawn(command, commandArgs, options);
  // It may end without reading all of it: how it ends says whether that is a fault.
  child.stdin?.on("error", () => {}).end(input);
  const stop = () => child.kill("SIGKILL");
  signal?.addEventListener("abort", stop, { once: true });
  try {
    const ended = new Promise<number | null>((resolve, reject) => {
      child.on("error", (error) =>
        reject(new Error(`${program} did not start: ${faultMessage(error)}`)),
      );
      child.on("close", resolve);
    });
    const [code, out, complaints] = await Promise.all([
      ended,
      child.stdout ? text(child.stdout) : "",
      child.stderr ? (capture === "stderr" ? text(child.stderr) : endOf(child.stderr)) : "",
    ]);
    if (signal?.aborted) throw stopped;
    if (code === 0) return capture === "stdout" ? out : complaints;
    const last = complaints.trim().slice(-COMPLAINT_LENGTH);
    throw new Error(faultOf(code, last));
  } finally {
    signal?.removeEventListener("abort", stop);
  }
}

async function endOf(stream: Readable): Promise<string> {
  let end = "";
  for await (const piece of stream.setEncoding("utf8")) {
    end = (end + piece).slice(-MAX_ASIDE_LENGTH);
  }
  return end;
}
