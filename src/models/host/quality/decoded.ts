import type { FrameStream } from "./frame-stream.ts";

/** A film's frames by their numbers, read when they are first asked for and kept until forgotten. */
export class Decoded<Frame> {
  /** How many have been read. */
  count = 0;
  #stream: FrameStream;
  #read: (pixels: Uint16Array, forgotten?: Frame) => Frame;
  #kept = new Map<number, Frame>();
  #forgotten: Frame[] = [];
  #hasEnded = false;

  /** `read` may use the memory of a forgotten frame again. */
  constructor(stream: FrameStream, read: (pixels: Uint16Array, forgotten?: Frame) => Frame) {
    this.#stream = stream;
    this.#read = read;
  }

  /** Null behind the film's end. */
  async at(index: number): Promise<Frame | null> {
    while (this.count <= index && !this.#hasEnded) {
      const bytes = await this.#stream.next();
      if (!bytes) {
        this.#hasEnded = true;
        break;
      }
      const frame = this.#read(new Uint16Array(bytes.buffer), this.#forgotten.pop());
      this.#kept.set(this.count++, frame);
    }
    return this.#kept.get(index) ?? null;
  }

  /** One that has been read and not been forgotten. */
  kept(index: number): Frame {
    return this.#kept.get(index) as Frame;
  }

  forgetBelow(index: number) {
    for (const [at, frame] of this.#kept) {
      if (at >= index) continue;
      this.#kept.delete(at);
      this.#forgotten = [frame];
    }
  }
}
