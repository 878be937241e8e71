import { clamped, NOISE_RANGE } from "./limits.ts";

/** The model takes away a little less than it is told. */
const STRENGTH_OF_NOISE = 1.8;

/**
 * How grainy a picture is, in steps of 255, by Immerkær's fast estimate. It is given as planes of
 * red, green and blue from 0 to 1.
 */
export function estimateNoise(planes: Float32Array, width: number, height: number): number {
  if (width < 3 || height < 3) return 0;
  const cells = width * height;
  const luma = new Float32Array(cells);
  for (let at = 0; at < cells; at++) {
    const red = planes[at] as number;
    const green = planes[at + cells] as number;
    const blue = planes[at + 2 * cells] as number;
    luma[at] = 255 * (0.299 * red + 0.587 * green + 0.114 * blue);
  }
  const cell = (at: number) => luma[at] as number;
  let sum = 0;
  for (let y = 1; y < height - 1; y++) {
    for (let at = y * width + 1; at < (y + 1) * width - 1; at++) {
      const [above, below] = [at - width, at + width];
      const corners = cell(above - 1) + cell(above + 1) + cell(below - 1) + cell(below + 1);
      const sides = cell(above) + cell(below) + cell(at - 1) + cell(at + 1);
      sum += Math.abs(corners - 2 * sides + 4 * cell(at));
    }
  }
  return (Math.sqrt(Math.PI / 2) / 6) * (sum / ((width - 2) * (height - 2)));
}

/** The strength that cleans footage as grainy as this. */
export function noiseFor(estimate: number): number {
  if (Number.isNaN(estimate)) return NOISE_RANGE[0];
  return clamped(Math.round(estimate * STRENGTH_OF_NOISE), NOISE_RANGE);
}
