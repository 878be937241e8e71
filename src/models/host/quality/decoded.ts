import type { FrameStream } from "./frame-stream.ts";

/** A film's frames by their numbers, read when they are first asked for and kept until forgotten. */
export class Decoded {
  #stream: FrameStream;
  #count = 0;
  #kept = new Map<number, Uint16Array>();
  #hasEnded = false;

  constructor(stream: FrameStream) {
    this.#stream = stream;
  }

  /** Null behind the film's end. */
  async at(index: number): Promise<Uint16Array | null> {
    while (this.#count <= index && !this.#hasEnded) {
      const bytes = await this.#stream.next();
      if (bytes) this.#kept.set(this.#count++, new Uint16Array(bytes.buffer));
      else this.#hasEnded = true;
    }
    return this.#kept.get(index) ?? null;
  }

  forgetBelow(index: number) {
    for (const at of this.#kept.keys()) if (at < index) this.#kept.delete(at);
  }
}
