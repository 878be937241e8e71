import { Worker } from "node:worker_threads";
import type { InferenceSession as Native, Tensor as NativeTensor } from "onnxruntime-node";
import { runtimeAvailable } from "./runtime-available.ts";

export type SessionOptions = Native.SessionOptions;
export type Numbers = Exclude<NativeTensor["data"], string[]>;

/** What a session's thread is told and tells. */
export type Opening = { path: string; options: SessionOptions };
export type Ask =
  { id: number; feeds: Tensors; outputs: string[]; into: Tensors } | { release: true };
export type Told =
  | { opened: { inputNames: readonly string[]; outputNames: readonly string[] } }
  | { failed: string }
  | { id: number; outputs: Tensors }
  | { id: number; error: string };

/**
 * An array with its shape. As an input it is copied on its way, unless it lies in a
 * `SharedArrayBuffer`, which one used for every frame should.
 */
export class Tensor<Data extends Numbers = Numbers> {
  readonly type: NativeTensor.Type;
  readonly data: Data;
  readonly dims: readonly number[];

  constructor(type: NativeTensor.Type, data: Data, dims: readonly number[]) {
    this.type = type;
    this.data = data;
    this.dims = dims;
  }
}
export type Tensors = Record<string, Tensor>;

/** An open model. Its thread ends with `release`; ended during a run, it would take all down. */
export class InferenceSession {
  readonly inputNames: readonly string[];
  readonly outputNames: readonly string[];
  #thread: Worker;
  #running = new Map<number, PromiseWithResolvers<Tensors>>();
  #lastId = 0;

  private constructor(thread: Worker, names: Pick<InferenceSession, "inputNames" | "outputNames">) {
    this.#thread = thread;
    this.inputNames = names.inputNames;
    this.outputNames = names.outputNames;
    thread.on("message", (told: Told) => {
      if (!("id" in told)) return;
      const run = this.#running.get(told.id);
      this.#running.delete(told.id);
      if (this.#running.size === 0) thread.unref();
      if ("error" in told) run?.reject(new Error(told.error));
      else run?.resolve(told.outputs);
    });
    thread.on("exit", () => {
      for (const run of this.#running.values()) run.reject(new Error("the session has ended"));
      this.#running.clear();
    });
    thread.unref();
  }

  static async create(path: string, options: SessionOptions): Promise<InferenceSession> {
    const workerData: Opening = { path, options };
    const thread = new Worker(new URL("./ort-thread.ts", import.meta.url), { workerData });
    const told = await new Promise<Told>((resolve, reject) => {
      thread.once("message", resolve);
      thread.once("error", reject);
    });
    if ("opened" in told) return new InferenceSession(thread, told.opened);
    throw new Error("failed" in told ? told.failed : "the session did not open");
  }

  /**
   * Gives all outputs by name, or only those asked for. What is given for an output `into` which it is
   * to be written lies in a `SharedArrayBuffer`: large ones cost much less if they use it again.
   */
  async run(
    feeds: Tensors,
    outputs: readonly string[] = this.outputNames,
    into: Tensors = {},
  ): Promise<Tensors> {
    const id = ++this.#lastId;
    const run = Promise.withResolvers<Tensors>();
    this.#running.set(id, run);
    this.#thread.ref();
    this.#thread.postMessage({ id, feeds, outputs: [...outputs], into } satisfies Ask);
    return { ...into, ...(await run.promise) };
  }

  async release() {
    this.#thread.postMessage({ release: true } satisfies Ask);
  }
}

export type Ort = { Tensor: typeof Tensor; InferenceSession: typeof InferenceSession };

/** The inference runtime. It is loaded where a session opens, and never in this thread. */
export async function loadOrt(): Promise<Ort> {
  if (!runtimeAvailable()) throw new Error("the inference runtime is not installed");
  // Otherwise it reports to its maker and leaves a device's id in the home folder.
  process.env.ORT_DISABLE_TELEMETRY = "1";
  return { Tensor, InferenceSession };
}
