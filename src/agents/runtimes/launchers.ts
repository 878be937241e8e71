import { once } from "node:events";
import { basename, dirname, join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { scoped } from "../../core/log.ts";
import { eachLogLine } from "../../platform/log-lines.ts";
import { forkWorker } from "../../platform/worker-process.ts";
import { KILL_GRACE_MS, startProgram } from "./commands.ts";

const log = scoped("agent-proc");
const BOOTSTRAP = join(import.meta.dirname, "agent-bootstrap.ts");
const PROGRAM_BOOTSTRAP = join(import.meta.dirname, "program-bootstrap.ts");

export type LaunchRequest = {
  /** The protocol adapter's script; not run when there is a command. */
  script: string;
  command?: string;
  args?: string[];
  /** The whole environment. */
  env: Record<string, string>;
  cwd?: string;
};

export type RuntimeHandle = {
  /** Lines of JSON, from the agent and to it. */
  stream: { readable: Readable; writable: Writable };
  /** Null when a signal ended it or it couldn't start. */
  exited: Promise<number | null>;
  pid?: number;
  /** Ends it with every program that it started. Resolves when they have gone. */
  kill(): Promise<void>;
};

export type AgentLauncher = (request: LaunchRequest) => Promise<RuntimeHandle>;

/** Runs agents as plain child processes. */
export function childProcessLauncher(needs: {
  /** Runs the scripts. */
  nodeBinary: string;
  onStderr: (line: string) => void;
}): AgentLauncher {
  return async ({ script, command, args = [], env, cwd }) => {
    const program = command ?? needs.nodeBinary;
    const { child, family } = startProgram(program, command ? args : [script, ...args], {
      env,
      cwd,
      stdio: "pipe",
    });
    const exited = new Promise<number | null>((resolve) => child.on("exit", resolve));
    await once(child, "spawn");
    child.on("error", (error) => needs.onStderr(error.message));
    const { stdin, stdout, stderr } = child;
    if (!stdin || !stdout || !stderr) throw new Error(`${program} has no way to be spoken to`);
    eachLogLine(stderr, needs.onStderr);
    stdin.on("error", () => {}); // a write to a program that has just ended
    return {
      stream: { readable: stdout, writable: stdin },
      exited,
      pid: child.pid,
      kill: () => family.killTree(KILL_GRACE_MS),
    };
  };
}

/** Runs agents in worker processes, so that none outlives this one, however it ends. */
export function workerLauncher(): AgentLauncher {
  return async ({ script, command, args = [], env, cwd }) => {
    const name = command ? basename(command) : basename(dirname(dirname(script))) || "agent";
    const bootstrap = command ? [PROGRAM_BOOTSTRAP, command] : [BOOTSTRAP, script];
    const worker = forkWorker(bootstrap[0] as string, [...bootstrap.slice(1), ...args], {
      serviceName: "tavren-agent",
      env,
      cwd,
      stdin: "pipe",
      stdout: "pipe",
      onErrorLine(line) {
        if (line.trim()) log.info(`[${name}] ${line}`);
      },
    });
    const exited = new Promise<number | null>((resolve) => worker.once("exit", resolve));
    // Of an agent's own program the worker tells by a message whether it runs.
    const begun = once(worker, command ? "message" : "spawn").then(([fault]) => ({ fault }));
    const early = await Promise.race([begun, exited]);
    if (early === null || typeof early === "number") {
      throw new Error(`the agent runtime did not start (exit ${early ?? "signal"})`);
    }
    if (early.fault) throw new Error(String(early.fault));
    const { stdin, stdout } = worker;
    if (!stdin || !stdout) {
      await worker.kill();
      throw new Error("the agent runtime has no way to be spoken to");
    }
    stdin.on("error", () => {}); // a write to an agent that has just ended
    return {
      stream: { readable: stdout, writable: stdin },
      exited,
      pid: worker.pid,
      kill: () => worker.kill(command ? KILL_GRACE_MS : 0),
    };
  };
}
