import { type FileHandle, open } from "node:fs/promises";
import { because } from "../../platform/because.ts";

/** A video file that a page encodes itself and sends piece by piece, each for its own position. */
export class EncodedPicture {
  readonly path: string;
  #file: Promise<FileHandle>;
  /** The pieces so far. They reach the file in the order of their calls. */
  #written: Promise<unknown>;
  #closed?: Promise<void>;

  /** `free` settles when nothing else uses the path any more. */
  constructor(path: string, free: Promise<unknown>) {
    this.path = path;
    this.#file = free.then(() => open(path, "w"));
    this.#written = this.#file;
    this.#written.catch(() => {});
  }

  write(position: number, data: Uint8Array): Promise<void> {
    if (this.#closed) throw new Error("this part is finished");
    const written = this.#written.then(() => this.#put(position, data));
    this.#written = written;
    return written.catch((error) => {
      throw because("the part could not be written", error);
    });
  }

  async #put(position: number, data: Uint8Array) {
    const file = await this.#file;
    for (let done = 0; done < data.length; ) {
      const left = data.length - done;
      done += (await file.write(data, done, left, position + done)).bytesWritten;
    }
  }

  /** Settles when all pieces are in the file, and fails with the first that didn't get there. */
  close(): Promise<void> {
    this.#closed ??= this.#close();
    return this.#closed;
  }

  async #close() {
    try {
      await this.#written;
    } catch (error) {
      throw because("the part could not be written", error);
    } finally {
      await this.#file.then(
        (file) => file.close(),
        () => {},
      );
    }
  }
}
