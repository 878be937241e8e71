/*
 * Follows boxes over drawn pictures, to check the tracker from the cropped squares up to the box
 * it reports. One test uses graphs written to a temporary folder and a red box whose true place is
 * known for every picture. The others replace the networks by fixed answers, which leaves only the
 * tracker's own arithmetic: how it crops and fills, and how it limits and blends sizes.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { writeBoxGraphs } from "../../../../tests/box-graphs.ts";
import type { Picture } from "../picture-size.ts";
import { BoxModel } from "./box-model.ts";
import { type Box, BoxTracker, type TrackerNetworks } from "./box-tracker.ts";

const [WIDTH, HEIGHT] = [480, 270];

/** A green picture with a red box on it. */
function pictureWith(box: Box | null): Picture {
  // One number is one pixel, with red in its lowest byte, which a little-endian machine puts first
  // in memory.
  const pixels = new Uint32Array(WIDTH * HEIGHT).fill(0xff306030);
  // Cuts at the picture's edges; otherwise a box that reaches past the right one would run on into
  // the next row.
  const inside = (place: number, length: number) =>
    Math.round(Math.min(length, Math.max(0, place)));
  if (box) {
    const { cx, cy, w, h } = box;
    const [left, right] = [inside(cx - w / 2, WIDTH), inside(cx + w / 2, WIDTH)];
    for (let y = inside(cy - h / 2, HEIGHT); y < inside(cy + h / 2, HEIGHT); y++) {
      pixels.fill(0xff1010e0, y * WIDTH + left, y * WIDTH + right);
    }
  }
  return { data: new Uint8Array(pixels.buffer), width: WIDTH, height: HEIGHT };
}

test("a box follows what it holds while that moves, grows, hides and half leaves", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-boxes-"));
  const model = new BoxModel(await writeBoxGraphs(temp.path));
  // From picture 42 on the right edge lies beyond 480. At 46 the box spans 426 to 522, so 54 of
  // its 96 pixels are left to see.
  const boxAt = (at: number): Box => ({ cx: 60 + at * 9, cy: 200 - at * 3, w: 50 + at, h: 40 });
  // The box moves on while hidden: at picture 23 it is 36 pixels further right and 12 higher than
  // at 19, where it was last seen. The tracker has to find it again from its old place.
  const isHidden = (at: number) => at >= 20 && at < 23;
  const tracker = await model.start(pictureWith(boxAt(0)), boxAt(0));
  for (let at = 1; at < 47; at++) {
    const truth = boxAt(at);
    const { box, score, likeness } = await tracker.next(pictureWith(isHidden(at) ? null : truth));
    // Both numbers must be above a half while the box shows; while it is hidden, one that isn't is
    // enough.
    assert.equal(score > 0.5 && likeness > 0.5, !isHidden(at), `picture ${at}`);
    if (isHidden(at)) continue;
    // Only what is still in the picture can be followed.
    const right = Math.min(WIDTH, truth.cx + truth.w / 2);
    const left = truth.cx - truth.w / 2;
    const off = [
      box.cx - (left + right) / 2,
      box.cy - truth.cy,
      box.w - (right - left),
      box.h - truth.h,
    ];
    assert.ok(
      off.every((distance) => Math.abs(distance) < 14),
      `picture ${at} is off by ${off}`,
    );
  }
  model.close();
  await assert.rejects(
    new BoxModel().start(pictureWith(null), boxAt(0)),
    /^Error: the box tracker is not installed$/,
  );
});

/** Networks that find a box reaching as far around its cell, and all cells equally sure. */
function sameEverywhere(reach: [left: number, top: number, right: number, bottom: number]) {
  const crops: Float32Array[] = [];
  const networks: TrackerNetworks = {
    features: async (pixels) => {
      crops.push(pixels);
      // Features of nothing but zeros have no energy, so the likeness comes out as 0.
      return new Float32Array(48 * 64);
    },
    // The first 256 numbers of `cls` speak against a cell and the next 256 for it: 0 against 50
    // gives a score of almost 1. `loc` holds four planes of 256, and `at >> 8` is the number of
    // the plane.
    locate: async () => ({
      cls: new Float32Array(512).fill(50, 256),
      loc: Float32Array.from({ length: 1024 }, (_, at) => reach[at >> 8] as number),
    }),
  };
  return { networks, crops };
}

test("a square around the box comes blue first, and is filled outside of the picture", async () => {
  const { networks, crops } = sameEverywhere([1, 1, 1, 1]);
  const pixels = new Uint8Array(100 * 100 * 4);
  // The upper 50 rows have green 100 and the lower ones 50, so the mean is 75, a green that no
  // pixel has. It shows where the filling was used.
  for (let at = 0; at < pixels.length; at += 4) pixels.set([200, at < 20000 ? 100 : 50, 10, 0], at);
  // With its surroundings this box makes a square of 80 around the corner. Its first pixel lies
  // outside of the picture, its last one in the upper half.
  const corner = { cx: 0, cy: 0, w: 40, h: 40 };
  await BoxTracker.start(networks, { data: pixels, width: 100, height: 100 }, corner);
  const planes = [0, 1, 2].map((plane) =>
    crops[0]?.subarray(plane * 127 ** 2, (plane + 1) * 127 ** 2),
  );
  assert.deepEqual(
    planes.map((plane) => plane?.at(-1)),
    [10, 100, 200],
  );
  assert.deepEqual(
    planes.map((plane) => plane?.at(0)),
    [10, 75, 200],
  );
});

const sizes: [
  what: string,
  box: Box,
  reach: [number, number, number, number],
  w: number,
  h: number,
][] = [
  ["never gets too small", { cx: 50, cy: 50, w: 12, h: 11 }, [1, 1, 1, 1], 10, 10],
  ["never outgrows the picture", { cx: 50, cy: 50, w: 99, h: 89 }, [200, 200, 200, 200], 100, 90],
  [
    "stays if no place makes sense",
    { cx: 50, cy: 50, w: 30, h: 20 },
    [Number.NaN, 0, 0, 0],
    30,
    20,
  ],
];
// The NaN makes every cell's weight NaN, which is never greater than the best so far. No cell is
// chosen, the rate is 0, and the box keeps its 30 by 20.
for (const [what, box, reach, w, h] of sizes) {
  test(`a box ${what}`, async () => {
    const picture = { data: new Uint8Array(100 * 90 * 4), width: 100, height: 90 };
    const tracker = await BoxTracker.start(sameEverywhere(reach).networks, picture, box);
    let found = await tracker.next(picture);
    // Each step blends in only a part of the new size, so ten pictures give the box time to reach
    // its limit: from 12 by 11 it shrinks a little at a time until 10 stops it.
    for (let at = 0; at < 9; at++) found = await tracker.next(picture);
    assert.deepEqual([found.box.w, found.box.h, found.likeness], [w, h, 0]);
  });
}
