import { even } from "../films/video-rate.ts";
import type { Size } from "../picture-size.ts";

const MAX_GROWTH = 4;
/** A large picture that grows little is read at half its size: the model makes it four times as large. */
const HALVED_ABOVE_PIXELS = 1280 * 720;
const HALVED_GROWTH = 2;

/** The size that frames are read at, and the one they are written at, whose shorter side is `size`. */
export function upscalePlan({ width, height }: Size, size: number): { input: Size; output: Size } {
  const short = Math.min(width, height);
  const growth = size / short;
  const scaled = (by: number) => ({ width: even(width * by), height: even(height * by) });
  const output = scaled(growth);
  const isUsable = [width, height, size].every((side) => side > 0 && Number.isFinite(side));
  if (!isUsable || !(growth > 1) || !Number.isFinite(output.width + output.height)) {
    throw new Error(
      `already_large: the video is ${width}×${height}; pick a size above its shorter side (${short})`,
    );
  }
  if (growth > MAX_GROWTH) {
    const largest = Math.floor(short * MAX_GROWTH);
    throw new Error(
      `too_small: the video is ${width}×${height}; it can grow at most ${MAX_GROWTH} times (to a shorter side of ${largest})`,
    );
  }
  const isHalved = growth <= HALVED_GROWTH && width * height > HALVED_ABOVE_PIXELS;
  return { input: scaled(isHalved ? 0.5 : 1), output };
}
