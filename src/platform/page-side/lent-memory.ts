/**
 * Memory for large arrays on their way from the page to the bridge. An audio buffer is the one thing
 * that an event shares between worlds; all else it copies twice, each time into fresh memory, which
 * can take longer than the whole way to the main process.
 */

const { AudioBuffer, Uint8Array } = window;

const LARGE_BYTES = 256 * 1024;
const MAX_BYTES = 64 * 1024 * 1024;
/** Enough for a page that makes one piece while the last one is on its way. */
const MAX_UNUSED = 2;

const unused: AudioBuffer[] = [];

export function isLarge(value: unknown): value is Uint8Array {
  return value instanceof Uint8Array && value.length >= LARGE_BYTES && value.length <= MAX_BYTES;
}

/** A copy of the bytes, to be given back when the bridge has done with it. */
export function lend(bytes: Uint8Array): AudioBuffer {
  const length = Math.ceil(bytes.length / Float32Array.BYTES_PER_ELEMENT);
  const at = unused.findIndex((buffer) => buffer.length === length);
  const buffer =
    at < 0
      ? new AudioBuffer({ length, sampleRate: 8000 })
      : (unused.splice(at, 1)[0] as AudioBuffer);
  bytesOf(buffer, bytes.length).set(bytes);
  return buffer;
}

export function giveBack(buffer: AudioBuffer) {
  unused.push(buffer);
  if (unused.length > MAX_UNUSED) unused.shift();
}

export function bytesOf(buffer: AudioBuffer, length: number): Uint8Array {
  return new Uint8Array(buffer.getChannelData(0).buffer, 0, length);
}
