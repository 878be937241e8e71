import type { Picture } from "../picture-size.ts";
import { sharedFloats } from "../shared-floats.ts";

/** The mean red, green and blue. */
export function meanColour({ data, width, height }: Picture): number[] {
  const pixels = width * height;
  let [red, green, blue] = [0, 0, 0];
  for (let at = 0; at < pixels * 4; at += 4) {
    red += data[at] as number;
    green += data[at + 1] as number;
    blue += data[at + 2] as number;
  }
  return [red / pixels, green / pixels, blue / pixels];
}

/**
 * The square of a picture around a point, `side` pixels wide, scaled to another size: all its
 * blues, then its greens, then its reds, from 0 to 255. Outside of the picture it is filled.
 */
export function subwindow(
  picture: Picture,
  cx: number,
  cy: number,
  side: number,
  size: number,
  fill: readonly number[],
): Float32Array {
  const { data, width, height } = picture;
  const part = Math.max(1, Math.round(side));
  const across = placesIn(width, cx, part, size);
  const down = placesIn(height, cy, part, size);
  const planes = sharedFloats(size * size * 3);
  const cells = size * size;
  for (let channel = 0; channel < 3; channel++) {
    const outside = fill[channel] as number;
    let to = (2 - channel) * cells;
    for (let row = 0; row < size; row++) {
      const top = down.first[row] as number;
      const bottom = down.second[row] as number;
      const low = down.shares[row] as number;
      const upper = top < 0 ? -1 : top * width * 4 + channel;
      const lower = bottom < 0 ? -1 : bottom * width * 4 + channel;
      for (let column = 0; column < size; column++) {
        const left = across.first[column] as number;
        const right = across.second[column] as number;
        const far = across.shares[column] as number;
        const a = upper < 0 || left < 0 ? outside : (data[upper + left * 4] as number);
        const b = upper < 0 || right < 0 ? outside : (data[upper + right * 4] as number);
        const c = lower < 0 || left < 0 ? outside : (data[lower + left * 4] as number);
        const d = lower < 0 || right < 0 ? outside : (data[lower + right * 4] as number);
        const above = a + (b - a) * far;
        planes[to++] = above + (c + (d - c) * far - above) * low;
      }
    }
  }
  return planes;
}

/** For each point of the scaled line, the two that it lies between, −1 outside, and how far. */
function placesIn(length: number, centre: number, part: number, points: number) {
  const corner = Math.floor(centre - (part + 1) / 2 + 0.5);
  const first = new Int32Array(points);
  const second = new Int32Array(points);
  const shares = new Float64Array(points);
  const inside = (place: number) => (place < 0 || place >= length ? -1 : place);
  for (let at = 0; at < points; at++) {
    const place = ((at + 0.5) * part) / points - 0.5;
    const held = Math.min(part - 1, Math.max(0, place)) + corner;
    const whole = Math.floor(held);
    first[at] = inside(whole);
    second[at] = inside(Math.min(corner + part - 1, whole + 1));
    shares[at] = held - whole;
  }
  return { first, second, shares };
}
