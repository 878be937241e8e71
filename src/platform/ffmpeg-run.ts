import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { because } from "./because.ts";
import { endingWithUs, findProgram } from "./programs.ts";

const LOG_LENGTH = 2000;
/** A program that has closed its input says a moment later what was wrong. */
const LAST_WORDS_MS = 2000;
/**
 * It may end as if all were well though it could not read the rest of an input, or had no room for
 * the end of its file. Then it only says so.
 */
const BROKEN_OFF =
  /Impossible to open|Error during demuxing|(?<!(Error (while decoding|submitting packet)|Decoding error).*)Invalid data found|Input\/output error|Error writing trailer|Error closing file/;

/** What its HEVC encoder says even when only errors are asked for. */
const CHATTER = /^(x265 \[(info|warning)\]|encoded \d+ frames).*\n?/gm;

/** One run of ffmpeg. It ends with this process. */
export class FfmpegRun {
  /** Fails when it could not start. */
  readonly started: Promise<void>;
  /** Its exit code, or null when a signal ended it. Fails when it did not start. */
  readonly ended: Promise<number | null>;
  #child: ChildProcess;
  /** The end of what it has complained of. */
  #log = "";
  #exitCode?: number | null;

  constructor(program: string, args: string[], { takesInput = false } = {}) {
    // What is missing must fail to start by itself, not inside another program.
    const isThere = existsSync(program) || findProgram(program);
    const [command, commandArgs] = isThere ? endingWithUs(program, args) : [program, args];
    this.#child = spawn(command, commandArgs, {
      stdio: [takesInput ? "pipe" : "ignore", "ignore", "pipe"],
      windowsHide: true,
      detached: process.platform !== "win32", // the terminal's Ctrl+C is not for it
    });
    this.#child.stdin?.on("error", () => {}); // whoever feeds it hears of it
    this.#child.stderr?.setEncoding("utf8").on("data", (text: string) => {
      const log = this.#log + text;
      // Without its beginning, a line may seem to say something else.
      this.#log = log.length > LOG_LENGTH ? log.slice(-LOG_LENGTH).replace(/^.*\n/, "") : log;
    });
    const started = Promise.withResolvers<void>();
    this.started = started.promise;
    this.#child.on("spawn", () => started.resolve());
    this.ended = new Promise((resolve, reject) => {
      this.#child.on("error", (error) => {
        const fault = because("ffmpeg did not start", error);
        started.reject(fault);
        reject(fault);
      });
      this.#child.on("close", (code) => {
        this.#exitCode = code;
        resolve(code);
      });
    });
    for (const unheard of [this.started, this.ended]) unheard.catch(() => {});
  }

  /** Settles when the input has taken the frame, so that no second one waits in memory. */
  async feed(frame: Uint8Array): Promise<void> {
    const input = this.#child.stdin;
    if (!input || this.#exitCode !== undefined) throw this.#stopped("pipe closed");
    const fault = await new Promise<string | undefined>((resolve) => {
      // A frame that was on its way as the pipe closed is reported as written too.
      input.write(frame, (error) =>
        resolve(error?.message ?? (input.destroyed ? "pipe closed" : undefined)),
      );
    });
    if (fault === undefined) return;
    const patience = new Promise((resolve) => setTimeout(resolve, LAST_WORDS_MS).unref());
    await Promise.race([this.ended.catch(() => {}), patience]);
    throw this.#stopped(fault);
  }

  #stopped(fault: string) {
    const exit = this.#exitCode === undefined ? fault : `exit ${this.#exitCode}`;
    return new Error(`encoding stopped: ${this.#complaints || exit}`);
  }

  get #complaints(): string {
    return this.#log.replace(CHATTER, "").trim();
  }

  /** Ends its input and waits until it has done its work. */
  async finish(what = "encoding"): Promise<void> {
    this.#child.stdin?.end();
    const code = await this.ended;
    if (code !== 0 || BROKEN_OFF.test(this.#log)) {
      throw new Error(`${what} failed (${code}): ${this.#complaints}`);
    }
  }

  /** Ends it at once. Resolves when it no longer holds its files. */
  async kill(): Promise<void> {
    this.#child.kill("SIGKILL");
    await this.ended.catch(() => {});
  }
}
