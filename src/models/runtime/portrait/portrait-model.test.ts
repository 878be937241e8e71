/*
 * Reads drawn and striped frames through a lane whose models are graphs written to a temporary
 * folder, then samples the reading's maps at places in the frame with `at`. The tests of depth
 * size and focus need no lane: they call `depthSize` and `focusDepth` directly, on sizes and maps
 * small enough to work out by hand.
 */
import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import test from "node:test";
import { type Drawn, drawnPicture, eyesOf } from "../../../../tests/drawn-people.ts";
import { writeFaceGraphs } from "../../../../tests/face-graphs.ts";
import { startLane } from "../../../../tests/lanes.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { writePortraitGraphs } from "../../../../tests/portrait-graphs.ts";
import { FACE_FILES } from "../model-files.ts";
import { focusDepth } from "./focus-depth.ts";
import { facePoint, type PortraitReading } from "./look.ts";
import { depthSize } from "./portrait-model.ts";

const [WIDTH, HEIGHT] = [640, 360];
const SOMEBODY: Drawn = { x: 400, y: 180, size: 150 };

/** What a reading says of a place in the frame. */
function at({ depth, depthWidth, depthHeight, parts }: PortraitReading, x: number, y: number) {
  // Each map has its own size, so the place is scaled to it first: (400, 120) falls in column 160
  // and row 85 of the 256-wide parts map, which is cell 21920.
  const place = (width: number, height: number) =>
    Math.floor((y / HEIGHT) * height) * width + Math.floor((x / WIDTH) * width);
  const [hair = 0, face = 0, body = 0, person = 0] = parts.subarray(place(256, 256) * 4);
  return { depth: depth[place(depthWidth, depthHeight)], hair, face, body, person };
}

test("a lane reads how far away all is in a frame, what is a person, and where the face is", async () => {
  await using temp = await mediaFolder();
  const models = await writePortraitGraphs(temp.path("portrait"));
  const { faceDir } = await writeFaceGraphs(temp.path("faces"));
  // `await using` disposes in reverse order, so the lane ends before the folder that its models
  // lie in.
  await using lane = startLane({ ...models, faceDir });
  const { data } = await drawnPicture(WIDTH, HEIGHT, [SOMEBODY]);
  const reading = await lane.portrait(data, WIDTH, HEIGHT, true);
  assert.ok(reading?.face);

  const [wall, forehead, hair] = [at(reading, 60, 60), at(reading, 400, 120), at(reading, 400, 60)];
  assert.ok(wall.person < 20 && forehead.face > 230 && hair.hair > 200, JSON.stringify(wall));
  assert.equal(wall.depth, 0);
  assert.ok(reading.focus > 60, "the face is in focus, not the wall");
  const [left, right] = eyesOf(SOMEBODY);
  for (const [name, eye] of [
    ["eyeAUpper", left],
    ["eyeBLower", right],
  ] as const) {
    const { x, y } = facePoint(reading.face, name);
    // Face points are shares of the frame's sides, so they are scaled to pixels before measuring;
    // a size of 150 allows less than 30 pixels.
    const off = Math.hypot(x * WIDTH - (eye?.x ?? 0), y * HEIGHT - (eye?.y ?? 0));
    assert.ok(off < SOMEBODY.size / 5, `${name} is ${off} pixels off`);
  }

  assert.equal((await lane.portrait(data, WIDTH, HEIGHT, false))?.face, null);
  await writeFile(join(faceDir, FACE_FILES.mesh), "no model");
  // The damaged mesh needs a new lane, as the first may already hold the good one. Only the face
  // may be lost: depth, parts and focus have to stay the same.
  await using damaged = startLane({ ...models, faceDir });
  const without = await damaged.portrait(data, WIDTH, HEIGHT, true);
  assert.deepEqual(without, { ...reading, face: null });
});

test("each model gets colours on the scale that it was made for", async () => {
  await using temp = await mediaFolder();
  await using lane = startLane(await writePortraitGraphs(temp.path("portrait")));
  // The made depth model begins to see one deviation above the mean, at 182 of 255.
  const reds = [182, 218, 255];
  const data = new Uint8Array(WIDTH * HEIGHT * 4);
  for (let place = 0; place < data.length; place += 4) {
    const red = reds[Math.floor((((place / 4) % WIDTH) * 3) / WIDTH)] as number;
    data.set([red, red, red - 26, 255], place);
  }
  const reading = (await lane.portrait(data, WIDTH, HEIGHT, false)) as PortraitReading;
  // The three reds come to about 1, 1.62 and 2.25 deviations above the mean. The middle stripe
  // thus lies 0.49 of the way from far to near, which gives 126.
  assert.deepEqual(
    [100, 320, 540].map((x) => at(reading, x, 100).depth),
    [0, 126, 255],
  );
  // A tenth more red than blue is as likely a face as not; twice that would surely be one.
  const { face } = at(reading, 100, 100);
  assert.ok(face > 110 && face < 145, `${face} of 255`);
});

/**
 * Sides are rounded to multiples of 14: 1080 scales to 291.4 and becomes 294. Small frames grow,
 * and a side that would round to 0 keeps 14.
 */
const sizes: [width: number, height: number, depthWidth: number, depthHeight: number][] = [
  [1920, 1080, 518, 294],
  [518, 518, 518, 518],
  [100, 20, 518, 98],
  [4, 4000, 14, 518],
];
for (const [width, height, depthWidth, depthHeight] of sizes) {
  test(`the depth of ${width} × ${height} is read at ${depthWidth} × ${depthHeight}`, () => {
    assert.deepEqual(depthSize(width, height), { width: depthWidth, height: depthHeight });
  });
}

test("the focus lies on a face, else on a person, else on what is in front in the middle", () => {
  // Four columns, each nearer than the one before.
  const [width, height] = [64, 32];
  const depth = Uint8Array.from({ length: width * height }, (_, place) => {
    return 50 * (1 + Math.floor((place % width) / 16));
  });
  const parts = new Uint8Array(256 * 256 * 4);
  const fill = (column: number, channel: number) => {
    for (let cell = 0; cell < 256 * 256; cell++) {
      if (Math.floor((cell % 256) / 64) === column) parts[cell * 4 + channel] = 200;
    }
  };
  // Without any parts the middle columns count, at depths 100 and 150, and only their nearer half
  // is averaged.
  assert.equal(focusDepth(depth, width, height, parts), 150);
  fill(3, 3);
  assert.equal(focusDepth(depth, width, height, parts), 200);
  // The person from the step before is still in the map, so this shows that a face goes first.
  fill(0, 1);
  assert.equal(focusDepth(depth, width, height, parts), 50);
});

test("the focus doesn't jump when one of two people turns a little", () => {
  const [width, height] = [100, 50];
  const depth = Uint8Array.from({ length: width * height }, (_, at) =>
    at % width < 50 ? 120 : 200,
  );
  const focusWith = (from: number, to: number) => {
    const parts = Uint8Array.from({ length: 256 * 256 * 4 }, (_, at) => {
      const column = Math.floor(at / 4) % 256;
      return at % 4 === 1 && column >= from && column < to ? 255 : 0;
    });
    return focusDepth(depth, width, height, parts);
  };
  // The face cells straddle the step in depth, so a median would leap from 120 to 200. The mean of
  // the middle half only moves from 158 to 162.
  const [more, less] = [focusWith(74, 178), focusWith(78, 182)];
  assert.ok(Math.abs(more - less) < 10, `${more} and ${less}`);
});
