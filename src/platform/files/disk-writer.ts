import { type FileHandle, open } from "node:fs/promises";

const MAX_WAITING_BYTES = 8 * 1024 * 1024;
const FLUSH_EVERY_BYTES = 32 * 1024 * 1024;

/** Writes a file while more of it arrives, and has the disk keep up, so that the end is quick. */
export class DiskWriter implements AsyncDisposable {
  #file: FileHandle;
  #waiting: Uint8Array[] = [];
  #waitingBytes = 0;
  #unflushedBytes = 0;
  #writing: Promise<void> | null = null;
  #flushing: Promise<void> | null = null;
  #fault: unknown;

  private constructor(file: FileHandle) {
    this.#file = file;
  }

  static async open(path: string, flags: "w" | "wx" | "a"): Promise<DiskWriter> {
    return new DiskWriter(await open(path, flags));
  }

  /** Resolves when there is room for more. */
  async write(piece: Uint8Array) {
    this.#check(); // nothing may follow behind a gap
    if (piece.length === 0) return;
    this.#waiting.push(piece);
    this.#waitingBytes += piece.length;
    this.#writing ??= this.#writeAll();
    if (this.#waitingBytes > MAX_WAITING_BYTES) await this.#writing;
    this.#check();
  }

  /** Resolves when all of it is safe on the disk. */
  async finish() {
    await this.#writing;
    await this.#flushing;
    this.#check();
    await this.#file.sync();
  }

  async [Symbol.asyncDispose]() {
    await this.#writing;
    await this.#flushing;
    await this.#file.close();
  }

  async #writeAll() {
    try {
      while (this.#waitingBytes > 0) {
        const pieces = this.#waiting.splice(0);
        const length = this.#waitingBytes;
        this.#waitingBytes = 0;
        let { bytesWritten: done } = await this.#file.writev(pieces);
        while (done < length) {
          done += (await this.#file.write(Buffer.concat(pieces), done)).bytesWritten;
        }
        this.#unflushedBytes += length;
        if (this.#unflushedBytes >= FLUSH_EVERY_BYTES) this.#flushing ??= this.#flush();
      }
    } catch (error) {
      this.#fault ??= error;
    }
    this.#writing = null;
  }

  async #flush() {
    this.#unflushedBytes = 0;
    await this.#file.datasync().catch((error) => {
      this.#fault ??= error;
    });
    this.#flushing = null;
  }

  #check() {
    if (this.#fault) throw this.#fault;
  }
}
