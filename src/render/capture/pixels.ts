import type { CapturedImage } from "../../platform/painting/picture.ts";

const IS_LITTLE_ENDIAN = new Uint8Array(new Uint32Array([1]).buffer)[0] === 1;

/** The straight colour for alpha × 256 + premultiplied colour. */
const UNPREMUL = new Uint8Array(65_536);
for (let alpha = 1; alpha < 255; alpha++) {
  for (let colour = 0; colour < 256; colour++) {
    const straight = Math.floor((510 * colour + alpha) / (2 * alpha));
    UNPREMUL[alpha * 256 + colour] = Math.min(255, straight);
  }
}

/** Read as a word, a source pixel is alpha, red, green, blue from the top; a result has red and blue changed. */
function straightWord(word: number): number {
  const alpha = word >>> 24;
  if (alpha === 0) return 0;
  const red = (word >>> 16) & 255;
  const green = (word >>> 8) & 255;
  const blue = word & 255;
  if (alpha === 255) return (word & 0xff00ff00) | (blue << 16) | red;
  const row = alpha << 8;
  const low = (UNPREMUL[row | red] as number) | ((UNPREMUL[row | green] as number) << 8);
  return low | ((UNPREMUL[row | blue] as number) << 16) | (alpha << 24);
}

function writeStraight(
  into: Uint8Array,
  at: number,
  { blue, green, red, alpha }: { blue: number; green: number; red: number; alpha: number },
) {
  const colours = alpha === 0 ? [0, 0, 0] : [red, green, blue];
  const isMixed = alpha > 0 && alpha < 255;
  for (const [i, colour] of colours.entries()) {
    into[at + i] = isMixed ? (UNPREMUL[alpha * 256 + colour] as number) : colour;
  }
  into[at + 3] = alpha;
}

/** Whole words are faster, where the bytes lie so that they can be read as such. */
function wordsOf(bytes: Uint8Array): Uint32Array | null {
  if (!IS_LITTLE_ENDIAN || bytes.byteOffset % 4 !== 0) return null;
  return new Uint32Array(bytes.buffer, bytes.byteOffset, bytes.length >> 2);
}

/** Turns premultiplied BGRA into straight RGBA. The target may be the source itself. */
export function bgraToRgba(source: Uint8Array, target?: Uint8Array): Uint8Array {
  const pixels = source.length >> 2;
  const into = target ?? new Uint8Array(pixels * 4);
  const from = wordsOf(source);
  const to = wordsOf(into);
  if (from && to) {
    convertWords(from, to, pixels);
    return into;
  }
  for (let at = 0; at < pixels * 4; at += 4) {
    const [blue = 0, green = 0, red = 0, alpha = 0] = source.subarray(at, at + 4);
    writeStraight(into, at, { blue, green, red, alpha });
  }
  return into;
}

function convertWords(from: Uint32Array, to: Uint32Array, pixels: number) {
  const isInPlace = from.buffer === to.buffer && from.byteOffset === to.byteOffset;
  let at = 0;
  while (at + 8 <= pixels) {
    const end = endOfNothing(from, at, pixels);
    if (end > at) {
      if (!isInPlace) to.fill(0, at, end);
      at = end;
    } else {
      for (const blockEnd = at + 8; at < blockEnd; at++) to[at] = straightWord(from[at] as number);
    }
  }
  for (; at < pixels; at++) to[at] = straightWord(from[at] as number);
}

/** Overlays are mostly empty: where the next eight pixels begin that aren't. */
function endOfNothing(from: Uint32Array, start: number, pixels: number): number {
  let at = start;
  for (; at + 8 <= pixels; at += 8) {
    const first = (from[at] as number) | (from[at + 1] as number) | (from[at + 2] as number);
    const second = (from[at + 3] as number) | (from[at + 4] as number) | (from[at + 5] as number);
    if (first | second | (from[at + 6] as number) | (from[at + 7] as number)) break;
  }
  return at;
}

/**
 * Makes a picture of half the width and height. The target may be the first quarter of the source: no
 * pixel is written before all that it covers have been read.
 */
export function downsample2xBgraToRgba(
  source: Uint8Array,
  width: number,
  height: number,
  target?: Uint8Array,
): Uint8Array {
  const into = target?.length === width * height * 4 ? target : new Uint8Array(width * height * 4);
  const from = wordsOf(source);
  const to = wordsOf(into);
  if (from && to) halveWords(from, to, width, height);
  else halveBytes(source, into, width, height);
  return into;
}

