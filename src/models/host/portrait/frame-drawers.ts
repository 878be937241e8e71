import { availableParallelism } from "node:os";
import { isMarkedAsUntransferable } from "node:worker_threads";
import { AnsweringThread } from "../../../platform/answering-thread.ts";
import type { PortraitLook, PortraitReading } from "../../runtime/portrait/look.ts";

/** A frame of a film with a look, or how near everything in it is where there is no look. */
export type Drawing = {
  width: number;
  height: number;
  reading: PortraitReading;
  shown: { rgba: Uint8Array; look: PortraitLook } | null;
};

const DRAWING_THREAD = new URL("./drawing-thread.ts", import.meta.url);
/** So that a thread has its next frame when it is done with one. */
const MORE_THAN_THREADS = 2;
/** Smaller frames are drawn before another thread would have begun. */
const POINTS_PER_THREAD = 100_000;

/** Draws frames in threads, several at a time, and gives them in their order. */
export class FrameDrawers implements AsyncDisposable {
  #most: number;
  #threads: AnsweringThread<Drawing, Uint8Array>[] = [];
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
    if (this.#threads.length < this.#most) this.#threads.push(new AnsweringThread(DRAWING_THREAD));
    const thread = this.#threads[this.#added++ % this.#most];
    const memory = drawing.shown?.rgba.buffer as ArrayBuffer | undefined;
    // What a native module has made may have to stay: the thread gets a copy then.
    const isMovable = memory && !isMarkedAsUntransferable(memory);
    if (thread) this.#drawn.push(thread.ask(drawing, isMovable ? [memory] : []));
  }

  async next(): Promise<Uint8Array> {
    const drawn = await this.#drawn.shift();
    if (!drawn) throw new Error("no frame is being drawn");
    return drawn;
  }

  async [Symbol.asyncDispose]() {
    await Promise.all(this.#threads.map((thread) => thread[Symbol.asyncDispose]()));
  }
}
