import { messageOf } from "../../platform/because.ts";
import { type InferenceSession, loadOrt, type Ort, type SessionOptions } from "./ort.ts";

const IDLE_MS = 5 * 60_000;

/** What every session has in common: memory is given back when it is released. */
export const SESSION_OPTIONS: SessionOptions = {
  enableCpuMemArena: false,
  enableMemPattern: false,
  graphOptimizationLevel: "all",
};

/** For small models, which more threads make slower: they wait for each other longer than they work. */
export const ONE_THREAD: SessionOptions = { intraOpNumThreads: 1 };

/** Sessions that open when they are first needed, do one thing at a time, and close when idle. */
export class LazySessions<Set> {
  #open: () => Promise<Set>;
  #release: (set: Set) => unknown;
  #idleMs: number;
  #kept: Promise<Set> | null = null;
  #idle: NodeJS.Timeout | undefined;
  #tail: Promise<unknown> = Promise.resolve();

  constructor(open: () => Promise<Set>, release: (set: Set) => unknown, idleMs = IDLE_MS) {
    this.#open = open;
    this.#release = release;
    this.#idleMs = idleMs;
  }

  run<T>(use: (set: Set) => Promise<T>): Promise<T> {
    const result = this.#tail.then(() => this.#step(use));
    this.#tail = result.catch(() => {});
    return result;
  }

  async #step<T>(use: (set: Set) => Promise<T>): Promise<T> {
    clearTimeout(this.#idle);
    this.#kept ??= this.#open();
    try {
      const set = await this.#kept.catch((error) => {
        this.#kept = null;
        throw error;
      });
      return await use(set);
    } finally {
      this.#idle = setTimeout(() => this.close(), this.#idleMs).unref();
    }
  }

  close() {
    clearTimeout(this.#idle);
    const kept = this.#kept;
    this.#kept = null;
    kept?.then(this.#release).catch(() => {});
  }
}

type Opened = { ort: Ort; session: InferenceSession };

/** One model file, run on the graphics card where that works and on the processor otherwise. */
export class ModelSessions {
  #label: string;
  #path: string;
  #providers: readonly string[];
  #options: SessionOptions;
  #sessions = new LazySessions<Opened>(
    () => this.#open(),
    ({ session }) => session.release(),
  );
  #gpuFailed = false;
  #onGpu = false;

  /** The label stands before every line of the log. */
  constructor(
    label: string,
    path: string,
    providers: readonly string[] = [],
    options: SessionOptions = {},
  ) {
    this.#label = label;
    this.#options = { ...SESSION_OPTIONS, ...options };
    this.#path = path;
    this.#providers = [...providers, "cpu"];
  }

  async run<T>(use: (ort: Ort, session: InferenceSession) => Promise<T>): Promise<T> {
    let hasLostGpu = false;
    const step = ({ ort, session }: Opened) => use(ort, session);
    try {
      return await this.#sessions.run(async (opened) => {
        try {
          return await step(opened);
        } catch (error) {
          if (this.#onGpu && !this.#gpuFailed) {
            hasLostGpu = true;
            this.#gpuFailed = true;
            this.#say(`the graphics card failed (${messageOf(error)}); running on the CPU`);
            this.#sessions.close(); // before the next run in line looks for its session
          }
          throw error;
        }
      });
    } catch (error) {
      if (!hasLostGpu) throw error;
      return this.#sessions.run(step);
    }
  }

  close() {
    this.#sessions.close();
  }

  async #open(): Promise<Opened> {
    const ort = await loadOrt();
    for (const provider of this.#gpuFailed ? ["cpu"] : this.#providers) {
      const options = { ...this.#options, executionProviders: executionProviders(provider) };
      try {
        const session = await ort.InferenceSession.create(this.#path, options);
        this.#onGpu = provider !== "cpu";
        this.#say(`on ${provider}`);
        return { ort, session };
      } catch (error) {
        if (provider === "cpu") throw error;
        this.#say(`${provider} unavailable (${messageOf(error)})`);
      }
    }
    throw new Error(`${this.#label}: no provider`);
  }

  #say(what: string) {
    process.stderr.write(`${this.#label}: ${what}\n`);
  }
}

function executionProviders(name: string): NonNullable<SessionOptions["executionProviders"]> {
  if (name === "cpu") return ["cpu"];
  // With its cache, the card's memory would not be given back.
  const webgpu = { name: "webgpu", storageBufferCacheMode: "disabled" };
  return [name === "webgpu" ? webgpu : name, "cpu"];
}
