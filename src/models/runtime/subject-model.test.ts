/*
 * Checks cutouts from end to end: a small model graph is written into a temporary folder, one lane
 * is started on it, and each test sends the lane an RGBA picture and examines the matte that comes
 * back. The tests share that lane, so it is shut down once, after the last of them and before its
 * folder is removed.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { startLane } from "../../../tests/lanes.ts";
import { writeSubjectGraph } from "../../../tests/subject-graph.ts";

const temp = await mkdtempDisposable(join(tmpdir(), "tavren-subject-"));
const subjectModel = join(temp.path, "lite.onnx");
await writeSubjectGraph(subjectModel);
const lane = startLane({ subjectModel });
after(async () => {
  await lane.shutdown();
  await temp[Symbol.asyncDispose]();
});

type Colour = [red: number, green: number, blue: number];
const GREEN: Colour = [0, 255, 0];

/** A grey picture whose first points have another colour. */
function picture(width: number, height: number, points: number, colour: Colour): Uint8Array {
  const rgba = new Uint8Array(width * height * 4).fill(90);
  for (let at = 0; at < points; at++) rgba.set(colour, at * 4);
  return rgba;
}

test("a subject is cut out at the picture's size, as sure as the model is", async () => {
  const [width, height] = [1280, 720];
  const matte = await lane.matte(picture(width, height, 360 * width, GREEN), width, height);
  assert.equal(matte?.length, width * height);
  // The green fills rows 0 to 359, so column 70 is read twice above that edge and twice below it.
  const rows = [0, 300, 420, 719].map((y) => matte?.[y * width + 70]);
  assert.deepEqual(rows, [255, 255, 0, 0]);

  // Colours that the model is equally sure of, though they have little in common.
  const doubtful: Colour[] = [
    [51, 255, 153],
    [102, 204, 0],
  ];
  for (const colour of doubtful) {
    const [opacity = 0] = (await lane.matte(picture(64, 64, 64 * 64, colour), 64, 64)) ?? [];
    assert.ok(Math.abs(opacity - 212) <= 1, `${opacity}`);
  }
});

/**
 * A subject needs a thousandth of the points, but at least one: 20 × 20 gives 0.4, which is raised
 * to 1, while 100 × 100 gives 10, so 9 are too few.
 */
const sizes: [side: number, points: number, isSubject: boolean][] = [
  [20, 0, false],
  [20, 1, true],
  [100, 9, false],
  [100, 10, true],
];
for (const [side, points, isSubject] of sizes) {
  const what = isSubject ? "a subject" : "none";
  test(`${points} points of ${side} × ${side} are ${what}`, async () => {
    const matte = await lane.matte(picture(side, side, points, GREEN), side, side);
    assert.equal(matte !== null, isSubject);
  });
}
