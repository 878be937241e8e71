/*
 * Checks how hands and bodies are followed between pictures, read from films and photos, kept as
 * chunks of numbers and enclosed by regions. The tests share one media folder, and the graphs
 * written into it serve both the model here and the one in the lane. The last two tests need no
 * pictures and work on plain numbers.
 */
import assert from "node:assert/strict";
import { rm } from "node:fs/promises";
import { after, test } from "node:test";
import { POSE, writeBodyGraphs } from "../../../../tests/body-graphs.ts";
import { type DrawnHand, drawnHands } from "../../../../tests/drawn-hands.ts";
import { startLane } from "../../../../tests/lanes.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { writeFilm } from "../../../../tests/picture-film.ts";
import {
  chunkFrames,
  decodeChunk,
  emptyChunk,
  encodeChunk,
  putValues,
} from "../../body-scan-chunk.ts";
import { BodyModel, type BodyTracking } from "../../runtime/bodies/body-model.ts";
import { handRoiFromPoints, poseRoi, roiIou, transformRoi } from "../../runtime/bodies/regions.ts";
import { scanBody } from "./scan-body.ts";

const media = await mediaFolder();
const bodyDir = await writeBodyGraphs(media.path("models"));
const model = new BodyModel(bodyDir);
// The model is closed before the folder that holds its files goes.
after(async () => {
  model.close();
  await media[Symbol.asyncDispose]();
});

const LEFT: DrawnHand = { x: 160, y: 200, size: 80, tilt: -25 };
const RIGHT: DrawnHand = { x: 500, y: 180, size: 100, tilt: 20 };
const MIDDLE = { x: 320, y: 180 };

/**
 * A missing value becomes NaN, which fails the comparison, so it can't pass as near.
 */
const near = (one: number | undefined, other: number, by: number) =>
  assert.ok(Math.abs((one ?? Number.NaN) - other) <= by, `${one} is not near ${other}`);

test("hands and a body are followed, each hand in its slot", async () => {
  // The same object goes into each read and carries the state from picture to picture. The order
  // of the three reads therefore matters.
  const tracking: BodyTracking = { hands: [], pose: null };
  const read = async (hands: DrawnHand[], body: typeof MIDDLE | null) =>
    model.read(await drawnHands(640, 360, hands, body), tracking, 4);
  /** Where the middle finger of a drawn hand ends. */
  const fingertip = ({ x, y, size, tilt = 0 }: DrawnHand) => {
    // An angle of 0 points straight up. As y grows downwards, the cosine part is subtracted.
    const angle = ((tilt - 3) * Math.PI) / 180;
    return { x: x + 1.2 * size * Math.sin(angle), y: y - 1.2 * size * Math.cos(angle) };
  };

  const both = await read([LEFT, RIGHT], MIDDLE);
  assert.deepEqual(
    both.hands.map(({ slot }) => slot),
    [0, 1],
  );
  // Points are fractions of the picture, hence the 640. A hand is looked up by its place because
  // either slot may hold it. The two are 340 pixels apart, so 100 can't match both.
  const slotOf = ({ x }: DrawnHand) =>
    both.hands.find(({ points }) => Math.abs((points[0] ?? 0) * 640 - x) < 100);
  for (const hand of [LEFT, RIGHT]) {
    const found = slotOf(hand);
    // Hand points are pairs of x and y, so 24 and 25 belong to point 12. A quarter of the hand's
    // size allows 20 pixels for the left hand and 25 for the right.
    near((found?.points[24] ?? 0) * 640, fingertip(hand).x, hand.size / 4);
    near((found?.points[25] ?? 0) * 360, fingertip(hand).y, hand.size / 4);
  }
  // Body points take three numbers each: 0 and 3 are the x of the first two points, and 5 is the
  // third number of the second.
  near((both.pose?.points[0] ?? 0) * 640, 320 + (POSE[0].x - 0.5) * 400, 3);
  near((both.pose?.points[3] ?? 0) * 640, 320 + (POSE[1].x - 0.5) * 400, 3);
  assert.equal(both.pose?.points[5], 0.5);

  const left = slotOf(LEFT)?.slot;
  // With the other hand gone, the left one must keep its slot and not move up to the first.
  const alone = await read([LEFT], { x: 330, y: 180 });
  assert.deepEqual(
    alone.hands.map(({ slot }) => slot),
    [left],
  );
  assert.ok(alone.pose);
  const again = await read([LEFT, RIGHT], null);
  // Sorted because the hand that stayed comes first, and its slot may be 1. The returning hand
  // takes the free slot.
  assert.deepEqual(again.hands.map(({ slot }) => slot).sort(), [0, 1]);
  assert.deepEqual([again.hands[0]?.slot, again.pose, tracking.frame], [left, null, 3]);
});

test("a film's stretch and a photo are read by a worker", async () => {
  await using lane = startLane({ bodyDir });
  const pictures = await Promise.all([
    drawnHands(640, 360, [RIGHT]),
    drawnHands(640, 360, [RIGHT], MIDDLE),
    drawnHands(640, 360, []),
  ]);
  const film = writeFilm(media.path("hands.mp4"), pictures, 2);
  // The pictures lie at 0, 0.5 and 1 second. Five are asked for from 0.5 on, but only two are
  // left, so the count is 2.
  const chunk = await lane.scanBody(film, { from: 0.5, step: 0.5, count: 5 });
  assert.ok(chunk);
  assert.deepEqual([chunk.count, chunk.width, chunk.height], [2, 640, 360]);
  const seen = chunkFrames(chunk).map(({ t, pose, hands }) => [t, pose !== null, hands.length]);
  assert.deepEqual(seen, [
    [0.5, true, 1],
    [1, false, 0],
  ]);
  // The first picture of the film shows one hand and no body.
  const photo = await media.make("photo.png", "-i", film, "-frames:v", "1");
  const still = await lane.scanBody(photo, { from: 0, step: 1, count: 1, still: true });
  assert.equal(still && chunkFrames(still)[0]?.hands.length, 1);
  assert.equal(await lane.scanBody(bodyDir, { from: 0, step: 1, count: 1 }), null);
});

