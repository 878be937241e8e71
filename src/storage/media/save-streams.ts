import { once } from "node:events";
import { createWriteStream, type WriteStream } from "node:fs";
import { rm } from "node:fs/promises";
import { finished } from "node:stream/promises";
import { scoped } from "../../core/log.ts";
import { move } from "../../platform/files/move.ts";
import { newHandle } from "./media-handle.ts";

/** Enough to write while the next chunk arrives. Measured: four times as much halves the speed. */
const BUFFER_BYTES = 8 * 1024 * 1024;

const log = scoped("save-stream");

type SaveStream = {
  ownerId: number;
  path: string;
  part: string;
  writer: WriteStream;
  bytes: number;
};

/** Files that pages write piece by piece. Each appears whole, and only its owner can go on with it. */
export class SaveStreams {
  #streams = new Map<string, SaveStream>();

  async open(ownerId: number, path: string, part: string): Promise<string> {
    const id = newHandle();
    const writer = createWriteStream(part, { highWaterMark: BUFFER_BYTES });
    const stream = { ownerId, path, part, writer, bytes: 0 };
    writer.on("error", (error) => {
      if (!isFromAbort(error)) log.warn(`stream to ${path} failed: ${error.message}`);
    });
    // Held before the file is open: its page may go away meanwhile.
    this.#streams.set(id, stream);
    try {
      await once(writer, "open");
      refuseClosed(stream);
      return id;
    } catch (error) {
      this.#streams.delete(id);
      throw error;
    }
  }

  async write(ownerId: number, id: string, chunk: Uint8Array): Promise<void> {
    const stream = this.#held(ownerId, id);
    refuseClosed(stream);
    stream.bytes += chunk.byteLength;
    const { writer } = stream;
    const written = new Promise((resolve) => writer.write(chunk, resolve));
    if (writer.writableNeedDrain) await written;
    refuseClosed(stream);
  }

  /** `put` brings the complete file to its place. */
  async finish(
    ownerId: number,
    id: string,
    put: (part: string, path: string) => Promise<void> = move,
  ): Promise<{ path: string; bytes: number }> {
    const stream = this.#held(ownerId, id);
    this.#streams.delete(id);
    const { writer, part, path, bytes } = stream;
    try {
      refuseClosed(stream);
      writer.end();
      await finished(writer);
      await put(part, path);
    } catch (error) {
      await discard(stream);
      throw error;
    }
    log.info(`saved ${path} (${bytes} bytes)`);
    return { path, bytes };
  }

  async abort(ownerId: number, id: string): Promise<void> {
    const stream = this.#streams.get(id);
    if (stream?.ownerId !== ownerId) return;
    this.#streams.delete(id);
    await discard(stream);
    log.info(`aborted ${stream.path}`);
  }

  /** Answers the ids at once; the files go in the background. */
  abortAllFor(ownerId: number): string[] {
    const ids = [...this.#streams.keys()].filter(
      (id) => this.#streams.get(id)?.ownerId === ownerId,
    );
    for (const id of ids) void this.abort(ownerId, id);
    return ids;
  }

  bytesOf(ownerId: number, id: string): number {
    return this.#held(ownerId, id).bytes;
  }

  #held(ownerId: number, id: string): SaveStream {
    const stream = this.#streams.get(id);
    if (stream?.ownerId !== ownerId) throw new Error("unknown save stream");
    return stream;
  }
}

/** A write cut short by `destroy` counts as a failure to the writer, though nothing went wrong. */
function isFromAbort(error: NodeJS.ErrnoException): boolean {
  return error.code === "ERR_STREAM_DESTROYED";
}

function refuseClosed({ writer }: SaveStream) {
  if (writer.errored && !isFromAbort(writer.errored)) throw writer.errored;
  if (writer.destroyed) throw new Error("save stream closed");
}

async function discard({ writer, part }: SaveStream) {
  writer.destroy();
  await finished(writer).catch(() => {}); // until then the file may still be made or held
  await rm(part, { force: true }).catch(() => {});
}
