import { giveBack } from "../../runtime/give-back.ts";
import { clamped, NOISE_RANGE } from "../../runtime/quality/limits.ts";
import { estimateNoise, noiseFor } from "../../runtime/quality/noise.ts";
import { sharedFloats } from "../../runtime/shared-floats.ts";
import { Decoded } from "./decoded.ts";
import { type Making, paddedTo } from "./making.ts";
import { planar } from "./pixels.ts";

const padded = paddedTo(4);

/**
 * Takes the grain from a film. Each of its pictures is made of five: the model cleans them in threes,
 * and then three of its results. Answers how strong it was.
 */
export async function denoise(making: Making, strength?: number): Promise<number | null> {
  const { nets, stream, width, height, count, writeDrawn, progress, signal } = making;
  const [wide, high] = [padded(width), padded(height)];
  const frames = new Decoded(
    stream,
    (pixels, planes: Float32Array = sharedFloats(3 * wide * high)) => {
      planar(pixels, width, height, wide, high, planes);
      giveBack(pixels);
      return planes;
    },
  );
  const first = await frames.at(0);
  if (!first) return null;
  const wanted = strength ?? noiseFor(estimateNoise(first, wide, high));
  const noise = clamped(Math.round(wanted), NOISE_RANGE);

  const inputs = { 1: sharedFloats(3 * first.length), 2: sharedFloats(3 * first.length) };
  const clean = (stage: 1 | 2, pictures: Float32Array[], into?: Float32Array) => {
    const three = inputs[stage];
    for (const [at, picture] of pictures.entries()) three.set(picture, at * picture.length);
    return nets.denoiseStage(stage, three, noise, high, wide, into);
  };
  async function halfClean(centre: number, into?: Float32Array): Promise<Float32Array> {
    await frames.at(centre + 2);
    const length = Math.min(count, frames.count);
    const places = [centre - 1, centre, centre + 1].map((at) => mirrored(at, length));
    const pictures = places.map((at) => frames.kept(at));
    return clean(1, pictures, into);
  }

  await frames.at(2); // the mirror at the beginning shows it
  const around = [await halfClean(-1), await halfClean(0), await halfClean(1)];
  let spare: Float32Array | undefined;
  const drawn = sharedFloats(first.length);
  // Three frames more than have been cleaned are read by now, if the film has them.
  const isThere = (index: number) => index < Math.min(count, frames.count);
  for (let at = 0; isThere(at); at++) {
    signal.throwIfAborted();
    const made = clean(2, around, drawn);
    // The stages work side by side.
    const next = isThere(at + 1) ? halfClean(at + 2, spare) : null;
    next?.catch(() => {});
    await writeDrawn(await made, wide, high);
    spare = around.shift();
    if (next) around.push(await next);
    frames.forgetBelow(at);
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