function halveWords(from: Uint32Array, to: Uint32Array, width: number, height: number) {
  const row = width * 2;
  for (let y = 0; y < height; y++) {
    let above = y * 2 * row;
    let at = y * width;
    const end = at + width;
    while (at < end) {
      if (at + 4 <= end && isEmptyBlock(from, above, row)) {
        to.fill(0, at, at + 4);
        at += 4;
        above += 8;
        continue;
      }
      const blockEnd = Math.min(at + 4, end);
      for (; at < blockEnd; at++, above += 2) {
        const a = from[above] as number;
        const b = from[above + 1] as number;
        const c = from[above + row] as number;
        const d = from[above + row + 1] as number;
        to[at] = straightWord(a === b && b === c && c === d ? a : meanWord(a, b, c, d));
      }
    }
  }
}

/** Whether there is nothing under four pixels of the result. */
function isEmptyBlock(from: Uint32Array, above: number, row: number): boolean {
  for (let i = above; i < above + 8; i++) {
    if (from[i] !== 0 || from[i + row] !== 0) return false;
  }
  return true;
}

/** Means of two bytes at a time, each with 16 bits of room. */
function meanWord(a: number, b: number, c: number, d: number): number {
  const PAIR = 0x00ff00ff;
  const even = (a & PAIR) + (b & PAIR) + (c & PAIR) + (d & PAIR) + 0x00020002;
  const odd =
    ((a >>> 8) & PAIR) + ((b >>> 8) & PAIR) + ((c >>> 8) & PAIR) + ((d >>> 8) & PAIR) + 0x00020002;
  return (((odd >>> 2) & PAIR) << 8) | ((even >>> 2) & PAIR);
}

function halveBytes(source: Uint8Array, into: Uint8Array, width: number, height: number) {
  const row = width * 8;
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const above = y * 2 * row + x * 8;
      const mean = (channel: number) => {
        const at = above + channel;
        const upper = (source[at] as number) + (source[at + 4] as number);
        const lower = (source[at + row] as number) + (source[at + row + 4] as number);
        return (upper + lower + 2) >> 2;
      };
      const pixel = { blue: mean(0), green: mean(1), red: mean(2), alpha: mean(3) };
      writeStraight(into, (y * width + x) * 4, pixel);
    }
  }
}

/** Whether an image has come out at twice the asked width and height, as on fine displays. */
export function isExact2xBitmap(
  { size }: Pick<CapturedImage, "size">,
  bitmap: Uint8Array,
  width: number,
  height: number,
): boolean {
  if (bitmap.length !== width * height * 16) return false;
  return (
    !size ||
    (size.width === width * 2 && size.height === height * 2) ||
    (size.width === width && size.height === height)
  );
}

/** The straight RGBA of an image at exactly the asked size. */
export async function normalizeBitmapToRgba(
  image: CapturedImage,
  width: number,
  height: number,
): Promise<Uint8Array> {
  const expected = width * height * 4;
  for (const scale of ["one to one", "own scale"] as const) {
    const bitmap = image.pixels(scale);
    if (bitmap.length === expected) return bgraToRgba(bitmap, bitmap);
    if (isExact2xBitmap(image, bitmap, width, height)) {
      return downsample2xBgraToRgba(bitmap, width, height);
    }
  }
  const resized = await image.resized(width, height);
  let bitmap = resized.pixels("one to one");
  if (bitmap.length !== expected) bitmap = resized.pixels("own scale");
  if (bitmap.length !== expected) {
    const sizes = `expected ${expected} bytes for ${width}x${height}, got ${bitmap.length}`;
    throw new Error(`overlay capture pixel size mismatch: ${sizes}`);
  }
  return bgraToRgba(bitmap, bitmap);
}

/** The same for frames that nobody keeps: one of twice the size stays in its own memory. */
export async function normalizeCodeStageBitmapToRgba(
  image: CapturedImage,
  width: number,
  height: number,
): Promise<Uint8Array> {
  const bitmap = image.pixels("one to one");
  const expected = width * height * 4;
  if (bitmap.length === expected) return bgraToRgba(bitmap, bitmap);
  return isExact2xBitmap(image, bitmap, width, height)
    ? downsample2xBgraToRgba(bitmap, width, height, bitmap.subarray(0, expected))
    : normalizeBitmapToRgba(image, width, height);
}
