import { type ChildProcess, spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";

const MARK = "PROGRAM_FAMILY";
const LOOK_EVERY_MS = 50;

type Process = { pid: number; parent: number; env: string };

/**
 * A program and all that it starts. A shell's background jobs lose their parent when it ends, and
 * others leave their group: all of them are known by a variable that each process hands on.
 */
export class ProgramFamily {
  /** The program itself, once it has been started with `env`. */
  leader: ChildProcess | undefined;
  #mark: string;

  constructor(mark: string = randomUUID()) {
    this.#mark = mark;
  }

  /** The innermost family that this process belongs to. */
  static own(): ProgramFamily {
    return new ProgramFamily(process.env[MARK]?.split(" ").at(-1));
  }

  env(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
    const marks = [env[MARK], this.#mark].filter(Boolean);
    return { ...env, [MARK]: marks.join(" ") };
  }

  /** Ends all of it at once, but for this process. */
  kill() {
    if (process.platform === "win32") {
      const args = ["/pid", String(this.#leaderId()), "/T", "/F"];
      if (this.#leaderId()) spawnSync("taskkill", args, { stdio: "ignore", windowsHide: true });
      return;
    }
    // Stopped first: a program that still runs could start another between the list and its end.
    let members = this.#members();
    for (let before = 0; members.length > before; members = this.#members()) {
      before = members.length;
      for (const { pid } of members) signal(pid, "SIGSTOP");
    }
    for (const { pid } of members) signal(pid, "SIGKILL");
  }

  /** Asks all of it to end, and makes those that don't. */
  async end(graceMs: number) {
    if (process.platform !== "win32") {
      let ids = this.#members().map(({ pid }) => pid);
      for (const pid of ids) signal(pid, "SIGTERM");
      for (const until = Date.now() + graceMs; ids.length > 0 && Date.now() < until; ) {
        await wait(LOOK_EVERY_MS, undefined, { ref: false });
        ids = runningProcesses(ids).map(({ pid }) => pid);
      }
    }
    this.kill();
  }

  /** Its id is only its own until it has ended. */
  #leaderId(): number | undefined {
    const { pid, exitCode, signalCode } = this.leader ?? {};
    return exitCode === null && signalCode === null ? pid : undefined;
  }

  #members(): Process[] {
    const running = runningProcesses();
    const leader = this.#leaderId();
    const found = new Set(
      running.filter(({ pid, env }) => pid === leader || env.includes(this.#mark)),
    );
    for (const { pid } of found) {
      for (const one of running) if (one.parent === pid) found.add(one);
    }
    return [...found].filter(({ pid }) => pid !== process.pid);
  }
}

function signal(pid: number, name: NodeJS.Signals) {
  try {
    process.kill(pid, name);
  } catch {
    // it ended meanwhile
  }
}

function runningProcesses(only?: number[]): Process[] {
  if (process.platform === "linux") {
    return (only ?? readdirSync("/proc").map(Number).filter(Number.isInteger)).flatMap(readProcess);
  }
  const which = only ? ["-p", only.join()] : ["-A"];
  const args = [...which, "-E", "-ww", "-o", "pid=,ppid=,stat=,command="];
  const { stdout } = spawnSync("ps", args, { encoding: "utf8", maxBuffer: Infinity });
  const lines = (stdout ?? "").matchAll(/^\s*(\d+)\s+(\d+)\s+[^Z\s]\S*\s+(.*)$/gm);
  return Array.from(lines, ([, pid, parent, env = ""]) => ({
    pid: Number(pid),
    parent: Number(parent),
    env,
  }));
}

function readProcess(pid: number): Process[] {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, "latin1");
    // The program's own name stands in brackets and may hold anything.
    const [state, parent] = stat.slice(stat.lastIndexOf(")") + 2).split(" ");
    const hasEnded = state === "Z" || state === "X";
    return hasEnded ? [] : [{ pid, parent: Number(parent), env: environmentOf(pid) }];
  } catch {
    return []; // it ended meanwhile
  }
}

function environmentOf(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/environ`, "latin1");
  } catch {
    return ""; // another user's
  }
}
