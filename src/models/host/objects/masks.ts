import type { MaskReading } from "../../../core/answers/scans.ts";
import { thousandths } from "../../runtime/rounded.ts";

/**
 * The sides of a mask: rows of cells over a whole picture, whatever its shape. A cell says how much
 * of it a thing covers, up to 255.
 */
export const MATTE_SIZE = 256;
/** From here on a cell belongs to the thing. */
export const INSIDE = 128;

type Mask = Uint8Array | null;

/** Covers what any of the masks covers. */
export function unionMask(masks: readonly Mask[], side = MATTE_SIZE): Uint8Array {
  const union = new Uint8Array(side * side);
  for (const mask of masks) {
    if (!mask) continue;
    for (let cell = 0; cell < union.length; cell++) {
      const value = mask[cell] as number;
      if (value > (union[cell] as number)) union[cell] = value;
    }
  }
  return union;
}

/** How much of the picture a thing covers, and where it lies. */
export function readMask(mask: Mask, side = MATTE_SIZE): MaskReading {
  let inside = 0;
  let [left, top, right, bottom] = [side, side, 0, 0];
  for (let y = 0, cell = 0; mask && y < side; y++) {
    for (let x = 0; x < side; x++, cell++) {
      if ((mask[cell] as number) < INSIDE) continue;
      inside++;
      left = Math.min(left, x);
      right = Math.max(right, x + 1);
      top = Math.min(top, y);
      bottom = Math.max(bottom, y + 1);
    }
  }
  if (inside === 0) return { coverage: 0, box: null };
  const share = (cells: number) => thousandths(cells / side);
  const box = { x: share(left), y: share(top), w: share(right - left), h: share(bottom - top) };
  return { coverage: thousandths(inside / side ** 2), box };
}

/** The cell under a point of the picture. */
export function maskAt(mask: Mask, x: number, y: number, side = MATTE_SIZE): number {
  const cell = (share: number) => Math.min(side - 1, Math.max(0, Math.floor(share * side)));
  return mask?.[cell(y) * side + cell(x)] ?? 0;
}
