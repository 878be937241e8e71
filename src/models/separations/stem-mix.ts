/*
 * Adds up separated stems into one 16-bit stereo WAV file, and names a mix by its stems. The stems
 * are checked for equal size before the output is opened, then read, summed and written chunk by
 * chunk, so memory use doesn't grow with their length.
 */
import { open } from "node:fs/promises";
import { STEMS } from "../../core/stems.ts";
import { DEMUCS_RATE } from "../host/separation/demucs-spectra.ts";
import { WAV_HEADER_BYTES, wavHeader } from "../runtime/sound/wav.ts";

const CHANNELS = 2;
/**
 * Two bytes for each of two channels, so 4 bytes a frame.
 */
const FRAME_BYTES = 2 * CHANNELS;
const CHUNK_FRAMES = 65_536;

/** What a mix is called by: the stems that it lacks, where they aren't more than it has. */
export function stemSuffix(keep: readonly string[]): string {
  const dropped = STEMS.filter((stem) => !keep.includes(stem));
  // If the stems were a, b, c and d, keeping a, b and c gives "no-d", keeping a and b gives
  // "no-c-d", and keeping only a gives "a".
  const isNamedByDropped = dropped.length > 0 && dropped.length <= keep.length;
  return isNamedByDropped ? `no-${dropped.join("-")}` : keep.join("-");
}

/** Writes the sum of stems that are equally long. What is too loud for 16 bits is cut off. */
export async function mixStems(paths: readonly string[], out: string): Promise<{ frames: number }> {
  if (paths.length === 0) throw new Error("no stems to mix");
  await using files = new AsyncDisposableStack();
  const stems = [];
  // Each file is handed to the stack as soon as it is open, so the earlier ones are closed if a
  // later one can't be opened.
  for (const path of paths) stems.push(files.use(await open(path)));
  const sizes = await Promise.all(stems.map(async (stem) => (await stem.stat()).size));
  const [size = 0] = sizes;
  if (size < WAV_HEADER_BYTES || sizes.some((other) => other !== size)) {
    throw new Error("the stems are not the same length");
  }
  const frames = (size - WAV_HEADER_BYTES) / FRAME_BYTES;
  if (!Number.isInteger(frames)) throw new Error("the stems are not valid stereo audio");

  // Opening empties the file, so this waits until the checks have passed, and out must not be one
  // of the paths.
  const mix = files.use(await open(out, "w"));
  await mix.writeFile(wavHeader(frames, CHANNELS, DEMUCS_RATE));
  const blocks = stems.map((stem) => ({ stem, samples: new Int16Array(CHUNK_FRAMES * CHANNELS) }));
  const sum = new Int16Array(CHUNK_FRAMES * CHANNELS);
  for (let from = 0; from < frames; from += CHUNK_FRAMES) {
    // In bytes. Of 70,000 frames the second chunk has 4,464, which makes 17,856 bytes.
    const length = Math.min(CHUNK_FRAMES, frames - from) * FRAME_BYTES;
    const position = WAV_HEADER_BYTES + from * FRAME_BYTES;
    await Promise.all(
      blocks.map(async ({ stem, samples }) => {
        const { bytesRead } = await stem.read(new Uint8Array(samples.buffer), 0, length, position);
        if (bytesRead !== length) throw new Error("the stems are not the same length");
      }),
    );
    for (let at = 0; at < length / 2; at++) {
      let sample = 0;
      for (const { samples } of blocks) sample += samples[at] as number;
      // 30,000 and 10,000 add up to 40,000, which becomes 32,767. Stored without the limit it
      // would wrap round to -25,536.
      sum[at] = Math.max(-32_768, Math.min(32_767, sample));
    }
    await mix.writeFile(new Uint8Array(sum.buffer, 0, length));
  }
  return { frames };
}
