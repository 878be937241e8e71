/** For each place of a line: the two places it lies between in another, and the second's share. */
export type Taps = { a: Int32Array; b: Int32Array; w: Float32Array };

const MAX_KEPT = 32;
const kept = new Map<string, Taps>();

/** How a line of `from` samples is spread over `to` of them. */
export function taps(to: number, from: number): Taps {
  const key = `${to}:${from}`;
  const found = kept.get(key) ?? makeTaps(to, from);
  kept.delete(key);
  kept.set(key, found);
  for (const oldest of kept.keys()) {
    if (kept.size <= MAX_KEPT) break;
    kept.delete(oldest);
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
  const across = taps(side, width);
  const down = taps(side, height);
  for (let y = 0; y < side; y++) {
    const top = at(down.a, y) * width;
    const bottom = at(down.b, y) * width;
    const low = at(down.w, y);
    for (let x = 0; x < side; x++) {
      const left = at(across.a, x);
      const right = at(across.b, x);
      const far = at(across.w, x);
      const colour = (channel: number) => {
        const above = mix(
          at(rgba, (top + left) * 4 + channel),
          at(rgba, (top + right) * 4 + channel),
          far,
        );
        const below = mix(
          at(rgba, (bottom + left) * 4 + channel),
          at(rgba, (bottom + right) * 4 + channel),
          far,
        );
        return mix(above, below, low);
      };
      take(y * side + x, colour(0), colour(1), colour(2));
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
  const across = taps(width, side);
  const down = taps(height, side);
  const bytes = new Uint8Array(width * height);
  const row = new Float32Array(side);
  for (let y = 0; y < height; y++) {
    const top = at(down.a, y) * side;
    const bottom = at(down.b, y) * side;
    const low = at(down.w, y);
    for (let x = 0; x < side; x++) row[x] = mix(at(shares, top + x), at(shares, bottom + x), low);
    const start = y * width;
    for (let x = 0; x < width; x++) {
      const share = mix(at(row, at(across.a, x)), at(row, at(across.b, x)), at(across.w, x));
      bytes[start + x] = share * 255 + 0.5;
    }
  }
  return bytes;
}

const mix = (from: number, to: number, share: number) => from + (to - from) * share;
/** For places that are known to be there. */
const at = (numbers: ArrayLike<number>, place: number) => numbers[place] as number;
