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

  // While a stage works, the pictures for its next work are put into the other of its inputs.
  const inputs = [1, 2].map(() => [0, 1].map(() => sharedFloats(3 * first.length)));
  const clean = (stage: 1 | 2, pictures: Float32Array[], into?: Float32Array) => {
    const three = inputs[stage - 1]?.reverse()[0] as Float32Array;
    for (const [at, picture] of pictures.entries()) three.set(picture, at * picture.length);
    const cleaned = nets.denoiseStage(stage, three, noise, high, wide, into);
    cleaned.catch(() => {}); // it is heard of where it is waited for
    return cleaned;
  };
  /** The film has to be read up to the second frame behind the centre. */
  function halfClean(centre: number, into?: Float32Array): Promise<Float32Array> {
    const length = Math.min(count, frames.count);
    const places = [centre - 1, centre, centre + 1].map((at) => mirrored(at, length));
    return clean(
      1,
      places.map((at) => frames.kept(at)),
      into,
    );
  }

  await frames.at(5);
  const isThere = (index: number) => index < Math.min(count, frames.count);
  const around = [await halfClean(-1), await halfClean(0), halfClean(1)];
  if (isThere(1)) around.push(halfClean(2));
  const canvases = [sharedFloats(first.length), sharedFloats(first.length)];
  let before: Promise<Float32Array> | undefined;
  for (let at = 0; isThere(at); at++) {
    signal.throwIfAborted();
    const three = await Promise.all(around.slice(0, 3));
    const made = clean(2, three, canvases.reverse()[0]);
    around.shift();
    if (isThere(at + 2)) around.push(halfClean(at + 3, three[0]));
    // Both stages are at work. Meanwhile the picture before is written, and the next frame read.
    if (before) await writeDrawn(await before, wide, high);
    before = made;
    frames.forgetBelow(at);
    await frames.at(at + 6);
    progress((at + 1) / count);
  }
  if (before) await writeDrawn(await before, wide, high);
  return noise;
}

/** Before its beginning and behind its end, a film of `count` frames runs backwards. */
export function mirrored(at: number, count: number): number {
  if (count <= 1) return 0;
  const period = 2 * (count - 1);
  const place = ((at % period) + period) % period;
  return place < count ? place : period - place;
}
