import type { Picture } from "../picture-size.ts";

export type Point = { x: number; y: number };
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
const OUTSIDE = -4;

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
  const cos = Math.cos(rotation);
  const sin = Math.sin(rotation);
  const scale = (most - least) / 255;
  /** Where a point lies in the picture's bytes. One outside may be black. */
  const placeOf = (x: number, y: number) => {
    if (x >= 0 && y >= 0 && x < width && y < height) return (y * width + x) * 4;
    if (border === "zero") return OUTSIDE;
    const column = Math.min(width - 1, Math.max(0, x));
    return (Math.min(height - 1, Math.max(0, y)) * width + column) * 4;
  };
  const byte = (place: number) => (place < 0 ? 0 : (data[place] as number));

  let at = 0;
  for (let v = 0; v < side; v++) {
    const down = (v / side - 0.5) * h;
    for (let u = 0; u < side; u++) {
      const across = (u / side - 0.5) * w;
      const x = Math.round((cx + across * cos - down * sin) * PARTS);
      const y = Math.round((cy + across * sin + down * cos) * PARTS);
      const left = x >> PART_BITS;
      const top = y >> PART_BITS;
      const far = (x & (PARTS - 1)) / PARTS;
      const low = (y & (PARTS - 1)) / PARTS;
      const a = placeOf(left, top);
      const b = placeOf(left + 1, top);
      const c = placeOf(left, top + 1);
      const d = placeOf(left + 1, top + 1);
      for (let channel = 0; channel < 3; channel++) {
        const above = byte(a + channel) * (1 - far) + byte(b + channel) * far;
        const below = byte(c + channel) * (1 - far) + byte(d + channel) * far;
        tensor[at++] = Math.round(above * (1 - low) + below * low) * scale + least;
      }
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
