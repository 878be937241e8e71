/*
 * Feeds made-up frames of 10 by 10 pixels to the motion analysis and compares what it finds. Most
 * cases are written as a string or a list of greys, which `analyse` turns into flat frames and
 * `found` into short lines with frame numbers. Flat frames change all over or not at all, so a
 * change in part of the picture has its own test. The limits in the expected values follow from 30
 * frames a second.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { MotionAnalysis } from "./motion-analysis.ts";
import { measuredPart, parseRegion } from "./motion-region.ts";

const SIZE = { width: 10, height: 10 };
const FPS = 30;
const GREYS = "b123456789x";

/** A frame for each grey value, or for each sign: digits are greys far apart, "b" is black, "x" white. */
function analyse(frames: string | number[], fps = FPS, from = 0) {
  const analysis = new MotionAnalysis({ ...SIZE, fps, from });
  for (const frame of frames) {
    const grey = typeof frame === "number" ? frame : GREYS.indexOf(frame) * 25;
    // Every fourth byte is the alpha. It stays at 255, so only the grey makes a difference. The
    // sign "2" is grey 50 and "6" is 150, a step of 100.
    analysis.push(new Uint8Array(400).map((_, at) => (at % 4 === 3 ? 255 : grey)));
  }
  return analysis.finish();
}
const times = (frames: string, count: number) => frames.repeat(count);
/** Grey values that go up by a little with each frame. */
const moving = (count: number, step = 2, from = 60) =>
  Array.from({ length: count }, (_, at) => from + at * step);

const found = (frames: string | number[], fps = FPS) => {
  const { findings, hardCuts } = analyse(frames, fps);
  const told = findings.map(({ kind, confidence, from, to }) => {
    // Times come rounded to four decimals, and rounding again gives back the frame: 0.3333 s at 30
    // fps is 9.999, so 10.
    return `${kind} ${confidence} ${Math.round(from * fps)}-${Math.round(to * fps)}`;
  });
  return [hardCuts, ...told];
};

/**
 * Several cases sit on both sides of a limit. A hold needs 0.75 s, which is 23 frames: 22 give
 * nothing. Two cuts are joined into a transition up to 0.12 s apart, 3.6 frames rounded to 4; at
 * five they count as two cuts. Three large changes in a row are neither cut nor transition, so
 * nothing is told.
 */
const cases: [what: string, frames: string | number[], expected: (string | number)[]][] = [
  ["one frame", "5", [0]],
  ["a still picture", times("5", 60), [0, "hold low 0-60"]],
  ["as long as no hold", [...moving(9), ...Array(22).fill(100), ...moving(9, 2, 102)], [0]],
  [
    "just a hold",
    [...moving(9), ...Array(23).fill(100), ...moving(9, 2, 102)],
    [0, "hold low 9-32"],
  ],
  ["every frame twice", moving(30).flatMap((grey) => [grey, grey]), [0, "low_cadence high 0-60"]],
  ["one black frame", `${times("5", 9)}b${times("5", 9)}`, [0, "black high 9-10"]],
  ["one bright frame", `${times("4", 9)}x${times("4", 9)}`, [0, "flash high 9-10"]],
  ["a cut", `${times("2", 9)}${times("6", 9)}`, [1]],
  ["two cuts four frames apart", "2222266669999999", [0, "transition medium 5-9"]],
  ["a short dip to black", "55555bbbb8888888", [0, "black high 5-9"]],
  ["two cuts five frames apart", "2222266666999999", [2]],
  ["three large changes in a row", "222228b44444", [0]],
  ["one frame between two pictures", "222227444444", [0, "transition medium 5-6"]],
];
for (const [what, frames, expected] of cases) {
  test(`motion: ${what}`, () => assert.deepEqual(found(frames), expected));
}

test("a part of the picture that jumps in steady motion is found", () => {
  const analysis = new MotionAnalysis({ ...SIZE, fps: FPS, from: 0 });
  for (let frame = 0; frame < 20; frame++) {
    const jumped = (at: number) => (frame >= 9 && at < 160 ? 40 : 0);
    analysis.push(
      new Uint8Array(400).map((_, at) => (at % 4 === 3 ? 255 : 60 + frame * 2 + jumped(at))),
    );
  }
  // In frame 9, 40 of the 100 pixels change by 42 and the others by 2: (40 × 42 + 60 × 2) / 100 =
  // 18. The part stays brighter, so the picture doesn't return and the finding is only "medium".
  const metrics = { meanDelta: 18, changedRatio: 0.4, beforeDelta: 2, afterDelta: 2 };
  assert.deepEqual(analysis.finish().findings, [
    { kind: "jump", from: 0.3, to: 0.3333, confidence: "medium", metrics },
  ]);
});

test("a report has its numbers, and only the surest findings when there are many", () => {
  const still = analyse(times("5", 60), FPS, 2);
  // 59 of the 60 frames repeat the one before, which is 0.9833, and the one new frame in two
  // seconds makes 0.5 fps.
  assert.deepEqual(still, {
    frames: 60,
    fps: 30,
    from: 2,
    to: 4,
    repeatRatio: 0.9833,
    effectiveFps: 0.5,
    hardCuts: 0,
    findings: [{ kind: "hold", from: 2, to: 4, confidence: "low", metrics: { frames: 60 } }],
    truncated: false,
  });
  // The 40 still frames are a hold of low confidence, found first. With 31 flashes the list is
  // full; the 32nd flash pushes out the hold and the 33rd is dropped.
  const flashes = analyse(`${times("5", 40)}${times("x5555", 33)}`);
  assert.deepEqual([flashes.findings.length, flashes.truncated], [32, true]);
  assert.deepEqual([...new Set(flashes.findings.map(({ kind }) => kind))], ["flash"]);
});

test("a region is measured in its own shape, and one that leaves the picture is refused", () => {
  const region = parseRegion({ x: 0.25, y: 0, w: 0.5, h: 1, more: true });
  assert.deepEqual(region, { x: 0.25, y: 0, w: 0.5, h: 1 });
  assert.deepEqual(measuredPart({ width: 1920, height: 1080 }, region), {
    crop: { x: 480, y: 0, width: 960, height: 1080 },
    shape: { width: 142, height: 160 },
  });
  // The third reaches 1.1 across, beyond the right edge; in the last, "0" is text and isn't
  // converted.
  const wrong = [null, {}, { x: 0.6, y: 0, w: 0.5, h: 1 }, { x: "0", y: 0, w: 1, h: 1 }];
  for (const value of wrong) assert.throws(() => parseRegion(value), /^Error: region must be/);
});
