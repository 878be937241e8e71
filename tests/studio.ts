import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { PATIENCE_MS, programsFor, until } from "./processes.ts";
import type { Answer, Held, Request } from "./studio-driver.ts";

const DRIVER = fileURLToPath(new URL("./studio-driver.ts", import.meta.url));
const UI = fileURLToPath(new URL("../ui", import.meta.url));

/** A real studio in a process of its own, with the plain editor page of `ui/` in its window. */
export class Studio implements AsyncDisposable {
  readonly process: ChildProcess;
  readonly ended: Promise<[code: number | null, signal: string | null]>;
  #home: string;
  #output = "";
  #lastId = 0;

  /** `home` is the folder that holds the user's settings of all programs. */
  constructor(home: string, env: NodeJS.ProcessEnv = {}, args: string[] = []) {
    this.#home = home;
    this.process = fork(DRIVER, args, {
      env: { ...process.env, XDG_CONFIG_HOME: home, TAVREN_UI_DIR: UI, ...env },
      silent: true,
    });
    this.process.setMaxListeners(0);
    this.ended = once(this.process, "exit") as Studio["ended"];
    for (const stream of [this.process.stdout, this.process.stderr]) {
      stream?.on("data", (text) => {
        this.#output += text;
      });
    }
  }

  /** All that it has printed so far. */
  get output(): string {
    return this.#output;
  }

  get log(): string {
    return readFileSync(join(this.#home, "Tavren", "logs", "main.log"), "utf8");
  }

  /** Runs a script in the main window's page. */
  run(script: string): Promise<unknown> {
    return this.#ask({ run: script });
  }

  /** What its main process and its page hold. */
  held(): Promise<Held> {
    return this.#ask({ held: true });
  }

  async #ask<T>(question: { run: string } | { held: true }): Promise<T> {
    if (!this.process.connected) throw this.#gone();
    const id = ++this.#lastId;
    const answered = new Promise<Answer>((resolve, reject) => {
      const hear = (answer: Answer) => {
        if (answer.id !== id) return;
        this.process.off("message", hear);
        resolve(answer);
      };
      this.process.on("message", hear);
      this.process.once("exit", () => reject(this.#gone()));
      const late = () =>
        reject(new Error(`no answer: ${Object.values(question)}\n${this.#output}`));
      setTimeout(late, PATIENCE_MS).unref();
    });
    this.process.send({ id, ...question } satisfies Request);
    const { value, error } = await answered;
    if (error !== undefined) throw new Error(error);
    return value as T;
  }

  /** What the creator chooses in every file dialog from now on. */
  choose(...paths: string[]) {
    this.process.send({ choose: paths } satisfies Request);
  }

  /** Ends the page's process. */
  crash() {
    this.process.send({ crash: true } satisfies Request);
  }

  /** Waits until the page is there and what it is asked for holds. */
  async until(script: string): Promise<void> {
    const end = Date.now() + PATIENCE_MS;
    while (!(await this.run(script).catch(() => false))) {
      if (!this.process.connected) throw this.#gone();
      if (Date.now() > end) throw new Error(`still not so: ${script}\n${this.#output}`);
      await wait(50);
    }
  }

  #gone() {
    return new Error(`the studio ended:\n${this.#output}`);
  }

  async [Symbol.asyncDispose]() {
    this.process.kill("SIGKILL");
    await this.ended;
    // Its browser notices a moment later, and writes to the folder until then.
    await until(() => programsFor(this.#home).length === 0);
  }
}
