import { availableParallelism } from "node:os";
import type { SpeechActivity, SpeechFrame } from "../../../core/answers/scans.ts";
import { AnsweringThread } from "../../../platform/answering-thread.ts";
import { SPEECH_ACTIVITY_RATE } from "./speech-activity.ts";

/** A stretch of a long sound, whose first `warmUp` samples are only there to be heard before the others. */
export type SpeechPart = { mono: Float32Array; first: number; warmUp: number };

/** A sound of one part isn't worth threads. */
export const SPEECH_PART_SEC = 60;
const PART = SPEECH_PART_SEC * SPEECH_ACTIVITY_RATE;
/** By then it makes no difference any more what was heard before. */
const WARM_UP = 5 * SPEECH_ACTIVITY_RATE;
const MOST_THREADS = 4;
const SPEECH_THREAD = new URL("./speech-thread.ts", import.meta.url);

type Listener = AnsweringThread<SpeechPart, SpeechFrame[]>;

/** Does what `speechActivityReader` does with a long sound, several parts at a time. */
export class LongSpeechReader implements AsyncDisposable {
  #most = Math.min(MOST_THREADS, Math.max(1, availableParallelism() - 1));
  #threads: Listener[] = [];
  #parts: Promise<SpeechFrame[]>[] = [];
  #held = new Float32Array(WARM_UP + PART);
  #warmUp = 0;
  #filled = 0;
  #samples = 0;

  /** Waits while all threads are busy: else a long sound would fill the memory. */
  async push(mono: Float32Array) {
    for (let at = 0; at < mono.length; ) {
      const some = mono.subarray(at, at + this.#warmUp + PART - this.#filled);
      this.#held.set(some, this.#filled);
      this.#filled += some.length;
      this.#samples += some.length;
      at += some.length;
      if (this.#filled === this.#warmUp + PART) await this.#endPart();
    }
  }

  async #endPart() {
    const mono = this.#held.slice(0, this.#filled);
    const part = { mono, first: this.#samples - this.#filled, warmUp: this.#warmUp };
    const index = this.#parts.length;
    if (index < this.#most) this.#threads.push(new AnsweringThread(SPEECH_THREAD));
    await this.#parts[index - this.#most];
    const thread = this.#threads[index % this.#most] as Listener;
    this.#parts.push(thread.ask(part, [mono.buffer]));
    this.#held.copyWithin(0, this.#filled - WARM_UP, this.#filled);
    this.#warmUp = this.#filled = WARM_UP;
  }

  async finish(): Promise<SpeechActivity> {
    if (this.#filled > this.#warmUp) await this.#endPart();
    const frames = (await Promise.all(this.#parts)).flat();
    return { durationSec: this.#samples / SPEECH_ACTIVITY_RATE, frames };
  }

  async [Symbol.asyncDispose]() {
    await Promise.all(this.#threads.map((thread) => thread[Symbol.asyncDispose]()));
  }
}
