import { type Taps, taps } from "../../runtime/resample.ts";

/** Rows of bytes, from top to bottom. */
export type Bytes = { data: Uint8Array; width: number; height: number };

/**
 * The rows that a picture has in another height. For the new width, `across` says between which two
 * places a value lies: `between` mixes them.
 */
export class ResizedRows {
  readonly across: Taps;
  #picture: Bytes;
  #down: Taps;
  #row: Float32Array;

  constructor(picture: Bytes, newWidth: number, newHeight: number) {
    this.#picture = picture;
    this.#row = new Float32Array(picture.data.length / picture.height);
    this.across = taps(newWidth, picture.width);
    this.#down = taps(newHeight, picture.height);
  }

  /** It is the same array each time. */
  at(y: number): Float32Array {
    const { a, b, w } = this.#down;
    const { length } = this.#row;
    mixRows(
      this.#picture.data,
      (a[y] as number) * length,
      (b[y] as number) * length,
      w[y] as number,
      this.#row,
    );
    return this.#row;
  }
}

function mixRows(data: Uint8Array, top: number, bottom: number, share: number, row: Float32Array) {
  for (let at = 0; at < row.length; at++) {
    const above = data[top + at] as number;
    row[at] = above + ((data[bottom + at] as number) - above) * share;
  }
}

export function between(row: Float32Array, left: number, right: number, share: number): number {
  const value = row[left] as number;
  return value + ((row[right] as number) - value) * share;
}
