import { type Bytes, ResizedRows } from "./resized-rows.ts";

/**
 * Pictures of a part of a frame, without what surrounds it: RGBA bytes with every colour multiplied by
 * its weight, which is the fourth value.
 */

const MAX_RADIUS = 32;

/** Where something is looked at, in shares of the picture's sides. */
export type Area = { left: number; top: number; right: number; bottom: number };
export const EVERYWHERE: Area = { left: 0, top: 0, right: 1, bottom: 1 };

/** The places of a line of `length` that are needed for a stretch of the picture, and some more. */
function placesOf(from: number, to: number, length: number): [number, number] {
  return [Math.max(0, Math.floor(from * length) - 3), Math.min(length, Math.ceil(to * length) + 3)];
}

/** A frame in a smaller size, in which every point counts as much as `weigh` says. */
export function weighted(
  frame: Bytes,
  [width, height]: [number, number],
  parts: Bytes,
  weigh: (parts: ResizedRows, x: number) => number,
  { left, top, right, bottom }: Area,
): Bytes {
  const data = new Uint8Array(width * height * 4);
  const colours = new ResizedRows(frame, 4, width, height);
  const shares = new ResizedRows(parts, 4, width, height);
  const [fromX, toX] = placesOf(left, right, width);
  const [fromY, toY] = placesOf(top, bottom, height);
  for (let y = fromY; y < toY; y++) {
    colours.moveTo(y);
    shares.moveTo(y);
    for (let x = fromX; x < toX; x++) {
      const weight = weigh(shares, x);
      if (weight === 0) continue;
      const at = (y * width + x) * 4;
      data[at] = colours.at(x, 0) * weight + 0.5;
      data[at + 1] = colours.at(x, 1) * weight + 0.5;
      data[at + 2] = colours.at(x, 2) * weight + 0.5;
      data[at + 3] = weight * 255 + 0.5;
    }
  }
  return { data, width, height };
}

export function resized(picture: Bytes, [width, height]: [number, number]): Bytes {
  const data = new Uint8Array(width * height * 4);
  const rows = new ResizedRows(picture, 4, width, height);
  for (let y = 0, at = 0; y < height; y++) {
    rows.moveTo(y);
    for (let x = 0; x < width; x++) {
      for (let channel = 0; channel < 4; channel++) data[at++] = rows.at(x, channel) + 0.5;
    }
  }
  return { data, width, height };
}

/** The picture blurred by `sigma` points. It is right in the area only, and may be the same one. */
export function blurred(picture: Bytes, sigma: number, { left, top, right, bottom }: Area): Bytes {
  if (sigma < 0.3) return picture;
  const taps = gaussianTaps(sigma);
  const columns = placesOf(left, right, picture.width);
  const rows = placesOf(top, bottom, picture.height);
  return blurAcross(blurAcross(picture, taps, columns, rows), taps, rows, columns);
}

/** The middle one and those to one of its sides. */
function gaussianTaps(sigma: number): Float32Array {
  const radius = Math.min(MAX_RADIUS, Math.ceil(3 * sigma));
  const taps = Float32Array.from({ length: radius + 1 }, (_, at) =>
    Math.exp((-at * at) / (2 * sigma * sigma)),
  );
  const sum = taps.reduce((all, tap, at) => all + (at === 0 ? tap : 2 * tap), 0);
  return taps.map((tap) => tap / sum);
}

/** Blurs along the rows and lays the picture on its side, so that doing it twice blurs both ways. */
function blurAcross(
  { data, width, height }: Bytes,
  taps: Float32Array,
  [left, right]: [number, number],
  [top, bottom]: [number, number],
): Bytes {
  const turned = new Uint8Array(data.length);
  const radius = taps.length - 1;
  const middle = taps[0] as number;
  /** A row whose first and last points are repeated as far as the blur reaches. */
  const row = new Float64Array((width + 2 * radius) * 4);
  for (let y = top; y < bottom; y++) {
    const start = y * width * 4;
    for (let at = 0; at < row.length; at++) {
      const x = Math.min(width - 1, Math.max(0, (at >> 2) - radius));
      row[at] = data[start + x * 4 + (at & 3)] as number;
    }
    for (let x = left; x < right; x++) {
      const at = (x + radius) * 4;
      let red = (row[at] as number) * middle;
      let green = (row[at + 1] as number) * middle;
      let blue = (row[at + 2] as number) * middle;
      let weight = (row[at + 3] as number) * middle;
      for (let step = 1, a = at - 4, b = at + 4; step <= radius; step++, a -= 4, b += 4) {
        const tap = taps[step] as number;
        red += ((row[a] as number) + (row[b] as number)) * tap;
        green += ((row[a + 1] as number) + (row[b + 1] as number)) * tap;
        blue += ((row[a + 2] as number) + (row[b + 2] as number)) * tap;
        weight += ((row[a + 3] as number) + (row[b + 3] as number)) * tap;
      }
      const to = (x * height + y) * 4;
      turned[to] = red + 0.5;
      turned[to + 1] = green + 0.5;
      turned[to + 2] = blue + 0.5;
      turned[to + 3] = weight + 0.5;
    }
  }
  return { data: turned, width: height, height: width };
}

/** Such a picture at the size of the frame, with its colours as they were before they were weighed. */
export class WeightedRows extends ResizedRows {
  constructor(picture: Bytes, width: number, height: number) {
    super(picture, 4, width, height);
  }

  /** The colour from 0 to 1, or another where next to nothing is known of it. */
  read(x: number, colour: Float64Array, otherwise: Float64Array) {
    const weight = this.at(x, 3);
    const isKnown = weight / 255 > 0.02;
    for (let channel = 0; channel < 3; channel++) {
      colour[channel] = isKnown ? this.at(x, channel) / weight : (otherwise[channel] as number);
    }
  }
}