test("a film whose disk is pulled out isn't taken for a shorter one", async () => {
  const film = await media.make("away.mp4", "-f", "lavfi", "-i", "testsrc2=s=64x36:r=10:d=1");
  // The own read method takes precedence over that of the class. It deletes the film while the
  // scan is under way.
  const body = Object.assign(new BodyModel(), {
    async read() {
      await rm(film, { force: true });
      return { hands: [], pose: null };
    },
  });
  const tools = { ffmpeg: "ffmpeg", ffprobe: "ffprobe", body };
  // Asks for 20 pictures of a film that has 10, so ending early would be normal. Only the error
  // tells the lost file from a film that is over.
  const job = { from: 0, step: 0.1, count: 20 };
  const { signal } = new AbortController();
  await assert.rejects(
    scanBody(tools, film, job, () => {}, signal),
    /away\.mp4 went away/,
  );
});

test("a stretch is the same after it was kept, and nothing if it was damaged", () => {
  const chunk = emptyChunk({ from: 10, step: 1 / 30, count: 3, width: 960, height: 540 });
  // A frame has 99 body numbers, so offset 99 fills the second frame and leaves the others without
  // a body.
  putValues(
    chunk.pose,
    99,
    Array.from({ length: 99 }, (_, at) => at / 99),
  );
  // Frame 2, slot 2, with four slots to a frame and 44 numbers to a slot: 42 coordinates, then
  // right and presence. The 9 and -9 lie beyond what can be kept.
  putValues(chunk.hands, (2 * 4 + 2) * 44, [...new Array(42).fill(9), 0.25, -9]);
  const bytes = encodeChunk(chunk);
  // A frame has 99 + 4 * 44 = 275 numbers of two bytes each, which makes 550.
  assert.equal(bytes.length, 4 + bytes.indexOf(125) - 3 + 3 * 550);
  const kept = decodeChunk(bytes);
  assert.deepEqual(kept, chunk);
  const frames = chunkFrames(chunk);
  assert.deepEqual(
    frames.map(({ t, pose }) => [t, pose?.length]),
    [
      [10, undefined],
      [10.033, 99],
      [10.067, undefined],
    ],
  );
  // The hand is still in slot 2 although the slots before it are empty.
  assert.deepEqual(
    frames.map(({ hands }) => hands.map(({ slot }) => slot)),
    [[], [], [2]],
  );
  const [hand] = frames[2]?.hands ?? [];
  // Values out of range come back as the nearest limit, 3.2767 either way, and don't wrap around.
  assert.deepEqual(
    [hand?.points[0], hand?.right, hand?.presence].map((value) => value?.toFixed(4)),
    ["3.2767", "0.2500", "-3.2767"],
  );
  const none = emptyChunk({ from: 0, step: 1, count: 0, width: 1, height: 1 });
  assert.deepEqual(decodeChunk(encodeChunk(none)), none);
  // Cut at the end, cut at the start, too short, and all zeros: each must give null and not throw.
  for (const damaged of [
    bytes.subarray(0, -1),
    bytes.subarray(2),
    Buffer.alloc(3),
    Buffer.alloc(9),
  ]) {
    assert.equal(decodeChunk(damaged), null);
  }
});

test("regions follow what they hold", () => {
  const upright = { cx: 50, cy: 50, w: 10, h: 20, rotation: 0 };
  // The shift is half the height, 10 upwards, and the new sides are both twice the longer one, 2 *
  // 20 = 40.
  assert.deepEqual(transformRoi(upright, 2, -0.5), { ...upright, cy: 40, w: 40, h: 40 });
  // In pixels the points are 50 apart, and the side is two and a half times that. The second lies
  // to the right of the first, which is a quarter turn from upright.
  const lying = poseRoi({ x: 0.5, y: 0.5 }, { x: 0.75, y: 0.5 }, 200, 100);
  assert.deepEqual([lying.cx, lying.cy, lying.w], [100, 50, 125]);
  near(lying.rotation, Math.PI / 2, 1e-9);
  assert.equal(roiIou(upright, { ...upright, cx: 70 }), 0);
  // A third fits squares of the longer side, 20: they share 10 * 20 = 200 of 600. At their own
  // width of 10 the regions would only touch.
  near(roiIou(upright, { ...upright, cx: 60 }), 1 / 3, 1e-9);
  // The wrist is below, all fingers end above it: point 10 counts as much as 6 and 14 together.
  const points = new Float32Array(42).fill(0.5);
  points.set([0.5, 0.9], 0);
  points.set([0.3, 0.5], 2 * 6);
  points.set([0.3, 0.5], 2 * 14);
  points.set([0.7, 0.5], 2 * 10);
  // Weighted this way, the x of the fingers is (0.3 + 0.7) / 2 = 0.5, straight above the wrist. A
  // plain mean of the three would be 0.43 and tilt the region.
  near(handRoiFromPoints(points, 100, 100).rotation, 0, 1e-6);
});
