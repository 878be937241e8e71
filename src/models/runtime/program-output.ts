import { spawn } from "node:child_process";
import { basename } from "node:path";

const MAX_LOG_CHARS = 4096;

/**
 * Gives what a program prints, piece by piece, and in the end what it says about its failure, or null
 * when it ended well. Whatever ends the reading ends the program.
 */
export async function* programOutput(
  program: string,
  args: string[],
  signal?: AbortSignal,
  input?: Uint8Array,
): AsyncGenerator<Buffer, string | null> {
  signal?.throwIfAborted();
  const child = spawn(program, args, {
    stdio: [input ? "pipe" : "ignore", "pipe", "pipe"],
    windowsHide: true,
  });
  // A program may end without reading all of it: how it ended says whether that is a fault.
  child.stdin?.on("error", () => {}).end(input);
  let log = "";
  child.stderr?.setEncoding("utf8").on("data", (text) => {
    log = (log + text).slice(-MAX_LOG_CHARS);
  });
  const closed = new Promise<number | null>((resolve, reject) => {
    child.on("error", reject);
    child.on("close", resolve);
  });
  closed.catch(() => {});
  const stop = () => child.kill("SIGKILL");
  signal?.addEventListener("abort", stop);
  try {
    for await (const piece of child.stdout ?? []) {
      signal?.throwIfAborted();
      yield piece;
    }
    const code = await closed;
    signal?.throwIfAborted();
    // It was killed or crashed. What it had printed must not pass for all there is.
    if (code === null) throw new Error(`${basename(program)} ended early (${child.signalCode})`);
    if (code === 0) return null;
    return log.trim().split("\n").at(-1) || String(code);
  } catch (error) {
    stop();
    await closed; // one that didn't start says why
    throw error;
  } finally {
    stop();
    await closed.catch(() => {}); // until then it may hold its files
    signal?.removeEventListener("abort", stop);
  }
}

/** Hands on what a program prints, and waits for `take` before it reads on. */
export async function readOutput(
  program: string,
  args: string[],
  take: (piece: Buffer) => unknown,
  signal?: AbortSignal,
  input?: Uint8Array,
): Promise<string | null> {
  const pieces = programOutput(program, args, signal, input);
  try {
    for (;;) {
      const next = await pieces.next();
      if (next.done) return next.value;
      await take(next.value);
    }
  } finally {
    await pieces.return(null);
  }
}

/** All that a program prints, with what it says about its failure or null. */
export async function wholeOutput(program: string, args: string[], input?: Uint8Array) {
  const pieces: Buffer[] = [];
  const take = (piece: Buffer) => pieces.push(piece);
  const fault = await readOutput(program, args, take, undefined, input);
  return { printed: Buffer.concat(pieces), fault };
}
