/*
 * Talks to a child process over its stdin and stdout in frames of a sized JSON header and a sized
 * payload. A request starts the process if none runs, gets a number, and waits in a map until the
 * reader finds an answer with that number, so several can be under way at once. Whatever ends the
 * process, be it a crash, output that can't be read, a call to close or two idle minutes, goes
 * through one method that fails all who wait. The next request then starts a new process.
 */
import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import type { Readable } from "node:stream";
import { eachLogLine } from "../platform/log-lines.ts";

const IDLE_MS = 2 * 60_000;
/** More than any matte has, and less than a line of text says when it is taken for a size. */
const MAX_BYTES = 1 << 28;

type Mode = "video" | "photo" | "subject";
type Header = { id: number; error?: string; width?: number; height?: number };
type Answer = { header: Header; payload: Buffer };

/**
 * The program that makes mattes and stills with the system's own means, where there is one. It runs
 * while it is asked something and a while longer.
 */
export class VisionHelper {
  #binary: string | null;
  #log: (line: string) => void;
  #program: ChildProcessWithoutNullStreams | undefined;
  #pending = new Map<number, PromiseWithResolvers<Answer>>();
  #lastId = 0;
  #idle: NodeJS.Timeout | undefined;

  constructor(binary: string | null, log: (line: string) => void = () => {}) {
    this.#binary = binary;
    this.#log = log;
  }

  get available(): boolean {
    return this.#binary !== null && existsSync(this.#binary);
  }

  /** The opacity of each point; null where there is no such program. */
  async matte(rgba: Uint8Array, width: number, height: number, mode: Mode = "video") {
    if (!this.available) return null;
    const { payload } = await this.#ask({ op: "matte", width, height, mode }, rgba);
    if (payload.length !== width * height) throw new Error("vision: matte has the wrong size");
    return payload;
  }

  /** Writes a photo as a JPEG file. */
  async still(path: string, out: string): Promise<{ width: number; height: number } | null> {
    if (!this.available) return null;
    const { header } = await this.#ask({ op: "still", path, out });
    return { width: Number(header.width), height: Number(header.height) };
  }

  close() {
    this.#end("helper closed");
  }

  async #ask(request: object, payload: Uint8Array = new Uint8Array()): Promise<Answer> {
    const { stdin } = this.#program ?? this.#start();
    // Without this, a timer left from the last quiet moment could end the program in the middle of
    // the new request.
    clearTimeout(this.#idle);
    const id = ++this.#lastId;
    const answer = Promise.withResolvers<Answer>();
    this.#pending.set(id, answer);
    const header = Buffer.from(JSON.stringify({ id, ...request }));
    // Both writes happen with no await between them, so frames of simultaneous requests can't get
    // mixed. A request without a payload still sends a size of 0.
    stdin.write(Buffer.concat([sizeOf(header), header, sizeOf(payload)]));
    stdin.write(payload, (error) => {
      if (!error) return;
      const { code, message } = error as NodeJS.ErrnoException;
      const how = code === "ERR_STREAM_DESTROYED" ? "closed" : `write failed: ${message}`;
      answer.reject(new Error(`vision: helper ${how}`));
    });
    try {
      const answered = await answer.promise;
      if (answered.header.error !== undefined) throw new Error(`vision: ${answered.header.error}`);
      return answered;
    } finally {
      this.#pending.delete(id);
      // The idle time starts when the last waiting request is done. After an end there is no
      // program, and so no timer.
      if (this.#program && this.#pending.size === 0) {
        this.#idle = setTimeout(() => this.close(), IDLE_MS).unref();
      }
    }
  }

  #start(): ChildProcessWithoutNullStreams {
    const program = spawn(this.#binary ?? "", { stdio: "pipe" });
    const ended = (how: string) => {
      // A killed program reports its close later, when a new one may already run. That late event
      // must not end its successor.
      if (this.#program === program) this.#end(how);
    };
    program.on("error", (error) => ended(`helper failed: ${error.message}`));
    program.on("close", (code, signal) => ended(`helper exited (${signal ?? code})`));
    program.stdin.on("error", () => {}); // each write hears of its own
    eachLogLine(program.stderr, this.#log);
    readFrames(program.stdout, (answer) => {
      // Throwing here stops the reading and ends the program: an unknown number means that the two
      // sides no longer agree.
      const waiting = this.#program === program && this.#pending.get(answer.header.id);
      if (!waiting) throw new Error("nobody asked for this answer");
      waiting.resolve(answer);
    }).catch(() => ended("helper closed"));
    this.#program = program;
    return program;
  }

  #end(how: string) {
    clearTimeout(this.#idle);
    this.#program?.kill();
    this.#program = undefined;
    // The program is forgotten before anyone hears of the failure, so whoever asks again at once
    // gets a new one.
    for (const { reject } of this.#pending.values()) reject(new Error(`vision: ${how}`));
    this.#pending.clear();
  }
}

function sizeOf({ length }: Uint8Array): Buffer {
  const size = Buffer.alloc(4);
  size.writeUInt32LE(length);
  return size;
}

/** Each frame is a JSON header and its bytes, both with their size before them. */
async function readFrames(output: Readable, receive: (answer: Answer) => void) {
  const pieces: AsyncIterator<Buffer> = output[Symbol.asyncIterator]();
  let chunks: Buffer[] = [];
  let held = 0;

  async function take(length: number): Promise<Buffer | null> {
    // Pieces are joined only once enough is held. With pieces of 3 and 5 bytes, a take of 4 waits
    // for both, gives 4 and keeps 4 for the next.
    while (held < length) {
      const { value, done } = await pieces.next();
      if (done) return null;
      chunks.push(value);
      held += value.length;
    }
    const all = Buffer.concat(chunks, held);
    chunks = [all.subarray(length)];
    held -= length;
    return all.subarray(0, length);
  }
  async function part(): Promise<Buffer | null> {
    const size = (await take(4))?.readUInt32LE();
    if (size === undefined) return null;
    if (size > MAX_BYTES) throw new Error("this is no answer");
    return take(size);
  }

  for (;;) {
    const header = await part();
    const payload = header && (await part());
    // Null means that the output has ended, even within a frame; the process's close event then
    // tells those who wait. An empty payload is still a Buffer and passes.
    if (!payload) return;
    receive({ header: JSON.parse(header.toString()), payload });
  }
}
