import { spawn } from "node:child_process";

const MAX_LOG_CHARS = 4096;

/**
 * Hands on what a program prints, and waits for `take` before it reads on. Gives what the program
 * says about its failure, or null when it ended well. Whatever ends the reading ends the program.
 */
export async function readOutput(
  program: string,
  args: string[],
  take: (piece: Buffer) => unknown,
  signal?: AbortSignal,
  input?: Uint8Array,
): Promise<string | null> {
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
      await take(piece);
    }
    const code = await closed;
    signal?.throwIfAborted();
    if (code === 0) return null;
    return log.trim().split("\n").at(-1) || String(code);
  } catch (error) {
    stop();
    await closed; // until then it may hold its files; one that didn't start says why
    throw error;
  } finally {
    signal?.removeEventListener("abort", stop);
  }
}
