/** Takes a stream apart into pieces of the size that is asked for. */
export class BlockReader {
  #chunks: AsyncIterator<Buffer>;
  #held: Buffer = Buffer.alloc(0);

  constructor(stream: AsyncIterable<Buffer>) {
    this.#chunks = stream[Symbol.asyncIterator]();
  }

  /** Exactly so many bytes; nothing when the stream ends before. */
  async take(length: number): Promise<Buffer | null> {
    while (this.#held.length < length) {
      const { value, done } = await this.#chunks.next();
      if (done) return null;
      this.#held = this.#held.length ? Buffer.concat([this.#held, value]) : value;
    }
    return this.#cut(length);
  }

  /** What is there already, up to a length; nothing at the end. */
  async takeUpTo(length: number): Promise<Buffer | null> {
    while (this.#held.length === 0) {
      const { value, done } = await this.#chunks.next();
      if (done) return null;
      this.#held = value;
    }
    return this.#cut(length);
  }

  #cut(length: number): Buffer {
    const piece = this.#held.subarray(0, length);
    this.#held = this.#held.subarray(length);
    return piece;
  }
}
