import assert from "node:assert/strict";
import { test } from "node:test";
import type { CapturedImage } from "../../platform/painting/picture.ts";
import {
  bgraToRgba,
  downsample2xBgraToRgba,
  normalizeBitmapToRgba,
  normalizeCodeStageBitmapToRgba,
} from "./pixels.ts";

type Pixel = [blue: number, green: number, red: number, alpha: number];

const bytes = (...pixels: Pixel[]) => Uint8Array.from(pixels.flat());
/** The same bytes where they can't be read as whole words. */
const shifted = (source: Uint8Array) => {
  // The view begins at byte 1, which is no multiple of four, so `wordsOf` gives null and the byte
  // path runs.
  const moved = new Uint8Array(source.length + 1).subarray(1);
  moved.set(source);
  return moved;
};

/**
 * With alpha 2, a blue of 1 becomes floor((510 × 1 + 2) / 4) = 128. With alpha 100, a green of 150
 * would come to 383 and is held at 255. With alpha 0 the colour is dropped.
 */
const colours: [source: Pixel, straight: number[]][] = [
  [
    [9, 8, 7, 0],
    [0, 0, 0, 0],
  ],
  [
    [1, 2, 3, 255],
    [3, 2, 1, 255],
  ],
  [
    [1, 0, 2, 2],
    [255, 0, 128, 2],
  ],
  [
    [0, 1, 3, 3],
    [255, 85, 0, 3],
  ],
  [
    [64, 150, 253, 100],
    [255, 255, 163, 100],
  ],
];
test("every colour, wherever its bytes lie", () => {
  for (const [source, straight] of colours) {
    // Eleven of them are a block of eight and a rest.
    const many = bytes(...Array.from({ length: 11 }, () => source));
    const expected = Uint8Array.from(Array.from({ length: 11 }, () => straight).flat());
    assert.deepEqual(bgraToRgba(many), expected);
    assert.deepEqual(bgraToRgba(shifted(many)), expected);
    // Comes last, as it overwrites `many`.
    assert.deepEqual(bgraToRgba(many, many), expected);
  }
});

test("bytes after the last whole pixel stay as they are", () => {
  // Seven bytes hold one whole pixel. The other three stay because source and target are the same
  // array.
  const source = Uint8Array.from([1, 2, 3, 255, 7, 8, 9]);
  assert.deepEqual([...bgraToRgba(source, source)], [3, 2, 1, 255, 7, 8, 9]);
});

const RED: Pixel = [0, 0, 255, 255];
const WHITE: Pixel = [255, 255, 255, 255];
const NOTHING: Pixel = [0, 0, 0, 0];

test("halved, a transparent neighbour takes no colour", () => {
  const white = bytes(WHITE, NOTHING, NOTHING, NOTHING);
  // The mean alpha is (255 + 2) >> 2 = 64 and so is each colour, which made straight is 255 again:
  // the edge fades but doesn't darken.
  assert.deepEqual([...downsample2xBgraToRgba(white, 1, 1)], [255, 255, 255, 64]);
  const red = bytes(RED, RED, NOTHING, NOTHING);
  assert.deepEqual([...downsample2xBgraToRgba(red, 1, 1)], [255, 0, 0, 128]);
});

test("halving at random gives the same by words, by bytes and in place", () => {
  // A width of seven gives the word path a block of four and a rest of three.
  const [width, height] = [7, 3];
  const source = new Uint8Array(width * height * 16);
  for (let at = 0; at < source.length; at += 4) {
    if (at % 160 < 64) continue; // whole blocks stay empty
    const alpha = (at * 7919) % 256;
    // No colour exceeds its alpha, as premultiplied pixels require.
    source.set([(at * 31) % (alpha + 1), (at * 17) % (alpha + 1), alpha >> 1, alpha], at);
  }
  const expected = downsample2xBgraToRgba(shifted(source), width, height);
  assert.ok(expected.some(Boolean));
  assert.deepEqual(downsample2xBgraToRgba(source, width, height), expected);
  const quarter = source.subarray(0, source.length / 4);
  // The target is the source's own first quarter, so this spoils the source and has to be the last
  // use of it.
  assert.deepEqual(downsample2xBgraToRgba(source, width, height, quarter), expected);
});

function image(small: Uint8Array, fine = small, resized = small): CapturedImage {
  return {
    // Gives copies, because the conversion writes into the bitmap it gets and the cases are used
    // by both functions.
    pixels: (scale) => (scale === "one to one" ? small : fine).slice(),
    resized: async () => image(resized),
  };
}

test("an image of any size becomes one of the asked size", async () => {
  const two = bytes(RED, RED, RED, RED);
  for (const normalize of [normalizeBitmapToRgba, normalizeCodeStageBitmapToRgba]) {
    // In turn: the right size, twice the size, twice the size only at its own scale, and right
    // only after resizing.
    for (const given of [
      image(bytes(RED)),
      image(two),
      image(bytes(RED, RED), two),
      image(bytes(RED, RED), bytes(RED, RED), bytes(RED)),
    ]) {
      assert.deepEqual([...(await normalize(given, 1, 1))], [255, 0, 0, 255]);
    }
    // Two pixels are neither the 4 bytes asked for nor the 16 of a double size, and resizing gives
    // the same two.
    await assert.rejects(normalize(image(bytes(RED, RED)), 1, 1), {
      message: "overlay capture pixel size mismatch: expected 4 bytes for 1x1, got 8",
    });
  }
});
