/** What creators and agents may ask of a better video. */

/** From little to much: how strong the grain is that is taken away. */
export const NOISE_RANGE = [5, 55] as const;
/** How many times slower. */
export const SLOWDOWN_RANGE = [1, 8] as const;
export const MAX_FPS = 120;
/** The shorter side of an enlarged picture. */
export const UPSCALE_SIZES = [1080, 1440, 2160] as const;
export const MAX_UPSCALE_SIZE = 2160;

export const clamped = (value: number, [least, most]: readonly [number, number]) =>
  Math.min(most, Math.max(least, value));
