import { spawn } from "node:child_process";
import { pipeline } from "node:stream/promises";
import { type StretchEngine, stretchedFrames } from "./stretch.ts";

const WRITE_CHUNK_BYTES = 256 * 1024;
const MAX_LOG_CHARS = 2048;

/**
 * Changes the speed with a program of its own, once for each call. It is given the number of channels,
 * the sample rate, the speed and the number of frames, gets one channel after the other as 32-bit
 * floats, and gives them back alike.
 */
export function nativeStretch(program: string, signal?: AbortSignal): StretchEngine {
  return async ({ channels, sampleRate, rate }) => {
    signal?.throwIfAborted();
    const frames = channels[0]?.length ?? 0;
    const length = stretchedFrames(frames, rate);
    if (length === 0 || channels.length === 0) return channels.map(() => new Float32Array(0));

    const child = spawn(program, [channels.length, sampleRate, rate, frames].map(String), {
      stdio: "pipe",
      windowsHide: true,
    });
    const closed = new Promise<number | null>((resolve, reject) => {
      child.on("error", reject);
      child.on("close", resolve);
    });
    const out = channels.map(() => new Float32Array(length));
    const expected = length * channels.length * 4;
    let received = 0;
    let log = "";
    child.stdout.on("data", (piece: Buffer) => {
      keep(out, received, piece);
      received += piece.length;
    });
    child.stderr.setEncoding("utf8").on("data", (text) => {
      log = (log + text).slice(-MAX_LOG_CHARS);
    });
    const stop = () => child.kill("SIGKILL");
    signal?.addEventListener("abort", stop);
    try {
      // A program that ends early says why by its end.
      pipeline(slices(channels), child.stdin).catch(() => {});
      const code = await closed;
      signal?.throwIfAborted();
      if (code === 0 && received === expected) return out;
      const detail = log.trim() || `${received} of ${expected} bytes`;
      throw new Error(`the stretch did not finish (${code}): ${detail}`);
    } finally {
      signal?.removeEventListener("abort", stop);
    }
  };
}

function* slices(channels: Float32Array[]) {
  for (const plane of channels) {
    const bytes = new Uint8Array(plane.buffer, plane.byteOffset, plane.byteLength);
    for (let at = 0; at < bytes.length; at += WRITE_CHUNK_BYTES) {
      yield bytes.subarray(at, at + WRITE_CHUNK_BYTES);
    }
  }
}

/** Lays bytes at their place in the channels, which follow each other. */
function keep(channels: Float32Array[], from: number, piece: Buffer) {
  const size = channels[0]?.byteLength ?? 0;
  for (let at = 0; at < piece.length; ) {
    const plane = channels[Math.floor((from + at) / size)];
    if (!plane) return;
    const place = (from + at) % size;
    const part = piece.subarray(at, at + size - place);
    new Uint8Array(plane.buffer).set(part, place);
    at += part.length;
  }
}
