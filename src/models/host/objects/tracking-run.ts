/*
 * Lets callers wait for single frames of a track while it is still being made. The follower calls
 * settle for each finished frame, which wakes those who wait in at. When the result settles,
 * either way, the remaining waiters are woken too and get null.
 */
import type { ObjectTracks } from "../../../core/answers/scans.ts";
import { frameIndex, type MattePack } from "./matte-pack.ts";

export type FoundFrame = { pack: MattePack; frame: number };

/** Things being followed. Whoever asks for a frame that hasn't been reached waits for it. */
export class TrackingRun {
  readonly result: Promise<ObjectTracks>;
  #signal: AbortSignal;
  #pack: MattePack | null = null;
  #settled = new Set<number>();
  #awaited = new Map<number, PromiseWithResolvers<void>>();
  #begun = Promise.withResolvers<void>();
  #hasEnded = false;

  constructor(signal: AbortSignal, follow: (run: TrackingRun) => Promise<ObjectTracks>) {
    this.#signal = signal;
    // The follower starts within the constructor, before result is set, so it must not read result
    // until it has first awaited something.
    this.result = follow(this).finally(() => this.#end());
  }

  get isStopped(): boolean {
    return this.#signal.aborted;
  }

  get state() {
    return { count: this.#pack?.count ?? 0, done: this.#settled.size, finished: false };
  }

  settle(frame: number, pack: MattePack) {
    this.#pack = pack;
    this.#settled.add(frame);
    this.#begun.resolve();
    this.#awaited.get(frame)?.resolve();
    this.#awaited.delete(frame);
  }

  /** Null if the run ended before it came to that time. */
  async at(t: number): Promise<FoundFrame | null> {
    await this.#begun.promise;
    const pack = this.#pack;
    if (!pack) return null;
    const frame = frameIndex(pack, t);
    // Callers for the same frame share one promise. After the end none is made, since nothing
    // would resolve it.
    if (!this.#settled.has(frame) && !this.#hasEnded) {
      const awaited = this.#awaited.get(frame) ?? Promise.withResolvers<void>();
      this.#awaited.set(frame, awaited);
      await awaited.promise;
    }
    return this.#settled.has(frame) ? { pack, frame } : null;
  }

  /**
   * The flag is set before anyone is woken. Waiters are resolved, not rejected; a failure is
   * passed on through result alone.
   */
  #end() {
    this.#hasEnded = true;
    this.#begun.resolve();
    for (const { resolve } of this.#awaited.values()) resolve();
    this.#awaited.clear();
  }
}
