import { taps } from "../../runtime/resample.ts";
import { type Bytes, between, ResizedRows } from "./resized-rows.ts";

/**
 * Pictures of a part of a frame, without what surrounds it: RGBA bytes with every colour multiplied by
 * its weight, which is the fourth value.
 */

const PORTRAIT_MAX_RADIUS = 32;
/** Two values go into one number: the second is multiplied by this. */
const SECOND = 2 ** 26;
/** Taps are whole numbers, so that the two stay apart. */
const TAP_SCALE = 2 ** 18;

/** Where something is looked at, in shares of the picture's sides. */
export type Area = { left: number; top: number; right: number; bottom: number };
export const EVERYWHERE: Area = { left: 0, top: 0, right: 1, bottom: 1 };
type Sides = [width: number, height: number];
type Stretch = [from: number, to: number];

/** The places of a line of `length` that are needed for a stretch of the picture, and some more. */
function placesOf(from: number, to: number, length: number): Stretch {
  return [Math.max(0, Math.floor(from * length) - 3), Math.min(length, Math.ceil(to * length) + 3)];
}

/** A frame in a smaller size, in which every point counts as much as `weigh` says of its parts. */
export function downWeighted(
  { data: from, width: fullWidth, height: fullHeight }: Bytes,
  [width, height]: Sides,
  parts: Bytes,
  weigh: (parts: Float32Array, left: number, right: number, share: number) => number,
  { left, top, right, bottom }: Area,
): Bytes {
  const data = new Uint8Array(width * height * 4);
  const partRows = new ResizedRows(parts, width, height);
  const across = taps(width, fullWidth);
  const rows = taps(height, fullHeight);
  const [fromX, toX] = placesOf(left, right, width);
  const [fromY, toY] = placesOf(top, bottom, height);
  for (let y = fromY; y < toY; y++) {
    const row = partRows.at(y);
    const { a, b, w } = partRows.across;
    const above = (rows.a[y] as number) * fullWidth;
    const below = (rows.b[y] as number) * fullWidth;
    const low = rows.w[y] as number;
    for (let x = fromX; x < toX; x++) {
      const weight = weigh(row, (a[x] as number) * 4, (b[x] as number) * 4, w[x] as number);
      if (weight === 0) continue;
      const far = across.w[x] as number;
      const topLeft = (above + (across.a[x] as number)) * 4;
      const topRight = (above + (across.b[x] as number)) * 4;
      const lowLeft = (below + (across.a[x] as number)) * 4;
      const lowRight = (below + (across.b[x] as number)) * 4;
      const at = (y * width + x) * 4;
      for (let channel = 0; channel < 3; channel++) {
        const upper = betweenBytes(from, topLeft + channel, topRight + channel, far);
        const lower = betweenBytes(from, lowLeft + channel, lowRight + channel, far);
        data[at + channel] = (upper + (lower - upper) * low) * weight + 0.5;
      }
      data[at + 3] = weight * 255 + 0.5;
    }
  }
  return { data, width, height };
}

/** Reading both kinds of numbers in one function would make it slower for both. */
function betweenBytes(row: Uint8Array, left: number, right: number, share: number): number {
  const value = row[left] as number;
  return value + ((row[right] as number) - value) * share;
}

/** A picture in a smaller size. */
export function down(picture: Bytes, [width, height]: Sides): Bytes {
  const data = new Uint8Array(width * height * 4);
  const rows = new ResizedRows(picture, width, height);
  const { a, b, w } = rows.across;
  for (let y = 0, at = 0; y < height; y++) {
    const row = rows.at(y);
    for (let x = 0; x < width; x++) {
      const left = (a[x] as number) * 4;
      const right = (b[x] as number) * 4;
      const share = w[x] as number;
      for (let channel = 0; channel < 4; channel++) {
        data[at++] = between(row, left + channel, right + channel, share) + 0.5;
      }
    }
  }
  return { data, width, height };
}

/** The picture blurred by `sigma` points. It is right in the area only, and may be the same one. */
export function gauss(picture: Bytes, sigma: number, { left, top, right, bottom }: Area): Bytes {
  if (sigma < 0.3) return picture;
  const kernel = gaussianTaps(sigma);
  const columns = placesOf(left, right, picture.width);
  const rows = placesOf(top, bottom, picture.height);
  return blurAcross(blurAcross(picture, kernel, columns, rows), kernel, rows, columns);
}

/** The middle one and those to one of its sides. */
function gaussianTaps(sigma: number): Float64Array {
  const radius = Math.min(PORTRAIT_MAX_RADIUS, Math.ceil(3 * sigma));
  const shares = Float64Array.from({ length: radius + 1 }, (_, at) =>
    Math.exp((-at * at) / (2 * sigma * sigma)),
  );
  const sum = shares.reduce((all, tap, at) => all + (at === 0 ? tap : 2 * tap), 0);
  return shares.map((tap) => Math.round((tap / sum) * TAP_SCALE));
}

/** Blurs along the rows and lays the picture on its side, so that doing it twice blurs both ways. */
function blurAcross(
  { data, width, height }: Bytes,
  kernel: Float64Array,
  [left, right]: Stretch,
  [top, bottom]: Stretch,
): Bytes {
  const points = new Uint32Array(data.buffer);
  const turned = new Uint32Array(points.length);
  const radius = kernel.length - 1;
  const middle = kernel[0] as number;
  /** A row whose first and last points are repeated as far as the blur reaches. */
  const row = new Float64Array((width + 2 * radius) * 2);
  for (let y = top; y < bottom; y++) {
    for (let at = 0; at < row.length; at += 2) {
      const x = Math.min(width - 1, Math.max(0, at / 2 - radius));
      const point = points[y * width + x] as number;
      row[at] = (point & 255) + ((point >> 8) & 255) * SECOND;
      row[at + 1] = ((point >> 16) & 255) + (point >>> 24) * SECOND;
    }
    for (let x = left; x < right; x++) {
      const at = (x + radius) * 2;
      let first = (row[at] as number) * middle;
      let last = (row[at + 1] as number) * middle;
      for (let step = 1, a = at - 2, b = at + 2; step <= radius; step++, a -= 2, b += 2) {
        const tap = kernel[step] as number;
        first += ((row[a] as number) + (row[b] as number)) * tap;
        last += ((row[a + 1] as number) + (row[b + 1] as number)) * tap;
      }
      turned[x * height + y] = twoBytes(first) | (twoBytes(last) << 16);
    }
  }
  return { data: new Uint8Array(turned.buffer), width: height, height: width };
}

/** The two values of a blurred number. */
function twoBytes(sums: number): number {
  const second = Math.floor(sums / SECOND);
  return roundedByte(sums - second * SECOND) | (roundedByte(second) << 8);
}

const roundedByte = (sum: number) => Math.floor(sum / TAP_SCALE + 0.5);

/** The weight, of 255, up to which next to nothing is known of a colour. */
export const UNKNOWN = 0.02 * 255;
