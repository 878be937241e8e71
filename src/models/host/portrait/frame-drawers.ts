import { availableParallelism } from "node:os";
import { isMarkedAsUntransferable, Worker } from "node:worker_threads";
import type { PortraitLook, PortraitReading } from "../../runtime/portrait/look.ts";

/** A frame of a film with a look, or how near everything in it is where there is no look. */
export type Drawing = {
  width: number;
  height: number;
  reading: PortraitReading;
  shown: { rgba: Uint8Array; look: PortraitLook } | null;
};

/** So that a thread has its next frame when it is done with one. */
const MORE_THAN_THREADS = 2;
/** Smaller frames are drawn before another thread would have begun. */
const POINTS_PER_THREAD = 100_000;

/** Draws frames in threads, several at a time, and gives them in their order. */
export class FrameDrawers implements AsyncDisposable {
  #most: number;
  #threads: DrawingThread[] = [];
  #added = 0;
  #drawn: Promise<Uint8Array>[] = [];

  constructor(pointsPerFrame: number) {
    const worthwhile = Math.ceil(pointsPerFrame / POINTS_PER_THREAD);
    this.#most = Math.min(availableParallelism(), worthwhile);
  }

  get isEmpty(): boolean {
    return this.#drawn.length === 0;
  }

  /** Whoever adds more fills the memory. */
  get isFull(): boolean {
    return this.#drawn.length >= this.#most + MORE_THAN_THREADS;
  }

  /** The frame's memory goes to the thread. */
  add(drawing: Drawing) {
    if (this.#threads.length < this.#most) this.#threads.push(new DrawingThread());
    const thread = this.#threads[this.#added++ % this.#most] as DrawingThread;
    this.#drawn.push(thread.draw(drawing));
  }

  async next(): Promise<Uint8Array> {
    const drawn = await this.#drawn.shift();
    if (!drawn) throw new Error("no frame is being drawn");
    return drawn;
  }

  async [Symbol.asyncDispose]() {
    await Promise.all(this.#threads.map((thread) => thread.end()));
  }
}

class DrawingThread {
  #thread = new Worker(new URL("./drawing-thread.ts", import.meta.url));
  #waiting: PromiseWithResolvers<Uint8Array>[] = [];
  #fault: Error | null = null;

  constructor() {
    const fail = (error: Error) => {
      this.#fault ??= error;
      for (const { reject } of this.#waiting.splice(0)) reject(error);
    };
    this.#thread.on("error", fail);
    this.#thread.on("exit", () => fail(new Error("the thread that draws frames has ended")));
    this.#thread.on("message", (drawn: Uint8Array) => this.#waiting.shift()?.resolve(drawn));
  }

  draw(drawing: Drawing): Promise<Uint8Array> {
    const drawn = Promise.withResolvers<Uint8Array>();
    drawn.promise.catch(() => {}); // it is looked at when its turn comes
    if (this.#fault) drawn.reject(this.#fault);
    this.#waiting.push(drawn);
    const memory = drawing.shown?.rgba.buffer as ArrayBuffer | undefined;
    // What a native module has made may have to stay: the thread gets a copy then.
    const isMovable = memory && !isMarkedAsUntransferable(memory);
    this.#thread.postMessage(drawing, isMovable ? [memory] : []);
    return drawn.promise;
  }

  async end() {
    await this.#thread.terminate();
  }
}
