/*
 * Holds the fast transforms against the defining sum, computed term by term, and then checks that
 * going back restores the input. The transforms don't scale, so a round trip returns the input
 * times its length, which the tests account for. Inputs are fixed, patternless numbers, so a
 * failure can be repeated.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { Bluestein } from "./bluestein.ts";
import { Fft, RealFft } from "./fft.ts";

/** The sum that a transform stands for, as it is written. */
function plainly(re: Float64Array, im: Float64Array, sign: 1 | -1) {
  const bin = (k: number, part: (x: number, y: number, angle: number) => number) =>
    re.reduce(
      (sum, x, j) => sum + part(x, im[j] ?? 0, (sign * 2 * Math.PI * j * k) / re.length),
      0,
    );
  return {
    re: re.map((_, k) => bin(k, (x, y, angle) => x * Math.cos(angle) - y * Math.sin(angle))),
    im: re.map((_, k) => bin(k, (x, y, angle) => x * Math.sin(angle) + y * Math.cos(angle))),
  };
}

/**
 * Only the places of `actual` are compared, so `expected` may be longer. If it is shorter, the
 * missing value becomes NaN and the check fails.
 */
function assertClose(actual: Iterable<number>, expected: Iterable<number>) {
  const wanted = [...expected];
  for (const [at, value] of [...actual].entries()) {
    assert.ok(
      Math.abs(value - (wanted[at] ?? Number.NaN)) < 1e-9,
      `${at}: ${value}, ${wanted[at]}`,
    );
  }
}

/** Numbers without a pattern, the same each time. */
const noise = (length: number, seed: number) =>
  Float64Array.from({ length }, (_, at) => Math.sin((at + seed) ** 2 * 12.9898));

// Size 2 runs only the pairs, 4 adds the pass over fours, 8 is the first to use a stored stage,
// and 64 goes through four of them.
for (const size of [2, 4, 8, 64]) {
  test(`${size} complex values`, () => {
    const fft = new Fft(size);
    for (const sign of [1, -1] as const) {
      const [re, im] = [noise(size, 1), noise(size, 2)];
      // Must come before the transform, which overwrites its input.
      const expected = plainly(re, im, sign);
      fft.transform(re, im, sign === 1);
      assertClose(re, expected.re);
      assertClose(im, expected.im);
    }
  });
}

// 30 and 960 are fifteen times a power of two, the others are not.
for (const size of [2, 15, 30, 100, 960]) {
  test(`${size} complex values, there and back`, () => {
    const transform = new Bluestein(size);
    const [re, im] = [noise(size, 1), noise(size, 2)];
    const [fromRe, fromIm] = [re.slice(), im.slice()];
    const expected = plainly(re, im, -1);
    transform.transform(re, im);
    assertClose(re, expected.re);
    assertClose(im, expected.im);
    // Exchanging the arrays makes this the inverse, and the results still land with real parts in
    // `re` and imaginary ones in `im`.
    transform.transform(im, re);
    for (const [back, from] of [
      [re, fromRe],
      [im, fromIm],
    ] as const) {
      assertClose(
        back.map((value) => value / size),
        from,
      );
    }
  });
}

for (const size of [4, 8, 128]) {
  test(`${size} real values, there and back`, () => {
    const fft = new RealFft(size);
    const input = noise(size, 3);
    // Has all `size` bins, of which the first size / 2 + 1 are compared; for real input the others
    // only mirror them.
    const expected = plainly(input, new Float64Array(size), -1);
    const [re, im] = [new Float64Array(size / 2 + 1), new Float64Array(size / 2 + 1)];
    fft.forward(input, re, im);
    assertClose(re, expected.re);
    assertClose(im, expected.im);
    const back = new Float64Array(size);
    fft.inverse(re, im, back);
    assertClose(
      back,
      input.map((value) => value * size),
    );
  });
}

test("sizes that can't be halved to the end are refused", () => {
  assert.throws(() => new Fft(6), /^Error: the transform size must be a power of two$/);
  // 2 is a power of two, but its half would be a transform of one value, which `Fft` refuses.
  assert.throws(() => new RealFft(2), /^Error: the transform size must be a power of two >= 4$/);
});
