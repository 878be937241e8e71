import assert from "node:assert/strict";
import { test } from "node:test";
import { solveAutoZooms } from "./auto-zooms.ts";
import { createCursorRig } from "./cursor-rig.ts";
import { deduplicatePointerMoves, finalizePointerSidecar } from "./pointer-trace.ts";

const at = (t: number, px: number) => [t, 0, 0, px, 0, 0, 0];
const short = (moves: unknown[]) => deduplicatePointerMoves(moves).map(([t, , , px]) => [t, px]);

test("of a pointer's path its movements and rests are left", () => {
  const quick = [at(0, 10), at(0.004, 20), at(0.006, 30), at(0.05, 30.2), at(-1, 0), [1, 2]];
  assert.deepEqual(short(quick), [
    [0, 10],
    [0.05, 30.2],
  ]);
  const moving = Array.from({ length: 21 }, (_, ms) => at(ms / 1000, ms));
  const resting = Array.from({ length: 10 }, (_, i) => at((21 + i * 8) / 1000, 20));
  assert.deepEqual(short([...moving, ...resting, at(0.1, 30)]), [
    [0, 0],
    [0.008, 8],
    [0.016, 16],
    [0.029, 20],
    [0.093, 20],
    [0.1, 30],
  ]);
});

const click = (t: number, nx: number, ny: number, more: object = {}) => ({ t, nx, ny, ...more });
const box = (nw: number, nh: number) => ({ target: { bounds: { nw, nh } } });
const zooms: [what: string, clicks: object[], zooms: unknown[][]][] = [
  [
    "two clicks close to each other",
    [click(2, 0.3, 0.4, { upT: 2.1 }), click(3, 0.35, 0.42, { upT: 3.05 })],
    [[1.7, 2.15, 3.9, 4.4, 0.325, 0.41, 2.01, "click_cluster"]],
  ],
  [
    "a click on a button at the edge",
    [click(2, 0.2, 0.3, { upT: 2.08, ...box(0.2, 0.1) })],
    [[1.7, 2.15, 2.93, 3.43, 0.2381, 0.3, 2.1, "control_focus"]],
  ],
  [
    "two clicks far from each other",
    [click(2, 0.2, 0.3, { upT: 2.08 }), click(3, 0.8, 0.7, { upT: 3.08 })],
    [
      [1.7, 2.15, 2.93, 3.04, 0.2857, 0.3, 1.75, "control_focus"],
      [3.04, 3.24, 3.93, 4.43, 0.7143, 0.7, 1.75, "control_focus"],
    ],
  ],
  ["a click at the very end", [click(10, 0.5, 0.5)], []],
];
for (const [what, clicks, expected] of zooms) {
  test(`the camera goes closer for ${what}`, () => {
    const trace = finalizePointerSidecar({ capture: { durationSec: 10 }, clicks });
    assert.deepEqual(
      trace.suggestedZooms.map((zoom) => Object.values(zoom)),
      expected,
    );
    assert.deepEqual(solveAutoZooms({ durationSec: 1.5, clicks: trace.clicks }), []);
  });
}

test("garbage in a trace costs only what it is part of", () => {
  const clicks = [click(1, 0.5, 0.5, { button: 7, count: "x", upT: 0.5 }), null];
  const trace = finalizePointerSidecar({ moves: "none", clicks, capture: { fps: 24 } });
  assert.deepEqual([trace.moves, trace.capture.fps, trace.cursorShapes.length], [[], 60, 8]);
  const [first] = trace.clicks;
  assert.deepEqual([first?.upT, first?.button, first?.count], [1.016, "left", 1]);
});

test("the drawn pointer follows the real one, and a click presses it", () => {
  const trace = finalizePointerSidecar({
    capture: { durationSec: 4, videoSize: { width: 1000, height: 500 } },
    moves: [
      [0, 0.1, 0.2, 0, 0, 0, 0],
      [1, 0.5, 0.2, 400, 0, 1, 0],
    ],
    clicks: [click(2, 0.5, 0.2, { upT: 3 })],
  });
  const rig = createCursorRig(trace);
  const moving = rig.sampleAt(0.5);
  assert.ok(moving.nx > 0.2 && moving.nx < 0.3 && moving.tiltDeg < -3, `${moving.nx}`);
  const pressed = rig.sampleAt(2.3);
  assert.deepEqual(
    [Math.round(pressed.px), pressed.scale, pressed.rippleProgress, pressed.cursorShape],
    [500, 0.84, 0.7143, "pointer"],
  );
  assert.equal(pressed.camera.zoom, 1.75);
  assert.deepEqual(rig.sampleAt(Number.NaN), rig.sampleAt(-1));
  assert.equal(rig.sampleAt(3.5).scale, 1);
  assert.equal(createCursorRig({ capture: { durationSec: 0.004 } }).sampleCount, 2);
});
