/*
 * Checks the arithmetic of finding cuts on plain numbers, without ffmpeg: which changes are kept,
 * how colours are compared, and how frame times are read and spaced.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { consolidateSceneCuts, hsvFrameScore, rgbaToHsv } from "./scene-cut-detector.ts";
import { showinfoTime, typicalGap } from "./shot-cuts.ts";

type Changes = [timestamp: number, score: number][];
/**
 * Changes up to 1.5 intervals apart form a run, in which a cut needs 1.8 times the mean of its
 * neighbours. So 60 beside 30 stays (54 is enough), but 60 beside 60 doesn't. At 2 s, 2 and 5 are
 * just within the 3 s allowed, while 9 stands alone and is kept.
 */
const changes: [what: string, intervalSec: number, found: Changes, cuts: number[]][] = [
  [
    "the clearly greater of two",
    0.2,
    [
      [1.2, 30],
      [1, 60],
    ],
    [1],
  ],
  [
    "neither of two as great",
    0.2,
    [
      [1, 60],
      [1.2, 60],
    ],
    [],
  ],
  [
    "the peak of a run",
    0.2,
    [
      [1, 40],
      [1.2, 100],
      [1.4, 40],
    ],
    [1.2],
  ],
  [
    "no second cut within half a second",
    0.2,
    [
      [1, 60],
      [1.4, 60],
      [2, 60],
    ],
    [1, 2],
  ],
  [
    "frames 2 s apart lie beside each other",
    2,
    [
      [2, 40],
      [5, 90],
      [9, 40],
    ],
    [5, 9],
  ],
];
for (const [what, intervalSec, found, cuts] of changes) {
  test(`cuts: ${what}`, () => {
    const candidates = found.map(([timestamp, score]) => ({ timestamp, score }));
    const kept = consolidateSceneCuts(candidates, intervalSec);
    assert.deepEqual(
      kept.map(({ timestamp }) => timestamp),
      cuts,
    );
  });
}

test("colours are compared the short way round the circle", () => {
  const frame = (...rgb: number[]) => rgbaToHsv(Uint8Array.of(...rgb, 255));
  const reds = [frame(255, 0, 0), frame(255, 0, 30)] as const;
  assert.deepEqual(
    reds.map(({ h }) => h[0]),
    [0, 250],
  );
  // Hues 0 and 250 are 6 apart across the end of the circle, not 250; the other two values are
  // equal.
  assert.equal(hsvFrameScore(...reds), 6 / 3);
  assert.deepEqual(frame(0, 100, 200), {
    h: Uint8Array.of(149),
    s: Uint8Array.of(255),
    v: Uint8Array.of(200),
  });
});

/**
 * Only lines that the filter itself wrote count, so the bare last one gives nothing.
 */
const lines: [line: string, time: number | null][] = [
  ["[Parsed_showinfo_2 @ 0x5] n:   0 pts: 3 pts_time:0.6 duration: 1", 0.6],
  ["[Parsed_showinfo_2 @ 0x5] n:   0 pts_time: 1.5e1 pos:3", 15],
  ["[Parsed_showinfo_2 @ 0x5] pts_time:NOPTS", null],
  ["[Parsed_showinfo_2 @ 0x5] config in time_base: 1/5", null],
  ["pts_time:4", null],
];
for (const [line, time] of lines) {
  test(`the time in "${line}"`, () => assert.equal(showinfoTime(line), time));
}

test("the usual step between frames", () => {
  // Of the two gaps 1 and 3 the greater is taken; a gap of 0, or none, gives 1.
  assert.deepEqual([[0, 2, 4, 9], [0, 1, 4], [3, 3], []].map(typicalGap), [2, 3, 1, 1]);
});
