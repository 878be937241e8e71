import { spawn } from "node:child_process";

const TAIL_CHARS = 600;
const TOLD_LINES = 4;
/** Once for each frame, the filter that tells the frames' times writes a line that is no fault. */
const TIMES_FILTER = "showinfo";

type Options = {
  timeoutMs: number;
  signal: AbortSignal;
  /** Takes what is printed; otherwise it is collected. */
  onStdout?: (piece: Buffer) => void;
  onStderrLine?: (line: string) => void;
};

/** Runs a program that is found by its name. It is killed when it is stopped or takes too long. */
export async function run(program: string, args: string[], options: Options) {
  const { timeoutMs, signal, onStderrLine } = options;
  if (signal.aborted) throw new Error(`${program} stopped`);
  const child = spawn(program, args, { stdio: ["ignore", "pipe", "pipe"], windowsHide: true });
  const pieces: Buffer[] = [];
  child.stdout.on("data", options.onStdout ?? ((piece) => pieces.push(piece)));
  let tail = "";
  let line = "";
  child.stderr.setEncoding("utf8").on("data", (text: string) => {
    tail = (tail + text).slice(-TAIL_CHARS);
    if (!onStderrLine) return;
    const lines = (line + text).split("\n");
    line = lines.pop() ?? "";
    lines.forEach(onStderrLine);
  });

  const kill = () => child.kill("SIGKILL");
  const clock = setTimeout(kill, timeoutMs);
  signal.addEventListener("abort", kill);
  try {
    const end = await new Promise<number | NodeJS.Signals | null>((resolve, reject) => {
      child.on("error", reject);
      child.on("close", (code, killedBy) => resolve(killedBy ?? code));
    });
    if (line) onStderrLine?.(line);
    if (end === 0) return { stdout: Buffer.concat(pieces), stderr: tail };
    const said = tail.split("\n").filter((text) => text.trim() && !text.includes(TIMES_FILTER));
    throw new Error(`${program} ${end}: ${said.slice(-TOLD_LINES).join(" ")}`);
  } finally {
    clearTimeout(clock);
    signal.removeEventListener("abort", kill);
  }
}

/** The time that the programs of one job share; each gets what is left, or at least a second. */
export function timeLeft(timeoutMs: number): () => number {
  const deadline = performance.now() + timeoutMs;
  return () => Math.max(1000, deadline - performance.now());
}
