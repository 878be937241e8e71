import { programOutput } from "../program-output.ts";

/**
 * Gives the sound that ffmpeg prints as 32-bit floats, in whole frames whose channels take turns, and
 * in the end what it says about its failure, or null when it ended well.
 */
export async function* decodedFrames(
  ffmpeg: string,
  args: string[],
  channels: number,
  signal?: AbortSignal,
): AsyncGenerator<Float32Array<ArrayBuffer>, string | null> {
  const frameBytes = 4 * channels;
  const pieces = programOutput(ffmpeg, args, signal);
  let rest: Uint8Array = new Uint8Array(0);
  try {
    for (;;) {
      const next = await pieces.next();
      if (next.done) return next.value;
      const bytes = rest.length > 0 ? joined(rest, next.value) : next.value;
      const frames = Math.floor(bytes.length / frameBytes);
      rest = new Uint8Array(bytes.subarray(frames * frameBytes));
      if (frames > 0) yield alignedFloatView(bytes, frames * channels);
    }
  } finally {
    await pieces.return(null);
  }
}

function joined(first: Uint8Array, second: Uint8Array): Uint8Array {
  const both = new Uint8Array(first.length + second.length);
  both.set(first);
  both.set(second, first.length);
  return both;
}

/** A view of the bytes where they lie well for it, else a copy. */
function alignedFloatView(bytes: Uint8Array, count: number): Float32Array<ArrayBuffer> {
  const { buffer, byteOffset } = bytes.byteOffset % 4 === 0 ? bytes : new Uint8Array(bytes);
  return new Float32Array(buffer as ArrayBuffer, byteOffset, count);
}
