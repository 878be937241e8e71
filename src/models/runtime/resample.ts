/** For each place of a line: the two places it lies between in another, and the second's share. */
export type Taps = { a: Int32Array; b: Int32Array; w: Float32Array };

const MAX_TAPS_CACHE = 32;
const tapsCache = new Map<string, Taps>();

/** How a line of `from` samples is spread over `to` of them. */
export function taps(to: number, from: number): Taps {
  const key = `${to}:${from}`;
  const found = tapsCache.get(key) ?? makeTaps(to, from);
  tapsCache.delete(key);
  tapsCache.set(key, found);
  for (const oldest of tapsCache.keys()) {
    if (tapsCache.size <= MAX_TAPS_CACHE) break;
    tapsCache.delete(oldest);
  }
  return found;
}

function makeTaps(to: number, from: number): Taps {
  const made = { a: new Int32Array(to), b: new Int32Array(to), w: new Float32Array(to) };
  for (let at = 0; at < to; at++) {
    const place = Math.min(from - 1, Math.max(0, ((at + 0.5) * from) / to - 0.5));
    const a = Math.floor(place);
    made.a[at] = a;
    made.b[at] = Math.min(from - 1, a + 1);
    made.w[at] = place - a;
  }
  return made;
}

/** Gives every cell of a square the colour that an RGBA picture has there, from 0 to 255. */
export function eachCell(
  rgba: Uint8Array,
  width: number,
  height: number,
  side: number,
  take: (cell: number, red: number, green: number, blue: number) => void,
) {
  resizeRgb(rgba, width, height, side, side, take);
}

/** Gives every point of an RGBA picture in another size its colour, from 0 to 255 and not rounded. */
export function resizeRgb(
  rgba: Uint8Array,
  width: number,
  height: number,
  newWidth: number,
  newHeight: number,
  put: (index: number, red: number, green: number, blue: number) => void,
) {
  const across = taps(newWidth, width);
  const down = taps(newHeight, height);
  for (let y = 0; y < newHeight; y++) {
    const top = (down.a[y] as number) * width;
    const bottom = (down.b[y] as number) * width;
    const low = down.w[y] as number;
    for (let x = 0; x < newWidth; x++) {
      const left = across.a[x] as number;
      const right = across.b[x] as number;
      const far = across.w[x] as number;
      const corners = [top + left, top + right, bottom + left, bottom + right] as const;
      const [a, b, c, d] = corners;
      const colour = (channel: number) => {
        const above = mix(rgba[a * 4 + channel] as number, rgba[b * 4 + channel] as number, far);
        const below = mix(rgba[c * 4 + channel] as number, rgba[d * 4 + channel] as number, far);
        return mix(above, below, low);
      };
      put(y * newWidth + x, colour(0), colour(1), colour(2));
    }
  }
}

/** Spreads a square of shares from 0 to 1 over a picture, as bytes. */
export function spreadShares(
  shares: Float32Array,
  side: number,
  width: number,
  height: number,
): Uint8Array<ArrayBuffer> {
  const { a, b, w } = taps(width, side);
  const down = taps(height, side);
  const bytes = new Uint8Array(width * height);
  const row = new Float64Array(side);
  let at = 0;
  for (let y = 0; y < height; y++) {
    const top = (down.a[y] as number) * side;
    const bottom = (down.b[y] as number) * side;
    const low = down.w[y] as number;
    for (let x = 0; x < side; x++) {
      row[x] = mix(shares[top + x] as number, shares[bottom + x] as number, low) * 255 + 0.5;
    }
    for (let x = 0; x < width; x++) {
      const left = row[a[x] as number] as number;
      const right = row[b[x] as number] as number;
      bytes[at++] = mix(left, right, w[x] as number) | 0;
    }
  }
  return bytes;
}

const mix = (from: number, to: number, share: number) => from + (to - from) * share;
