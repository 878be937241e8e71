const MEAN = [0.485, 0.456, 0.406];
const DEVIATION = [0.229, 0.224, 0.225];
/** Each byte as the network wants it, for red, green and blue. */
const LEVELS = MEAN.map((mean, channel) =>
  Float32Array.from({ length: 256 }, (_, byte) => (byte / 255 - mean) / (DEVIATION[channel] ?? 1)),
) as [Float32Array, Float32Array, Float32Array];

/** Writes an RGBA picture as all its reds, then its greens, then its blues. */
export function toPlanes(rgba: Uint8Array, planes: Float32Array) {
  const [reds, greens, blues] = LEVELS;
  const pixels = planes.length / 3;
  for (let pixel = 0, at = 0; pixel < pixels; pixel++, at += 4) {
    planes[pixel] = reds[rgba[at] as number] as number;
    planes[pixels + pixel] = greens[rgba[at + 1] as number] as number;
    planes[2 * pixels + pixel] = blues[rgba[at + 2] as number] as number;
  }
}

/** Adds its own number to each of several planes. */
export function addToPlanes(planes: Float32Array, added: Float32Array, sums: Float32Array) {
  const cells = planes.length / added.length;
  for (let plane = 0, at = 0; plane < added.length; plane++) {
    const number = added[plane] as number;
    for (const end = at + cells; at < end; at++) sums[at] = (planes[at] as number) + number;
  }
}

const TILE = 8;

/** Turns rows into columns. Both counts are multiples of 8. */
export function transpose(
  from: Float32Array,
  rows: number,
  columns: number,
  to: Float32Array,
): Float32Array {
  // In tiles, both sides stay within the processor's nearest memory.
  for (let top = 0; top < rows; top += TILE) {
    for (let left = 0; left < columns; left += TILE) {
      for (let row = top; row < top + TILE; row++) {
        for (let column = left; column < left + TILE; column++) {
          to[column * rows + row] = from[row * columns + column] as number;
        }
      }
    }
  }
  return to;
}
