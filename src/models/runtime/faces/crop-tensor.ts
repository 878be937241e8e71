import type { Picture } from "../picture-size.ts";
import type { Point } from "./detections.ts";

/** A turned rectangle in a picture's pixels, by its middle. */
export type Region = { cx: number; cy: number; w: number; h: number; rotation: number };
export type TensorKind = {
  side: number;
  /** What black and white become. */
  range: readonly [least: number, most: number];
  /** What lies outside of the picture: black, or what its edge shows. */
  border: "zero" | "replicate";
};

/** Places are rounded to this part of a pixel. */
const PARTS = 32;
const PART_BITS = 5;

/**
 * A part of a picture as the square of red, green and blue that a model takes. Each cell has the
 * colour at its upper left corner, as the models learned it.
 */
export function cropToTensor(
  { data, width, height }: Picture,
  { cx, cy, w, h, rotation }: Region,
  { side, range: [least, most], border }: TensorKind,
): Float32Array {
  const tensor = new Float32Array(side * side * 3);
  const [cos, sin] = [Math.cos(rotation), Math.sin(rotation)];
  const scale = (most - least) / 255;
  const sums = [0, 0, 0] as [number, number, number];

  function add(x: number, y: number, weight: number) {
    if (weight === 0) return;
    if (x < 0 || y < 0 || x >= width || y >= height) {
      if (border === "zero") return;
      x = Math.min(width - 1, Math.max(0, x));
      y = Math.min(height - 1, Math.max(0, y));
    }
    const at = (y * width + x) * 4;
    sums[0] += (data[at] as number) * weight;
    sums[1] += (data[at + 1] as number) * weight;
    sums[2] += (data[at + 2] as number) * weight;
  }

  let at = 0;
  for (let v = 0; v < side; v++) {
    const down = (v / side - 0.5) * h;
    for (let u = 0; u < side; u++) {
      const across = (u / side - 0.5) * w;
      const x = Math.round((cx + across * cos - down * sin) * PARTS);
      const y = Math.round((cy + across * sin + down * cos) * PARTS);
      const [left, top] = [x >> PART_BITS, y >> PART_BITS];
      const far = (x & (PARTS - 1)) / PARTS;
      const low = (y & (PARTS - 1)) / PARTS;
      sums.fill(0);
      add(left, top, (1 - far) * (1 - low));
      add(left + 1, top, far * (1 - low));
      add(left, top + 1, (1 - far) * low);
      add(left + 1, top + 1, far * low);
      for (const sum of sums) tensor[at++] = Math.round(sum) * scale + least;
    }
  }
  return tensor;
}

/** From a place in a region, in shares of its sides, to one in shares of the picture. */
export function project(
  { cx, cy, w, h, rotation }: Region,
  x: number,
  y: number,
  width: number,
  height: number,
): Point {
  const [across, down] = [(x - 0.5) * w, (y - 0.5) * h];
  const [cos, sin] = [Math.cos(rotation), Math.sin(rotation)];
  return {
    x: (cx + across * cos - down * sin) / width,
    y: (cy + across * sin + down * cos) / height,
  };
}
