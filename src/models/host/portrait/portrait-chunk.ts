import { closeSync, openSync, readFileSync, readSync, statSync } from "node:fs";
import type { PortraitReading } from "../../runtime/portrait/look.ts";
import { thousandths } from "../../runtime/rounded.ts";
import { decodeReading, MAX_FRAME_BYTES } from "./portrait-reading.ts";

/** Gives a part of a file, as much of it as there is. */
type ReadPart = (at: number, length: number) => Buffer;

/** Stands at the beginning of every stored file. */
const MAGIC = "KVT1";
const HEADER_BYTES = 16;
const MAX_CHUNK_FRAMES = 6000;
const MAX_CACHED_CHUNK_BYTES = 16 * 2 ** 20;

/** Makes a file of the readings of a stretch of film that begins at `base`, in seconds. */
export function encodeChunk(fps: number, base: number, readings: readonly Uint8Array[]): Buffer {
  const header = Buffer.alloc(HEADER_BYTES + 4 * readings.length);
  header.write(MAGIC);
  header.writeFloatLE(fps, 4);
  header.writeUInt32LE(readings.length, 8);
  header.writeFloatLE(base, 12);
  for (const [frame, { length }] of readings.entries()) {
    header.writeUInt32LE(length, HEADER_BYTES + 4 * frame);
  }
  return Buffer.concat([header, ...readings]);
}

/** The readings of a stretch of film, decoded one at a time. It throws where a file is damaged. */
export class PortraitChunk {
  readonly #readPart: ReadPart;
  readonly #fps: number;
  readonly #base: number;
  readonly #frames: { at: number; length: number }[] = [];

  /** A large file stays on the disk. */
  static open(file: string, base: number): PortraitChunk {
    const { size } = statSync(file);
    return size <= MAX_CACHED_CHUNK_BYTES
      ? PortraitChunk.in(readFileSync(file), base)
      : new PortraitChunk((at, length) => readPartOf(file, at, length), size, base);
  }

  static in(bytes: Buffer, base: number): PortraitChunk {
    return new PortraitChunk((at, length) => bytes.subarray(at, at + length), bytes.length, base);
  }

  private constructor(readPart: ReadPart, sizeBytes: number, base: number) {
    this.#readPart = readPart;
    this.#base = base;
    const header = readPart(0, HEADER_BYTES);
    check(header.length === HEADER_BYTES && header.toString("latin1", 0, 4) === MAGIC);
    // As a 32-bit float, a rate like 29.97 is a little too low.
    this.#fps = thousandths(header.readFloatLE(4));
    const count = header.readUInt32LE(8);
    check(Number.isFinite(this.#fps) && this.#fps > 0 && header.readFloatLE(12) === base);
    check(count >= 1 && count <= MAX_CHUNK_FRAMES);
    const lengths = readPart(HEADER_BYTES, 4 * count);
    check(lengths.length === 4 * count);
    for (let frame = 0, at = HEADER_BYTES + 4 * count; frame < count; frame++) {
      const length = lengths.readUInt32LE(4 * frame);
      check(length >= 1 && length <= MAX_FRAME_BYTES && at + length <= sizeBytes);
      this.#frames.push({ at, length });
      at += length;
    }
  }

  /** The frame that is shown at a time of the film, or the nearest one. */
  frameAt(time: number): number {
    // A time on a frame's border may lie a hair before it.
    const frame = Math.floor((time - this.#base) * this.#fps + 0.000001);
    return Math.min(this.#frames.length - 1, Math.max(0, frame));
  }

  read(frame: number): PortraitReading {
    const { at, length } = this.#frames[frame] as { at: number; length: number };
    const stored = this.#readPart(at, length);
    check(stored.length === length);
    return decodeReading(stored);
  }
}

function check(isSound: boolean) {
  if (!isSound) throw new Error("the portrait readings are damaged");
}

function readPartOf(file: string, at: number, length: number): Buffer {
  const bytes = Buffer.alloc(length);
  const from = openSync(file, "r");
  try {
    return bytes.subarray(0, readSync(from, bytes, 0, length, at));
  } finally {
    closeSync(from);
  }
}
