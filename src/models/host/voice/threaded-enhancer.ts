/*
 * Runs the spectral work for one voice in a worker thread, while the graphs run on the side of the
 * caller. Samples go to the thread, features come back for the graphs, their cleaning goes in
 * again, and the cleaned samples settle the oldest waiting call. Messages bear no ids and are
 * matched by order alone, so the graphs must settle in the order they were called.
 */
import { Worker } from "node:worker_threads";
import type { Cleaning } from "./denoise-model.ts";
import type { Graphs } from "./voice-enhancer.ts";

export type ToThread = { samples: Float32Array } | { cleaning: Cleaning };
export type FromThread = { features: Parameters<Graphs> } | { cleaned: Float32Array };

/** A `VoiceEnhancer` in a thread of its own. The stretches of its voice may overtake no other. */
export class ThreadedEnhancer implements AsyncDisposable {
  #thread = new Worker(new URL("./enhancer-thread.ts", import.meta.url));
  #waiting: PromiseWithResolvers<Float32Array>[] = [];
  #fault: Error | null = null;

  constructor(graphs: Graphs) {
    const fail = (error: Error) => {
      // An error is followed by the thread's exit, and the first fault is the one to keep.
      // Disposing ends the thread too, which rejects whatever still waits.
      this.#fault ??= error;
      for (const { reject } of this.#waiting.splice(0)) reject(error);
    };
    this.#thread.on("error", fail);
    this.#thread.on("exit", () => fail(new Error("the voice's thread has ended")));
    this.#thread.on("message", (told: FromThread) => {
      if ("cleaned" in told) this.#waiting.shift()?.resolve(told.cleaned);
      else graphs(...told.features).then((cleaning) => this.#tell({ cleaning }), fail);
    });
  }

  /** The samples' memory goes to the thread. */
  async enhance(samples: Float32Array): Promise<Float32Array> {
    if (this.#fault) throw this.#fault; // the thread may have ended before it was asked
    const cleaned = Promise.withResolvers<Float32Array>();
    this.#waiting.push(cleaned);
    this.#tell({ samples });
    return cleaned.promise;
  }

  #tell(asked: ToThread) {
    const arrays = "samples" in asked ? [asked.samples] : Object.values(asked.cleaning);
    // Arrays may share a buffer, and postMessage throws if one is listed twice.
    const buffers = new Set(arrays.map(({ buffer }) => buffer as ArrayBuffer));
    this.#thread.postMessage(asked, [...buffers]);
  }

  async [Symbol.asyncDispose]() {
    await this.#thread.terminate();
  }
}
