import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import type { DreaminaRegion } from "../../core/answers/dreamina.ts";
import { faultMessage } from "../../core/log.ts";
import { reasonOf } from "../../models/shared-runs.ts";
import { endingWithUs } from "../../platform/programs.ts";
import { type DreaminaCliResult, parseDreaminaOutput } from "./program-answer.ts";
import { dreaminaEnv } from "./shim.ts";

const KILL_GRACE_MS = 2000;

export type DreaminaRunOptions = {
  signal?: AbortSignal | undefined;
  /** Without it a run may take for ever. */
  timeoutMs?: number;
  /** Where the program keeps its sign-in and its current canvas. */
  stateDir?: string;
};
export type DreaminaRun = (
  region: DreaminaRegion,
  args: string[],
  options?: DreaminaRunOptions,
) => Promise<DreaminaCliResult>;

type Needs = {
  root: string;
  /** The program of a region. */
  binary(region: DreaminaRegion): string;
  env?: NodeJS.ProcessEnv;
  log?(line: string): void;
};

/**
 * Gives what runs the service's own program, "dreamina-canvas". Whatever exit code that ends with is an
 * answer; a run fails when it did not start, or was stopped.
 */
export function createDreaminaCli({ root, binary, env = process.env, log }: Needs): DreaminaRun {
  return async (region, args, { signal, timeoutMs, stateDir } = {}) => {
    // Further words may be prompts, codes and tokens.
    const words = args.filter((word) => !word.startsWith("-"));
    const name = words.slice(0, 2).join(" ");
    if (signal?.aborted) throw reasonOf(signal);
    const run = new ProgramRun(
      binary(region),
      ["--format", "json", "--non-interactive", "--profile", "tavren", ...args],
      dreaminaEnv(env, stateDir ?? join(root, region, "state")),
    );
    const leave = () => signal && run.stop(reasonOf(signal));
    signal?.addEventListener("abort", leave, { once: true });
    const giveUp = () =>
      run.stop(new Error(`dreamina-canvas ${name} took longer than ${timeoutMs} ms`));
    const timer = timeoutMs ? setTimeout(giveUp, timeoutMs) : undefined;
    try {
      const answer = await run.answer();
      log?.(`${name}: exit ${answer.exitCode}${answer.ok ? "" : `, error ${answer.error.code}`}`);
      return answer;
    } catch (error) {
      log?.(`${name}: ${run.isStopped ? "stopped" : `could not start: ${faultMessage(error)}`}`);
      throw error;
    } finally {
      clearTimeout(timer);
      signal?.removeEventListener("abort", leave);
    }
  };
}

/** It ends with this process. */
class ProgramRun {
  #child: ChildProcess;
  #stopped: Error | undefined;

  constructor(program: string, args: string[], env: NodeJS.ProcessEnv) {
    // What is missing must fail to start by itself, not inside another program.
    const command = existsSync(program) ? endingWithUs(program, args) : ([program, args] as const);
    this.#child = spawn(...command, {
      env,
      stdio: ["ignore", "pipe", "pipe"],
      windowsHide: true,
    });
  }

  get isStopped(): boolean {
    return this.#stopped !== undefined;
  }

  stop(reason: Error) {
    if (this.#stopped) return;
    this.#stopped = reason;
    const child = this.#child;
    child.kill("SIGTERM");
    const killer = setTimeout(() => {
      child.kill("SIGKILL");
      // What it has started may hold them for ever.
      child.stdout?.destroy();
      child.stderr?.destroy();
    }, KILL_GRACE_MS).unref();
    child.once("close", () => clearTimeout(killer));
  }

  async answer(): Promise<DreaminaCliResult> {
    const { stdout, stderr } = this.#child;
    const ended = new Promise<number | null>((resolve, reject) => {
      this.#child.on("error", reject).on("close", resolve);
    });
    const read = [stdout, stderr].map((stream) => (stream ? buffer(stream) : Buffer.alloc(0)));
    try {
      const [code, said = "", complaints = ""] = await Promise.all([ended, ...read]);
      if (!this.#stopped) return parseDreaminaOutput(code ?? 1, `${said}`, `${complaints}`);
    } catch (error) {
      if (!this.#stopped) throw error;
      await ended.catch(() => {});
    }
    throw this.#stopped;
  }
}
