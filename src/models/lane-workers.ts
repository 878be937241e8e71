import { rm } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { forkWorker, type WorkerProcess } from "../platform/worker-process.ts";
import type { ModelHostConfig, ModelLaneProtocol, WorkerConfig } from "./lane-protocol.ts";
import { scratchFolder } from "./model-scratch.ts";

const HOST = new URL("./host/main.ts", import.meta.url);
const LEAVE_WITHIN_MS = 2500;
const MAX_DELAY_MS = 60_000;

/** A worker of a lane, from its start to its end. */
type LaneWorker = {
  process: WorkerProcess;
  /** Rejects when it ends before it has begun. */
  ready: Promise<void>;
  hasBegun: boolean;
  /** Set when it is the client that ends it. */
  stopping: boolean;
  /** Resolves when it has ended and its scratch folder is gone. */
  left: Promise<void>;
};

type Waiting = {
  worker: LaneWorker;
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
  progress?: (fraction: number) => void;
};

export type AskOptions = { progress?: (fraction: number) => void; signal?: AbortSignal };

/** Hears whether a worker left by itself, or was ended by a fault or the application. */
export type ExitListener = (how: "idle" | "ended", worker: WorkerProcess) => void;

/** The worker ended because nobody had asked it anything for a while. */
class EndedIdle extends Error {}

/** A lane's worker processes: there is one at a time, and beside it those that finish their work. */
export class LaneWorkers {
  #name: string;
  #config: ModelHostConfig;
  #onLine: (line: string) => void;
  #host: URL;
  #current: LaneWorker | null = null;
  #leaving = new Set<LaneWorker>();
  #pending = new Map<number, Waiting>();
  #exitListeners: ExitListener[] = [];
  #lastId = 0;
  #started = 0;
  #crashes = 0;
  #startAfter = 0;
  #onCpu = false;
  #isClosed = false;

  constructor(
    name: string,
    config: ModelHostConfig,
    onLine: (line: string) => void,
    host: URL = HOST,
  ) {
    this.#name = name;
    this.#config = config;
    this.#onLine = onLine;
    this.#host = host;
  }

  onExit(listener: ExitListener) {
    this.#exitListeners.push(listener);
  }

  /** A worker that has begun to run, for whoever wants to speak to it directly. */
  async worker(): Promise<WorkerProcess> {
    const worker = this.#start();
    await worker.ready;
    return worker.process;
  }

  /** Asks once more when the worker was just leaving. */
  async request(
    request: { kind: string; [field: string]: unknown },
    options: AskOptions = {},
  ): Promise<unknown> {
    try {
      return await this.#ask(request, options);
    } catch (error) {
      if (!(error instanceof EndedIdle)) throw error;
      options.signal?.throwIfAborted();
    }
    return this.#ask(request, options);
  }

