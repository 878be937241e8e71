/*
 * Checks the arithmetic of crops, boxes and masks on numbers small enough to work out by hand,
 * then runs the face model on drawn people. The model tests share one FaceModel, whose graphs are
 * written to a temporary folder first.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { after, test } from "node:test";
import { type Drawn, drawnPicture, eyesOf } from "../../../../tests/drawn-people.ts";
import { writeFaceGraphs } from "../../../../tests/face-graphs.ts";
import { cropToTensor, type Region, type TensorKind } from "./crop-tensor.ts";
import { type Detection, pixelBox, weightedNms } from "./detections.ts";
import { FaceModel, maskAt } from "./face-model.ts";

const temp = await mkdtempDisposable(`${tmpdir()}/tavren-faces-`);
await writeFaceGraphs(temp.path);
const faces = new FaceModel(temp.path);
// The sessions are closed before the folder with their graphs is removed.
after(async () => {
  faces.close();
  await temp[Symbol.asyncDispose]();
});

/** Two by two points whose red is 0, 100, 200 and 250. */
const FOUR = {
  data: Uint8Array.from([0, 100, 200, 250].flatMap((red) => [red, 0, 0, 255])),
  width: 2,
  height: 2,
};
/**
 * With cx at 1.5 the cells are read at columns 0.5 and 1.5: the first mixes 0 and 100 to 50, the
 * second 100 and black to 50, or 100 and its own repeat to 100. With 1.02 the place 0.02 is
 * rounded to 1/32, so 100 / 32 = 3.125 becomes 3 and, scaled by 2, 6.
 */
const CROPS: [string, Partial<Region>, Partial<TensorKind>, red: number[]][] = [
  ["shows the upper left corners of its cells", {}, {}, [0, 100, 200, 250]],
  ["is black outside of the picture", { cx: 1.5 }, {}, [50, 50, 225, 125]],
  ["repeats the picture's edge", { cx: 1.5 }, { border: "replicate" }, [50, 100, 225, 250]],
  ["turns", { rotation: Math.PI / 2 }, { border: "replicate" }, [100, 250, 100, 250]],
  [
    "rounds places and colours before it scales",
    { cx: 1.02 },
    { range: [0, 510] },
    [6, 194, 404, 484],
  ],
];
for (const [what, region, kind, red] of CROPS) {
  test(`a crop ${what}`, () => {
    const whole = { cx: 1, cy: 1, w: 2, h: 2, rotation: 0, ...region };
    const tensor = cropToTensor(FOUR, whole, { side: 2, range: [0, 255], border: "zero", ...kind });
    assert.deepEqual(
      [...tensor].filter((_, at) => at % 3 === 0),
      red,
    );
  });
}

test("detections that overlap by more than the limit become one", () => {
  const found = (x: number, score: number): Detection => {
    return { rel: { x, y: 0, w: 0.5, h: 0.5 }, score, keypoints: [{ x, y: 0 }] };
  };
  const pair = [found(0.25, 0.25), found(0, 0.75)]; // a third of both lies in both
  // The overlap has to be greater than the limit, so one that equals it keeps both.
  assert.equal(weightedNms(pair, 1 / 3).length, 2);
  const [one, ...others] = weightedNms(pair, 0.3);
  assert.deepEqual(others, []);
  // Places are weighted by score: x is 0.25 × 0.25 + 0 × 0.75 = 0.0625. The score stays that of
  // the surest, 0.75.
  assert.deepEqual(one, { ...found(0.0625, 0.75) });
});

test("boxes and masks are read within a picture", () => {
  // Shares are cut down to whole pixels, so 99.9 gives 99, and each value is held between 0 and
  // the picture's side.
  const box = pixelBox({ x: -0.1, y: 0.25, w: 0.999, h: 1.5 }, 100, 40);
  assert.deepEqual(box, { originX: 0, originY: 10, width: 99, height: 40 });
  const mask = [0, 1, 0, 1];
  const row = [0, 1, 2, 3].map((x) => maskAt(mask, 2, 2, x, 3, 4, 4));
  assert.deepEqual(row, [0, 0.25, 0.75, 1]);
});

/**
 * A missing value becomes NaN, which is near nothing, so the assertion fails.
 */
const near = (one: number | undefined, other: number, by: number) =>
  assert.ok(Math.abs((one ?? Number.NaN) - other) <= by, `${one} is not near ${other}`);

const PEOPLE: [string, Drawn][] = [
  ["level", { x: 420, y: 190, size: 140 }],
  ["tilted", { x: 200, y: 160, size: 110, tilt: 20 }],
  ["tilted the other way", { x: 420, y: 180, size: 140, tilt: -15 }],
];
for (const [how, person] of PEOPLE) {
  test(`a face that is ${how} is found with its points`, async () => {
    const picture = await drawnPicture(640, 360, [person]);
    const [left, right] = eyesOf(person) as [{ x: number; y: number }, { x: number; y: number }];
    // The full detector is asked here, while points below uses the short one by default, so both
    // are tried on each person.
    const [face, ...others] = (await faces.detect(picture, "full", 0.5, 0.3)) ?? [];
    assert.deepEqual(others, []);
    near(face?.keypoints[0]?.x, left.x / 640, 0.01);
    near(face?.keypoints[1]?.y, right.y / 360, 0.02);
    const points = (await faces.points(picture)) ?? [];
    near((points[3 * 468] ?? 0) * 640, left.x, person.size / 10);
    near((points[3 * 468 + 1] ?? 0) * 360, left.y, person.size / 10);
    near((points[3 * 473 + 1] ?? 0) * 360, right.y, person.size / 10);
  });
}

test("where nobody is, there is no face, and without models there is no answer", async () => {
  const picture = await drawnPicture(320, 180, []);
  assert.deepEqual(await faces.detect(picture, "short", 0.45, 0.3), []);
  assert.equal(await faces.mesh(picture), null);
  const none = new FaceModel();
  assert.equal(await none.detect(picture, "short", 0.45, 0.3), null);
  assert.equal(await none.segment(picture), null);
});
