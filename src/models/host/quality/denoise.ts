import { clamped, NOISE_RANGE } from "../../runtime/quality/limits.ts";
import { estimateNoise, noiseFor } from "../../runtime/quality/noise.ts";
import { sharedFloats } from "../../runtime/shared-floats.ts";
import { Decoded } from "./decoded.ts";
import { type Making, paddedTo } from "./making.ts";
import { packed, planar } from "./pixels.ts";

const padded = paddedTo(4);

/**
 * Takes the grain from a film. Each of its pictures is made of five: the model cleans them in threes,
 * and then three of its results. Answers how strong it was.
 */
export async function denoise(making: Making, strength?: number): Promise<number | null> {
  const { nets, stream, width, height, count, write, progress, signal } = making;
  const [wide, high] = [padded(width), padded(height)];
  const frames = new Decoded(
    stream,
    (pixels, planes: Float32Array = sharedFloats(3 * wide * high)) =>
      planar(pixels, width, height, wide, high, planes),
  );
  const first = await frames.at(0);
  if (!first) return null;
  const wanted = strength ?? noiseFor(estimateNoise(first, wide, high));
  const noise = clamped(Math.round(wanted), NOISE_RANGE);

  const three = sharedFloats(3 * first.length);
  const clean = (stage: 1 | 2, pictures: Float32Array[]) => {
    for (const [at, picture] of pictures.entries()) three.set(picture, at * picture.length);
    return nets.denoiseStage(stage, three, noise, high, wide);
  };
  const halfClean = new Map<number, Float32Array>();
  async function halfCleanAt(centre: number): Promise<Float32Array> {
    const known = halfClean.get(centre);
    if (known) return known;
    await frames.at(centre + 2);
    const length = Math.min(count, frames.count);
    const around = [centre - 1, centre, centre + 1].map((at) => frames.kept(mirrored(at, length)));
    const made = await clean(1, around);
    halfClean.set(centre, made);
    return made;
  }

  for (let at = 0; at < count; at++) {
    signal.throwIfAborted();
    if (!(await frames.at(at))) break;
    const around = [await halfCleanAt(at - 1), await halfCleanAt(at), await halfCleanAt(at + 1)];
    await write(packed(await clean(2, around), wide, high, width, height));
    halfClean.delete(at - 1);
    frames.forgetBelow(at - 1);
    progress((at + 1) / count);
  }
  return noise;
}

/** Before its beginning and behind its end, a film of `count` frames runs backwards. */
export function mirrored(at: number, count: number): number {
  if (count <= 1) return 0;
  const period = 2 * (count - 1);
  const place = ((at % period) + period) % period;
  return place < count ? place : period - place;
}
