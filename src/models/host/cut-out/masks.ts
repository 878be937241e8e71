import { taps } from "../../runtime/resample.ts";

/** Planes of one byte a point: 255 is kept, 0 is cut away. */

/** The larger of two planes, in the first one. */
export function keepMost(into: Uint8Array, from: Uint8Array) {
  for (let at = 0; at < into.length; at++) {
    into[at] = Math.max(into[at] as number, from[at] as number);
  }
}

/** How much of a picture is kept, from 0 to 1. */
export function share(alpha: Uint8Array): number {
  let sum = 0;
  // Twenty times as fast as going through the values themselves, and every frame comes here.
  for (let at = 0; at < alpha.length; at++) sum += alpha[at] as number;
  return sum / 255 / Math.max(1, alpha.length);
}

/** Makes an RGBA picture as transparent as the plane says, where it lies. What was so already stays so. */
export function withAlpha(rgba: Uint8Array, alpha: Uint8Array): Uint8Array {
  for (let at = 0, place = 3; at < alpha.length; at++, place += 4) {
    const before = rgba[place] as number;
    const kept = alpha[at] as number;
    rgba[place] = before === 255 ? kept : Math.round((kept * before) / 255);
  }
  return rgba;
}

/** Spreads a small square mask over a picture. Its soft edge, which grows with it, is narrowed. */
export function upsampleMask(
  mask: Uint8Array,
  side: number,
  width: number,
  height: number,
): Uint8Array {
  const { a, b, w } = taps(width, side);
  const down = taps(height, side);
  const alpha = new Uint8ClampedArray(width * height);
  const row = new Float64Array(side);
  let at = 0;
  for (let y = 0; y < height; y++) {
    const top = (down.a[y] as number) * side;
    const bottom = (down.b[y] as number) * side;
    const low = down.w[y] as number;
    for (let x = 0; x < side; x++) {
      const above = mask[top + x] as number;
      row[x] = above + ((mask[bottom + x] as number) - above) * low;
    }
    for (let x = 0; x < width; x++) {
      const left = row[a[x] as number] as number;
      const value = left + ((row[b[x] as number] as number) - left) * (w[x] as number);
      alpha[at++] = Math.floor((value - 64) * 2 + 0.5);
    }
  }
  return new Uint8Array(alpha.buffer);
}
