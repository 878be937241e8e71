/*
 * Checks how sizes are named, how ratio texts are read, and when made media count as having the
 * asked shape.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { checkMadeShape, ratioOfSize, ratioValue } from "./shapes.ts";

/**
 * 1000 by 1012 is 1.2% off a square, within the tolerance of 2%. 1000 by 700 is almost 5% off 3:2,
 * the nearest name, so it is reduced to 10:7.
 */
const sizes: [width: number, height: number, ratio: string][] = [
  [1920, 1080, "16:9"],
  [1000, 1012, "1:1"],
  [1000, 700, "10:7"],
  [2000, 1000, "2:1"],
];
for (const [width, height, ratio] of sizes) {
  test(`${width} by ${height} is ${ratio}`, () => assert.equal(ratioOfSize(width, height), ratio));
}

const texts: [text: unknown, value: number | null][] = [
  [" 3 : 1.5 ", 2],
  ["1440x2560", null],
  ["0:9", null],
  ["9:0", null],
  [9, null],
];
for (const [text, value] of texts) {
  test(`the ratio of '${text}'`, () => assert.equal(ratioValue(text), value));
}

test("one picture of the asked shape is enough, and media without a size pass", () => {
  const [upright, square] = [
    { width: 1080, height: 1920 },
    { width: 1024, height: 1024 },
  ];
  assert.equal(checkMadeShape([square, upright], "9:16"), null);
  assert.equal(checkMadeShape([{}], "9:16"), null);
  // Media without a size are skipped, so the square is the first that can be reported.
  assert.deepEqual(checkMadeShape([{}, square], "9:16"), { made: "1:1", ...square });
});
