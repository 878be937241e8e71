/*
 * Cuts what a running program prints into frames of one size and holds a few until they are asked
 * for. The constructor starts a loop that fills a queue, and next() empties it; either side waits
 * on one shared promise, which #tell settles and replaces. A failure is kept and thrown once the
 * queue is empty, so frames read before it still arrive.
 */
import { giveBack } from "../../runtime/give-back.ts";
import { programOutput } from "../../runtime/program-output.ts";

const MOST_QUEUED = 3;

/** Reads frames that ffmpeg prints, a few ahead of whoever takes them. */
export class FrameStream {
  #frameBytes: number;
  #queue: Uint8Array<ArrayBuffer>[] = [];
  #stop = new AbortController();
  #fault: unknown = null;
  #hasEnded = false;
  /** Settles when there is news for the other side. */
  #news = Promise.withResolvers<void>();
  #read: Promise<void>;

  constructor(ffmpeg: string, args: string[], frameBytes: number, signal: AbortSignal) {
    this.#frameBytes = frameBytes;
    const stop = AbortSignal.any([signal, this.#stop.signal]);
    this.#read = this.#readAll(programOutput(ffmpeg, args, stop))
      .catch((error) => {
        this.#fault = error;
      })
      .finally(() => {
        this.#hasEnded = true;
        this.#tell();
      });
  }

  /** The next whole frame, or null at the end. */
  async next(): Promise<Uint8Array<ArrayBuffer> | null> {
    while (this.#queue.length === 0 && !this.#hasEnded) await this.#news.promise;
    const frame = this.#queue.shift();
    if (!frame && this.#fault) throw this.#fault;
    this.#tell();
    return frame ?? null;
  }

  /** Resolves when the program has ended. */
  async stop() {
    this.#stop.abort();
    // A loop that waits for room sees the stop only when it is woken.
    this.#tell();
    await this.#read;
  }

  async #readAll(pieces: ReturnType<typeof programOutput>) {
    let frame = new Uint8Array(this.#frameBytes);
    let filled = 0;
    try {
      for (;;) {
        const { done, value: piece } = await pieces.next();
        if (done) {
          if (piece !== null) throw new Error(`the video could not be read: ${piece}`);
          return;
        }
        for (let at = 0; at < piece.length; ) {
          // A piece may end inside a frame or hold several: with frames of 6 bytes, 4 of them
          // filled, a piece of 10 is cut into 2, 6 and 2.
          const part = piece.subarray(at, at + this.#frameBytes - filled);
          frame.set(part, filled);
          filled += part.length;
          at += part.length;
          if (filled < this.#frameBytes) break;
          this.#queue.push(frame);
          this.#tell();
          frame = new Uint8Array(this.#frameBytes);
          filled = 0;
        }
        giveBack(piece);
        // Not reading on holds the program back. This is checked behind a whole piece, so a large
        // one can queue more than three.
        while (this.#queue.length >= MOST_QUEUED && !this.#stop.signal.aborted) {
          await this.#news.promise;
        }
      }
    } finally {
      await pieces.return(null);
    }
  }

  #tell() {
    this.#news.resolve();
    this.#news = Promise.withResolvers();
  }
}
