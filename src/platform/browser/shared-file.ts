import { closeSync, openSync, readSync } from "node:fs";
import { glob, open } from "node:fs/promises";
import { join } from "node:path";

const IS_NAME = /^[0-9a-f-]{36}$/;

/** A file in a page's private storage through which the page hands over large arrays. */
export class SharedFile implements Disposable {
  #file: number;

  private constructor(path: string) {
    this.#file = openSync(path, "r");
  }

  /** Finds the file that begins with its name. There is none where the browser keeps no storage. */
  static async find(profile: string, name: string): Promise<SharedFile | undefined> {
    if (!IS_NAME.test(name)) return;
    // The browser's own names for such files say nothing.
    for await (const found of glob("*/File System/*/t/*/*", { cwd: profile })) {
      const path = join(profile, found);
      if ((await beginningOf(path, name.length)) === name) return new SharedFile(path);
    }
  }

  read(at: number, length: number): Uint8Array<ArrayBuffer> {
    const bytes = new Uint8Array(Buffer.allocUnsafeSlow(length).buffer);
    for (let done = 0; done < length; ) {
      const count = readSync(this.#file, bytes, done, length - done, at + done);
      if (count === 0) throw new Error("the page's file ends too early");
      done += count;
    }
    return bytes;
  }

  [Symbol.dispose]() {
    closeSync(this.#file);
  }
}

async function beginningOf(path: string, length: number): Promise<string> {
  try {
    await using file = await open(path);
    const { buffer } = await file.read(Buffer.alloc(length), 0, length, 0);
    return buffer.toString("latin1");
  } catch {
    return ""; // it went meanwhile
  }
}
