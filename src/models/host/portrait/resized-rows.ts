import { taps } from "../../runtime/resample.ts";

/** Rows of bytes, from top to bottom. */
export type Bytes = { data: Uint8Array; width: number; height: number };

/** A picture in another size, row by row. Its values aren't rounded. */
export class ResizedRows {
  #data: Uint8Array;
  #rowLength: number;
  #across: ReturnType<typeof taps>;
  #down: ReturnType<typeof taps>;
  #channels: number;
  /** What the wanted row is in the picture's own width. */
  #row: Float64Array;

  constructor(
    { data, width, height }: Bytes,
    channels: number,
    newWidth: number,
    newHeight: number,
  ) {
    this.#data = data;
    this.#channels = channels;
    this.#rowLength = width * channels;
    this.#row = new Float64Array(this.#rowLength);
    this.#across = taps(newWidth, width);
    this.#down = taps(newHeight, height);
  }

  moveTo(y: number) {
    const row = this.#row;
    const data = this.#data;
    const top = (this.#down.a[y] as number) * this.#rowLength;
    const bottom = (this.#down.b[y] as number) * this.#rowLength;
    const share = this.#down.w[y] as number;
    for (let at = 0; at < row.length; at++) {
      const above = data[top + at] as number;
      row[at] = above + ((data[bottom + at] as number) - above) * share;
    }
  }

  /** From 0 to 255. */
  at(x: number, channel: number): number {
    const { a, b, w } = this.#across;
    const left = this.#row[(a[x] as number) * this.#channels + channel] as number;
    const right = this.#row[(b[x] as number) * this.#channels + channel] as number;
    return left + (right - left) * (w[x] as number);
  }
}
