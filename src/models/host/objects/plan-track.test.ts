/*
 * Checks how a job and a film's duration become a count of frames and a set of prompts by frame.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { planTrack, type TrackJob } from "./plan-track.ts";

const point = (x: number) => ({ x, y: 0.5, keep: true });
const box = { x: 0.1, y: 0.1, w: 0.2, h: 0.2 };
const somewhere: TrackJob["objects"] = [{ prompts: [{ t: 0, points: [point(0)] }] }];

/**
 * With 30 frames a second, 1.02 s give 30.6 steps, and the 31st frame counts because its middle
 * still lies within the film. A stretch that starts behind the end is moved to the end and keeps
 * one frame.
 */
const stretches: [from: number, to: number, duration: number, first: number, count: number][] = [
  [0, 0.1, 10, 0, 3],
  [0, 5, 1, 0, 30],
  [0, 5, 1.02, 0, 31],
  [0.5, 0.51, 10, 0.5, 1],
  [20, 30, 10, 10, 1],
];
for (const [from, to, duration, first, count] of stretches) {
  test(`${from} to ${to} s of a film of ${duration} s are ${count} frames`, () => {
    const plan = planTrack({ from, to, objects: somewhere }, duration);
    assert.deepEqual([plan.from, plan.count], [first, count]);
  });
}

test("what marks a thing on one frame is one prompt", () => {
  const prompts = [
    { t: 0.34, points: [point(0.1)], box },
    { t: 0.2, points: [point(0.2)] },
    { t: 0.36, points: [point(0.3), point(0.4)] },
  ];
  const plan = planTrack({ from: 0, to: 1, objects: [{ prompts }, ...somewhere] }, 1);
  assert.deepEqual(plan.starts, [6, 0]);
  // Both 0.34 * 30 = 10.2 and 0.36 * 30 = 10.8 fall on frame 10. Their points are joined in order,
  // and the box stays though the later mark has none.
  assert.deepEqual(plan.conditions[0]?.get(10), { points: [0.1, 0.3, 0.4].map(point), box });
  assert.throws(() => planTrack({ from: 0, to: 1, objects: [] }, 1), /every object needs a prompt/);
});
