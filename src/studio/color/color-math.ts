import type { Rgb } from "./cube-lut.ts";

// Colours here are gamma-encoded, each channel from 0 to 1.

export const clamp01 = (value: number) => Math.min(1, Math.max(0, value));

export const eachChannel = ([red, green, blue]: Rgb, change: (value: number) => number): Rgb => [
  change(red),
  change(green),
  change(blue),
];

export const luma709 = ([red, green, blue]: Rgb) => 0.2126 * red + 0.7152 * green + 0.0722 * blue;

export function mixTriple(from: Rgb, to: Rgb, part: number): Rgb {
  const mix = (a: number, b: number) => a + (b - a) * part;
  return [mix(from[0], to[0]), mix(from[1], to[1]), mix(from[2], to[2])];
}

/** The colour matrix that CSS filters saturate with; 1 changes nothing. */
export const saturateMatrix = (s: number): [Rgb, Rgb, Rgb] => [
  [0.213 + 0.787 * s, 0.715 - 0.715 * s, 0.072 - 0.072 * s],
  [0.213 - 0.213 * s, 0.715 + 0.285 * s, 0.072 - 0.072 * s],
  [0.213 - 0.213 * s, 0.715 - 0.715 * s, 0.072 + 0.928 * s],
];

export function apply(matrix: [Rgb, Rgb, Rgb], [red, green, blue]: Rgb): Rgb {
  const row = ([r, g, b]: Rgb) => r * red + g * green + b * blue;
  return [row(matrix[0]), row(matrix[1]), row(matrix[2])];
}

export const saturated = (color: Rgb, s: number) =>
  eachChannel(apply(saturateMatrix(s), color), clamp01);

/** More contrast for k above 0, less below; 0, 0.5 and 1 stay where they are. */
export function sCurve(value: number, k: number): number {
  const x = clamp01(value);
  return x + (x * x * (3 - 2 * x) - x) * k;
}

export const toLinear = (c: number) => (c <= 0.04045 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4);

export const toSrgb = (l: number) =>
  l <= 0.0031308 ? 12.92 * l : 1.055 * Math.max(0, l) ** (1 / 2.4) - 0.055;

/** Shifts the white balance by a gain for each channel, in linear light. */
export function balanced([red, green, blue]: Rgb, gains: Rgb): Rgb {
  const shift = (value: number, gain: number) => clamp01(toSrgb(clamp01(toLinear(value) * gain)));
  return [shift(red, gains[0]), shift(green, gains[1]), shift(blue, gains[2])];
}