  /** What comes from now on goes to a new worker; this one finishes what it has in hand. */
  async renew() {
    const worker = this.#current;
    if (!worker) return;
    this.#current = null;
    this.#leaving.add(worker);
    await worker.ready.then(() => this.#send(worker, { kind: "leave" })).catch(() => {});
  }

  close() {
    for (const worker of this.#leaving) this.#kill(worker);
    if (this.#current) this.#kill(this.#current);
    this.#current = null;
  }

  async shutdown() {
    this.#isClosed = true;
    const leaving = [...this.#leaving];
    for (const worker of leaving) this.#kill(worker);
    if (this.#current) await this.#shutDown(this.#current);
    await Promise.all(leaving.map(({ left }) => left));
  }

  async #shutDown(worker: LaneWorker) {
    if (!worker.hasBegun) this.#kill(worker);
    worker.stopping = true;
    this.#send(worker, { kind: "shutdown", id: ++this.#lastId }).catch(() => {}); // it has ended
    const tooLate = setTimeout(() => this.#kill(worker), LEAVE_WITHIN_MS);
    await worker.left;
    clearTimeout(tooLate);
  }

  #kill(worker: LaneWorker) {
    worker.stopping = true;
    void worker.process.kill();
  }

  #start(): LaneWorker {
    if (this.#current) return this.#current;
    if (this.#isClosed) throw new Error("the app is closing");
    if (performance.now() < this.#startAfter) {
      throw new Error(
        "the model process keeps ending; it is given a moment before it starts again",
      );
    }
    const scratch = scratchFolder(this.#name, this.#started++);
    const providers = this.#onCpu ? { gpuProviders: [], subjectProviders: [] } : {};
    const config: WorkerConfig = { ...this.#config, ...providers, scratch };
    const child = forkWorker(fileURLToPath(this.#host), [JSON.stringify(config)], {
      serviceName: `tavren-${this.#name}`,
      onErrorLine: (line) => line.trim() && this.#onLine(`${this.#name}: ${line}`),
    });

    const left = Promise.withResolvers<void>();
    const ready = Promise.withResolvers<void>();
    ready.promise.catch(() => {}); // nobody may be waiting for it
    const worker: LaneWorker = {
      process: child,
      ready: ready.promise,
      hasBegun: false,
      stopping: false,
      left: left.promise,
    };
    child.once("spawn", () => {
      worker.hasBegun = true;
      ready.resolve();
    });
    child.on("message", (message) => this.#receive(message as ModelLaneProtocol["fromWorker"]));
    child.once("exit", (code) => {
      ready.reject(new Error(`the model process did not start (${code})`));
      this.#ended(worker, code);
      rm(scratch, { recursive: true, force: true }).then(left.resolve, () => left.resolve());
    });
    this.#current = worker;
    return worker;
  }

  async #ask(
    request: { kind: string; [field: string]: unknown },
    { progress, signal }: AskOptions,
  ): Promise<unknown> {
    const worker = this.#start();
    const id = ++this.#lastId;
    await worker.ready;
    signal?.throwIfAborted();
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    const cancel = () => {
      const message = { kind: "cancel", id: ++this.#lastId, target: id };
      if (this.#pending.has(id)) void this.#send(worker, message).catch(() => {});
    };
    this.#pending.set(id, { worker, resolve, reject, progress });
    signal?.addEventListener("abort", cancel, { once: true });
    try {
      this.#send(worker, { ...request, id }).catch((error: Error) => {
        // Any other fault means that the worker is ending: its exit tells how.
        if (error.name === "DataCloneError") reject(error);
      });
      return await promise;
    } finally {
      signal?.removeEventListener("abort", cancel);
      this.#pending.delete(id);
    }
  }

  #send(worker: LaneWorker, message: ModelLaneProtocol["toWorker"]): Promise<void> {
    return worker.process.send(message);
  }

  #receive(told: ModelLaneProtocol["fromWorker"]) {
    const waiting = this.#pending.get(told.id);
    if (!waiting) return;
    if ("progress" in told) {
      waiting.progress?.(told.progress);
    } else if ("error" in told) {
      waiting.reject(new Error(told.error));
    } else {
      this.#crashes = 0;
      waiting.resolve(told.result);
    }
  }

  #ended(worker: LaneWorker, code: number | null) {
    if (this.#current === worker) this.#current = null;
    this.#leaving.delete(worker);
    const isIdle = code === 0 && !worker.stopping;
    if (!isIdle && !worker.stopping) this.#crashed(code);
    const text = `the model process ended (${code})`;
    for (const { worker: asked, reject } of this.#pending.values()) {
      if (asked === worker) reject(isIdle ? new EndedIdle(text) : new Error(text));
    }
    for (const listener of this.#exitListeners) listener(isIdle ? "idle" : "ended", worker.process);
  }

  #crashed(code: number | null) {
    this.#crashes++;
    this.#startAfter = performance.now() + restartDelay(this.#crashes);
    const { gpuProviders, subjectProviders } = this.#config;
    if (this.#onCpu || gpuProviders.length + subjectProviders.length === 0) return;
    this.#onCpu = true;
    this.#onLine(
      `${this.#name}: the model process ended (${code}); its models run on the CPU from now on`,
    );
  }
}

/** How long to wait before a start after so many crashes in a row. */
export function restartDelay(crashes: number): number {
  return crashes < 2 ? 0 : Math.min(MAX_DELAY_MS, 1000 * 2 ** (crashes - 2));
}
