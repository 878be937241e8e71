import { spawn } from "node:child_process";
import { buffer, text } from "node:stream/consumers";

/** Runs a program to its end and returns what it printed. */
export async function run(program: string, args: string[], signal?: AbortSignal): Promise<Buffer> {
  const child = spawn(program, args, {
    signal,
    windowsHide: true,
    stdio: ["ignore", "pipe", "pipe"],
  });
  const closed = new Promise<number | null>((resolve, reject) => {
    let fault: Error | undefined;
    child.on("error", (error) => {
      fault = error;
    });
    // Until "close" the program may still hold its files.
    child.on("close", (code) => (fault ? reject(fault) : resolve(code)));
  });
  const [out, log, code] = await Promise.all([buffer(child.stdout), text(child.stderr), closed]);
  if (code !== 0) throw new Error(`${program} failed: ${log.trim()}`);
  return out;
}
