import { type ChildProcess, spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { closeSync, openSync, readdirSync, readSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";
import { run } from "./run.ts";

const MARK = "PROGRAM_FAMILY";
/** Desktops set one of these for an application that they open. */
const OPENED_MARKS = [
  "GIO_LAUNCHED_DESKTOP_FILE_PID",
  "DESKTOP_STARTUP_ID",
  "XDG_ACTIVATION_TOKEN",
];
const LOOK_EVERY_MS = 20;
/** A killed program may take a moment to give back its memory. */
const KILLED_MS = 2000;

type Process = { pid: number; parent: number; env: string };

/**
 * A program and all that it starts. A shell's background jobs lose their parent when it ends, and
 * others leave their group: all of them are known by a variable that each process hands on. What it
 * asks the desktop to open is the user's own: a sign-in may have started their browser.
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
    const unopened = Object.fromEntries(OPENED_MARKS.map((name) => [name, undefined]));
    return { ...env, ...unopened, [MARK]: marks.join(" ") };
  }

  /** Ends all of it at once, but for this process. Gives the ids of what was running. */
  kill(): number[] {
    if (process.platform === "win32") {
      const leader = this.#leaderId();
      const args = treeOf(leader);
      const options = { stdio: "ignore", windowsHide: true } as const;
      if (leader && spawnSync("taskkill", args, options).status !== 0) this.leader?.kill();
      return [];
    }
    // Stopped first: a program that still runs could start another between the list and its end.
    let ids = this.#members();
    for (let before = 0; ids.length > before; ids = this.#members()) {
      before = ids.length;
      for (const pid of ids) signal(pid, "SIGSTOP");
    }
    for (const pid of ids) signal(pid, "SIGKILL");
    return ids;
  }

  /** Asks all of it to end and makes those that don't. Resolves when they have gone. */
  async killTree(graceMs: number) {
    const leader = process.platform === "win32" && this.#leaderId();
    if (leader) {
      // It takes some tenths of a second, in which all else goes on.
      await run("taskkill", treeOf(leader)).catch(() => this.leader?.kill());
      return;
    }
    if (graceMs > 0) {
      const asked = this.#members();
      for (const pid of asked) signal(pid, "SIGTERM");
      await haveEnded(asked, graceMs);
    }
    await haveEnded(this.kill(), KILLED_MS);
  }

  /** Its id is only its own until it has ended. */
  #leaderId(): number | undefined {
    const { pid, exitCode, signalCode } = this.leader ?? {};
    return exitCode === null && signalCode === null ? pid : undefined;
  }

  #members(): number[] {
    const running = runningProcesses().filter(
      ({ env }) => !OPENED_MARKS.some((name) => env.includes(`${name}=`)),
    );
    const leader = this.#leaderId();
    const found = new Set(
      running.filter(({ pid, env }) => pid === leader || env.includes(this.#mark)),
    );
    for (const { pid } of found) {
      for (const one of running) if (one.parent === pid) found.add(one);
    }
    return Array.from(found, ({ pid }) => pid).filter((pid) => pid !== process.pid);
  }
}

/** How Windows is told to end a program with all that it has started. */
const treeOf = (pid: number | undefined) => ["/pid", String(pid), "/T", "/F"];

function signal(pid: number, name: NodeJS.Signals) {
  try {
    process.kill(pid, name);
  } catch {
    // it ended meanwhile
  }
}

async function haveEnded(ids: number[], withinMs: number) {
  const until = Date.now() + withinMs;
  while (ids.length > 0 && runningProcesses(ids).length > 0 && Date.now() < until) {
    await wait(LOOK_EVERY_MS);
  }
}

/** None on Windows, which ends trees of programs itself. */
function runningProcesses(only?: number[]): Process[] {
  if (process.platform === "win32") return [];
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
    const stat = readShort(`/proc/${pid}/stat`);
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
    return readShort(`/proc/${pid}/environ`);
  } catch {
    return ""; // another user's
  }
}

const buffer = Buffer.alloc(1024 * 1024);

/** For the files of /proc several times as fast as the usual way: they don't tell their size. */
function readShort(path: string): string {
  const file = openSync(path, "r");
  try {
    return buffer.toString("latin1", 0, readSync(file, buffer));
  } finally {
    closeSync(file);
  }
}
