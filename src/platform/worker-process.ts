import { type ChildProcess, type ForkOptions, fork } from "node:child_process";
import { EventEmitter } from "node:events";
import type { Readable, Writable } from "node:stream";
import { eachLogLine } from "./log-lines.ts";
import { type GoneProcess, howItEnded, processEnds } from "./process-ends.ts";
import { ProgramFamily } from "./program-family.ts";

/** What a worker says about itself; its own messages travel as `message`. */
export type FromWorker = { started: true } | { message: unknown };
/** A page's port waits for the worker at the proxy, under a token. */
export type ToWorker = { message: unknown } | { port: { proxy: number; token: string } };

type Events = {
  /** Its script has begun to run. */
  spawn: [];
  /** Null when a signal ended it or it couldn't start. Possible before "spawn". */
  exit: [code: number | null];
  message: [value: unknown];
};

/** A script in a process of its own. It ends with this one, and its child programs end with it. */
export class WorkerProcess extends EventEmitter<Events> {
  #child: ChildProcess;
  #family: ProgramFamily;
  #hasEnded = false;
  #isWanted = true;

  constructor(child: ChildProcess, family: ProgramFamily, name: string) {
    super();
    this.#child = child;
    this.#family = family;
    child.on("message", (told) => this.#receive(told));
    const tell = (how: Pick<GoneProcess, "reason" | "exitCode">) => {
      if (this.#isWanted) processEnds.emit("gone", { type: "worker", name, ...how });
    };
    child.on("exit", (code, signal) => {
      tell(howItEnded(code, signal));
      this.#ended(code);
    });
    child.on("error", () => {
      if (child.pid || this.#hasEnded) return; // it runs, and can't get a message
      tell({ reason: "launch-failed", exitCode: 0 });
      this.#ended(null);
    });
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  get stdin(): Writable | null {
    return this.#child.stdin;
  }

  get stdout(): Readable | null {
    return this.#child.stdout;
  }

  /** Resolves when the message is on its way. Typed arrays arrive as themselves. */
  send(value: unknown): Promise<void> {
    return this.tell({ message: value });
  }

  /** A word to this layer's own part of the worker. */
  tell(word: ToWorker): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#child.send(word, (error) => (error ? reject(error) : resolve()));
    });
  }

  /** Ends it, with every program under it. Resolves when they have gone. */
  kill(graceMs = 0): Promise<void> {
    this.#isWanted = false;
    return this.#family.killTree(graceMs);
  }

  #receive(told: unknown) {
    const about = Object(told) as Partial<FromWorker>; // a library in the worker may send anything
    if ("started" in about) this.emit("spawn");
    else if ("message" in about) this.emit("message", about.message);
  }

  #ended(code: number | null) {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    this.#family.kill(); // it may have crashed and left its programs
    this.emit("exit", code);
  }
}

/** Starts a script, which imports `parentPort` from worker-side.ts before all else. */
export function forkWorker(
  script: string,
  args: string[],
  options: {
    /** How the process is called in the system's list. */
    serviceName: string;
    env?: Record<string, string>;
    cwd?: string;
    stdin?: "pipe" | "ignore";
    stdout?: "pipe" | "ignore";
    onErrorLine?: (line: string) => void;
  },
): WorkerProcess {
  const { serviceName, env, cwd, stdin = "ignore", stdout = "ignore", onErrorLine } = options;
  const family = new ProgramFamily();
  const settings: ForkOptions & { argv0: string; windowsHide: boolean } = {
    argv0: serviceName,
    env: family.env(env ?? process.env),
    cwd,
    execArgv: [],
    serialization: "advanced",
    stdio: [stdin, stdout, onErrorLine ? "pipe" : "ignore", "ipc"],
    detached: process.platform !== "win32", // the terminal's Ctrl+C is not for it
    windowsHide: true,
  };
  const child = fork(script, args, settings);
  if (child.stderr && onErrorLine) eachLogLine(child.stderr, onErrorLine);
  family.leader = child;
  return new WorkerProcess(child, family, serviceName);
}
