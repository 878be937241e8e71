import { clamped, NOISE_RANGE } from "../../runtime/quality/limits.ts";
import { estimateNoise, noiseFor } from "../../runtime/quality/noise.ts";
import { sharedFloats } from "../../runtime/shared-floats.ts";
import { type Making, paddedTo } from "./making.ts";
import { PictureLine } from "./picture-line.ts";

const padded = paddedTo(4);

/**
 * Takes the grain from a film. Each of its pictures is made of five: the model cleans them in threes,
 * and then three of its results. Answers how strong it was.
 */
export async function denoise(making: Making, strength?: number): Promise<number | null> {
  const { nets, width, height, count, readPlanes, writeDrawn, progress, signal } = making;
  const [wide, high] = [padded(width), padded(height)];
  const frames = new PictureLine(3 * wide * high);
  const halfClean = new PictureLine(3 * wide * high);
  /** How many frames there are, as far as is known. */
  let length = count;

  /** Takes the place of a frame before the film's beginning or behind its end. */
  function repeat(at: number) {
    frames.at(at).set(frames.at(mirrored(at, length)));
    frames.complete(at);
  }
  async function read(at: number) {
    if (at < length && !(await readPlanes(frames.at(at), wide, high))) length = at;
    if (at < length) frames.complete(at);
    else if (length > 0 && at <= length + 1) repeat(at);
  }
  async function clean(at: number) {
    await nets.denoiseStage(1, frames.around(at), noise, high, wide, halfClean.at(at));
    halfClean.complete(at);
  }

  await read(0);
  if (length === 0) return null;
  const wanted = strength ?? noiseFor(estimateNoise(frames.at(0), wide, high));
  const noise = clamped(Math.round(wanted), NOISE_RANGE);
  for (const at of [1, 2]) await read(at);
  for (const at of [-1, -2]) repeat(at);
  for (const at of [-1, 0, 1]) await clean(at);
  await read(3);

  const canvases = [sharedFloats(3 * wide * high), sharedFloats(3 * wide * high)];
  let before: Float32Array | undefined;
  for (let at = 0; at < length; at++) {
    signal.throwIfAborted();
    const three = halfClean.around(at);
    const [canvas] = canvases.reverse();
    // Both stages are at work. Meanwhile the picture before is written, and the next frame read.
    await Promise.all([
      nets.denoiseStage(2, three, noise, high, wide, canvas),
      at + 2 <= length && clean(at + 2),
      before && writeDrawn(before, wide, high),
      read(at + 4),
    ]);
    before = canvas;
    progress((at + 1) / count);
  }
  if (before) await writeDrawn(before, wide, high);
  return noise;
}

/** Before its beginning and behind its end, a film of `count` frames runs backwards. */
function mirrored(at: number, count: number): number {
  if (count <= 1) return 0;
  const period = 2 * (count - 1);
  const place = ((at % period) + period) % period;
  return place < count ? place : period - place;
}
