/*
 * Checks the conversion from decibels to gain, the three fade curves and the function that
 * multiplies a segment's fades and splices, each against worked numbers within a small tolerance.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { dbToGain, fadeShape, segmentFadeFn } from "./clip-gain.ts";

/**
 * A missing value becomes NaN, which fails the comparison instead of passing as 0.
 */
const near = (value: number | undefined, expected: number) =>
  assert.ok(Math.abs((value ?? Number.NaN) - expected) < 1e-6, `${value} is not ${expected}`);

test("a level becomes a gain, and silence at the bottom", () => {
  for (const [db, gain] of [
    [-75, 0],
    [-60, 0],
    [-59.9, 0.0010116],
    [-20, 0.1],
    [0, 1],
    [20, 10],
  ]) {
    near(dbToGain(db as number), gain as number);
  }
});

test("each curve runs from 0 to 1 in its own shape", () => {
  // The outer two lie beyond the fade and must be held at 0 and 1.
  const at = [-0.5, 0.25, 0.5, 0.75, 1.7];
  const shapes = {
    smooth: [0, 0.15625, 0.5, 0.84375, 1],
    linear: [0, 0.25, 0.5, 0.75, 1],
    log: [0, 0.058526, 0.182426, 0.444721, 1],
  } as const;
  for (const curve of ["smooth", "linear", "log"] as const) {
    for (const [i, part] of at.entries()) near(fadeShape(part, curve), shapes[curve][i] as number);
  }
});

type Segment = Parameters<typeof segmentFadeFn>;
/**
 * A splice takes at most half the segment: 0.04 s leaves 0.02 s, so 0.01 s is halfway, at 0.5.
 * Under the log fade, 0.0024117 times the splice's 0.5 gives 0.0012058.
 */
const gains: [string, Segment, number, number | undefined][] = [
  ["nothing to fade", [{ audioFadeInSec: 0 }, 2, false, false], 0, undefined],
  ["both ends spliced in 0.04 s", [{}, 0.04, true, true], 0.01, 0.5],
  [
    "a splice stays smooth under a log fade",
    [{ audioFadeInSec: 1, audioFadeCurve: "log" }, 2, true, false],
    0.015,
    0.0012058,
  ],
  [
    "a fade out counts from the end",
    [{ audioFadeOutSec: 0.5, audioFadeCurve: "linear" }, 2, false, false],
    1.75,
    0.5,
  ],
  ["a segment without length", [{}, 0, true, true], 0, 1],
];
for (const [name, segment, sec, gain] of gains) {
  test(name, () => {
    const fade = segmentFadeFn(...segment);
    if (gain === undefined) assert.equal(fade, undefined);
    else near(fade?.(sec), gain);
  });
}
