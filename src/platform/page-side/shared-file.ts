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
  /** Where the file ends for now. Once the main process has read all arrays, that is its start. */
  #end = 0;
  #unread = 0;
  /** Where arrays lay that have been read. */
  #free: Place[] = [];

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

  /**
   * Takes a copy of an array at once, if there is room. Gives the array back if it can't be written.
   * `read` settles when its place may be used again.
   */
  put(
    bytes: Uint8Array,
    read: Promise<unknown>,
  ): Promise<Place | Uint8Array<ArrayBuffer>> | undefined {
    const { length } = bytes;
    const place = this.#isOpen && this.#placeFor(length);
    if (!place) return;
    this.#unread++;
    const free = () => {
      this.#free.push(place);
      if (--this.#unread > 0) return;
      this.#free = [];
      this.#end = 0;
    };
    read.then(free, free);
    const memory = takeOf(length, this.#unused, ({ byteLength }) => byteLength);
    const own = memory ?? new ArrayBuffer(length);
    new Uint8Array(own).set(bytes);
    return this.#ask({ at: place.at, memory: own }).then(({ done, memory: back = own }) => {
      if (!done) return new Uint8Array(back);
      this.#unused.push(back);
      if (this.#unused.length > MAX_UNUSED) this.#unused.shift();
      return place;
    });
  }

  #placeFor(length: number): Place | undefined {
    const known = takeOf(length, this.#free, (place) => place.length);
    if (known || this.#end + length > MAX_BYTES) return known;
    const at = this.#end;
    this.#end += length;
    return { at, length };
  }
}

/** Takes what is just as long out of a list. */
function takeOf<T>(length: number, list: T[], lengthOf: (item: T) => number): T | undefined {
  const at = list.findIndex((item) => lengthOf(item) === length);
  return at < 0 ? undefined : list.splice(at, 1)[0];
}

export const isLarge = ({ length }: Uint8Array) => length >= LARGE_BYTES;
