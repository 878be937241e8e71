import type { Place } from "../socket-port.ts";
import type { FromWriter, ToWriter } from "./file-writer.ts";

const LARGE_BYTES = 1024 ** 2;
const MAX_BYTES = 128 * 1024 ** 2;
/** Enough for a page that makes one array while the last one is on its way. */
const MAX_UNUSED = 2;

/**
 * A file in the page's private storage that the main process reads at the same time. A large array
 * gets there several times as fast as over a socket.
 */
export class SharedFile {
  #writer: Worker;
  #told: ((answer: FromWriter) => void)[] = [];
  #unused: ArrayBuffer[] = [];
  #isOpen = false;
  /** Where the next array goes. Once the main process has read all of them, that is the start. */
  #next = 0;
  #unread = 0;

  /** `introduce` tells the main process the file's name, and says whether it has found the file. */
  constructor(script: string, introduce: (name: string) => Promise<boolean>) {
    this.#writer = new Worker(script);
    this.#writer.onmessage = ({ data }: MessageEvent<FromWriter>) => this.#told.shift()?.(data);
    const name = crypto.randomUUID();
    this.#ask({ open: name })
      .then(async ({ done }) => {
        this.#isOpen = done && (await introduce(name));
        if (!this.#isOpen) this.#writer.terminate();
      })
      .catch(() => this.#writer.terminate());
  }

  #ask(word: ToWriter): Promise<FromWriter> {
    const answer = Promise.withResolvers<FromWriter>();
    this.#told.push(answer.resolve);
    this.#writer.postMessage(word, "memory" in word ? [word.memory] : []);
    return answer.promise;
  }

  /** Takes a copy of an array at once, if there is room. Gives it back if it can't be written. */
  put(bytes: Uint8Array): Promise<Place | Uint8Array<ArrayBuffer>> | undefined {
    const { length } = bytes;
    if (!this.#isOpen || this.#next + length > MAX_BYTES) return;
    const at = this.#next;
    this.#next += length;
    this.#unread++;
    const known = this.#unused.findIndex(({ byteLength }) => byteLength === length);
    const [memory = new ArrayBuffer(length)] = known < 0 ? [] : this.#unused.splice(known, 1);
    new Uint8Array(memory).set(bytes);
    return this.#ask({ at, memory }).then(({ done, memory: back = new ArrayBuffer() }) => {
      if (!done) return new Uint8Array(back);
      this.#unused.push(back);
      if (this.#unused.length > MAX_UNUSED) this.#unused.shift();
      return { at, length };
    });
  }

  /** The main process has read an array. */
  free() {
    if (--this.#unread === 0) this.#next = 0;
  }
}

export const isLarge = ({ length }: Uint8Array) => length >= LARGE_BYTES;
