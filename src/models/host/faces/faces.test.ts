/*
 * Checks what is read from the faces in films and photos: mouths, looks, expressions, covered
 * cells and the quality of frames. One drawn film of four scenes, a second each, serves most scans
 * through a shared lane, and its scenes decide the expected answers. The last two tests call the
 * rules directly with numbers on both sides of their limits.
 */
import assert from "node:assert/strict";
import { rm, writeFile } from "node:fs/promises";
import { after, test } from "node:test";
import { type Drawn, drawPeople, writeDrawnFilm } from "../../../../tests/drawn-people.ts";
import { writeFaceGraphs } from "../../../../tests/face-graphs.ts";
import { startLane } from "../../../../tests/lanes.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import type { GeometryScan, PeopleFrame } from "../../../core/answers/scans.ts";
import { GRID_W } from "../../../studio/safe-zone.ts";
import { FaceModel, MASK_SIZE } from "../../runtime/faces/face-model.ts";
import { stampsOf } from "../../runtime/films/read-frames.ts";
import { expandedSquareCrop } from "./face-adapter.ts";
import {
  frameStabilityScore,
  geometryQuality,
  horizontalSubjectCenteredness,
  measureFrameQuality,
} from "./frame-quality.ts";
import { isMouthVisiblyOpen, readingFromMesh } from "./mesh-reading.ts";
import { prominentAmong } from "./prominent-faces.ts";
import { geometryStamps, scanGeometry } from "./scan-geometry.ts";

const media = await mediaFolder();
const lane = startLane(await writeFaceGraphs(media.path("models")));
after(async () => {
  await lane.shutdown();
  await media[Symbol.asyncDispose]();
});

const LEFT: Drawn = { x: 180, y: 170, size: 110 };
const RIGHT: Drawn = { x: 450, y: 170, size: 100, skin: "dark" };
/**
 * In height and width this face is 30/110 of `LEFT`, so its area is about 7% of that one's, well
 * under the 30% that `prominentAmong` asks for.
 */
const FAR: Drawn = { x: 590, y: 60, size: 30 };
/** Second by second: one speaks, one is silent, both and the right one speaks, nobody. */
const SCENES = [
  [{ ...LEFT, isTalking: true }, FAR],
  [LEFT],
  [LEFT, { ...RIGHT, isTalking: true }],
  [],
];
const film = await writeDrawnFilm(media.path("film.mp4"), SCENES, 1);
/**
 * Out of order, with a near duplicate of 0.5 and a time before the start: four frames are to come
 * back, in ascending order.
 */
const TIMES = [3.5, 0.5, 1.5, 2.5, 0.5001, -1];

test("a film's mouths are read at the times asked for", async () => {
  const found = (await lane.scan(film, { kind: "scanMouths", times: TIMES })) ?? [];
  assert.ok(Array.isArray(found));
  const told = found.map((frame) => "timeSec" in frame && [frame.timeSec, frame.visiblyOpen]);
  assert.deepEqual(told, [
    [0.5, true],
    [1.5, false],
    [2.5, false],
    [3.5, false],
  ]);
  const [one, , , none] = found;
  assert.ok(one && "timeSec" in one && none);
  assert.ok((one.faceHeight ?? 0) > 0.25 && Math.abs(one.yaw ?? 1) < 0.1);
  assert.deepEqual([one.prominentFaceCount, one.mouthReadable], [1, true]);
  assert.deepEqual(none, {
    timeSec: 3.5,
    faceDetected: false,
    mouthReadable: false,
    visiblyOpen: false,
    jawOpenScore: null,
    lipApertureRatio: null,
    prominentFaceCount: 0,
    backgroundFaceCount: 0,
  });
});

test("people are seen with their looks, and with their mouths where there are several", async () => {
  const found = await lane.scan(film, { kind: "scanPeople", times: TIMES });
  const [alone, , both] = found as PeopleFrame[];
  assert.deepEqual(
    alone?.faces.map(({ mouth }) => mouth),
    [null],
  );
  const [left, right] = both?.faces.toSorted((a, b) => a.x - b.x) ?? [];
  assert.ok(left && right);
  assert.ok((left.mouth ?? 1) < 0.01 && (right.mouth ?? 0) > 0.05, `${left.mouth}, ${right.mouth}`);
  assert.equal(left.look.length, 72);
  // Index 27 is the first number of the second cell in the third row, with four cells to a row and
  // three numbers to a cell.
  const face = (look: number[]) => look[(2 * 4 + 1) * 3] ?? 0;
  assert.ok(face(left.look) > face(right.look) + 50, "one is light and one is dark");
  assert.ok(Math.abs(left.x + left.w / 2 - LEFT.x / 640) < 0.03);
});

test("a photo's faces come with their expressions and the cells that people cover", async () => {
  const photo = media.path("photo.png");
  await drawPeople(640, 360, [{ ...LEFT, isTalking: true }, RIGHT]).toFile(photo);
  const [sample, ...others] = (await lane.readFaces(photo, [], undefined, true)) ?? [];
  assert.ok(sample);
  assert.equal(others.length, 0);
  const [first, second] = sample.faces;
  assert.deepEqual([sample.t, sample.face?.x, sample.faces.length], [0, first?.x, 2]);
  // The list is ordered by area, so the two are put from left to right before they are told apart.
  const [talking, silent] = [first, second].toSorted((a, b) => (a?.x ?? 0) - (b?.x ?? 0));
  assert.ok((talking?.jawOpen ?? 0) > 0.1 && silent?.jawOpen === 0 && silent.smile === 0);
  const cell = (x: number, y: number) => sample.occ[y * GRID_W + x];
  // In the drawing's pixels the middle of cell (5, 15) is at (195, 174), on the left person, and
  // that of (12, 15) at (444, 174), on the right one. Cell (9, 15) lies between them at 337, and
  // (5, 2) above them at 28.
  assert.deepEqual([cell(5, 15), cell(12, 15), cell(9, 15), cell(5, 2)], [1, 1, 0, 0]);
  assert.equal(await lane.readFaces(await textFile(), [], undefined, true), null);
});

test("a whole film is walked through for geometry", async () => {
  const scan = await lane.scan(film, { kind: "scanGeometry", duration: 4 });
  const { frames, quality } = scan as GeometryScan;
  assert.deepEqual(
    frames.map(({ t }) => t),
    [0, 0.5, 1, 1.5, 2, 2.5, 3, 3.5],
  );
  const faces = frames.map(({ face }) => face !== null);
  assert.deepEqual(faces, [true, true, true, true, true, true, false, false]);
  const last = quality.at(-1);
  // With neither a face nor a covered cell there is no middle to judge, so the centeredness is
  // left out instead of being 0.
  assert.deepEqual([last?.subjectPresence, last?.subjectCenteredness], [0, undefined]);
  assert.ok((quality[3]?.stability ?? 0) > 0.95, "nothing moves");
  assert.equal(await lane.scan(film, { kind: "scanGeometry", duration: 0 }), null);
});

test("a film whose disk is pulled out isn't walked through as a shorter one", async () => {
  const away = await media.make("away.mp4", "-f", "lavfi", "-i", "testsrc2=s=64x36:r=10:d=1");
  const faces = Object.assign(new FaceModel(), {
    async detect() {
      // The file vanishes during the first detection, and its one second of frames falls short of
      // the four asked for. `force` keeps later detections from failing on a file that is already
      // gone.
      await rm(away, { force: true });
      return [];
    },
    segment: async () => new Float32Array(MASK_SIZE ** 2),
  });
  const tools = { ffmpeg: "ffmpeg", ffprobe: "ffprobe", faces };
  const { signal } = new AbortController();
  await assert.rejects(scanGeometry(tools, away, 4, signal), /away\.mp4 went away/);
});

test("without a picture or a model there is nothing to say", async () => {
  const text = await textFile();
  assert.equal(await lane.scan(text, { kind: "scanMouths", times: [0] }), null);
  await using bare = startLane();
  assert.equal(await bare.scan(film, { kind: "scanMouths", times: [0] }), null);
});

async function textFile() {
  const path = media.path("text.txt");
  await writeFile(path, "no picture");
  return path;
}

test("what is read follows its rules", () => {
  assert.deepEqual(stampsOf([2, 1.0004, -1, 2.0001, Number.NaN]), [1, 2]);
  // The floor is 30% of the largest area but at least 0.0015. That makes 0.03 in the first list,
  // which 0.02 misses, and 0.0015 in the second, where 30% would be just 0.0012.
  assert.deepEqual([prominentAmong([0.1, 0.02]), prominentAmong([0.004, 0.001])], [1, 1]);
  // The side is held to the height of 360. Around the box's middle at 650 it would run from 470 to
  // 830, so it is pushed back to end at 800.
  const square = expandedSquareCrop({ x: 500, y: 10, w: 300, h: 200 }, 800, 360);
  assert.deepEqual(square, { x: 440, y: 0, size: 360 });
  const mouths: [number | null, number | null, boolean][] = [
    [0.3, null, true],
    [0.2, 0.07, true],
    [0.2, null, false],
    [null, 0.13, true],
    [0.11, 0.12, false],
    [null, null, false],
  ];
  for (const [jawOpenScore, lipApertureRatio, isOpen] of mouths) {
    assert.equal(isMouthVisiblyOpen({ jawOpenScore, lipApertureRatio }), isOpen);
  }
  const cheeks: Record<number, number> = { 1: 0.6, 234: 0.2, 454: 0.8 };
  // The nose is 0.4 from one cheek and 0.2 from the other: (0.4 − 0.2) / 0.6 is a third. The other
  // points all fall on 0, so the mouth has no width to divide by and the lip ratio is null.
  const reading = readingFromMesh((at) => ({ x: cheeks[at] ?? 0, y: 0 }), null);
  assert.ok(Math.abs((reading.yaw ?? 0) - 1 / 3) < 1e-9, "the nose is nearer to the right cheek");
  assert.equal(reading.lipApertureRatio, null);
});

test("frames are judged by sharpness, light and steadiness", () => {
  const flat = (grey: number) => ({
    data: new Uint8Array(64 * 36 * 4).fill(grey),
    width: 64,
    height: 36,
  });
  const grey = measureFrameQuality(flat(128), null, null);
  // An even grey gets the whole 0.58 for its brightness and nothing for contrast.
  assert.deepEqual([grey.sharpness, Math.round(grey.exposure * 100), grey.motion], [0, 58, null]);
  assert.equal(measureFrameQuality(flat(0), null, null).exposure, 0);
  // On an even picture every shift fits equally well, so the first one tried stays.
  assert.deepEqual(measureFrameQuality(flat(128), grey.luma, null).motion, { dx: -3, dy: -3 });

  /** A texture that moves to the left by two pixels a frame. */
  const pan = (frame: number) => ({
    ...flat(0),
    data: flat(0).data.map((_, at) => {
      // There are four bytes to a pixel and 256 to a row. What is at column x was at x + 2 a frame
      // earlier, hence the expected dx of 2.
      const [x, y] = [(Math.floor(at / 4) % 64) + 2 * frame, Math.floor(at / 256)];
      return 128 + 90 * Math.sin(x * 0.9) * Math.cos(y * 0.7 + x * 0.3);
    }),
  });
  const first = measureFrameQuality(pan(0), null, null);
  const second = measureFrameQuality(pan(1), first.luma, first.motion);
  const third = measureFrameQuality(pan(2), second.luma, second.motion);
  assert.deepEqual(
    [second.motion, third.motion],
    [
      { dx: 2, dy: 0 },
      { dx: 2, dy: 0 },
    ],
  );
  // The second frame has no earlier motion to compare with and gets exp(−0.5), about 0.61. The
  // third moves on just the same and gets 0.68 + 0.32 × 0.61, about 0.87.
  assert.ok(second.stability < 0.62 && third.stability > 0.86, `${third.stability}`);
  assert.equal(frameStabilityScore({ dx: 0, dy: 0 }, null, Number.NaN), 0);

  // Just the first and the last cell of the top row are covered, which balance out in the middle.
  const edges = new Uint8Array(18 * 32).map((_, cell) => (cell % 17 === 0 && cell < 18 ? 1 : 0));
  assert.ok(Math.abs((horizontalSubjectCenteredness(edges, null) ?? 0) - 1) < 1e-9);
  const face = { x: 0.4, y: 0.1, w: 0.2, h: 0.3 };
  const judged = geometryQuality(1, grey, { occ: new Uint8Array(18 * 32), face });
  assert.deepEqual([judged.subjectPresence, judged.subjectCenteredness], [1, 1]);
  assert.deepEqual([geometryStamps(60).length, geometryStamps(1000).length], [120, 420]);
  assert.deepEqual(geometryStamps(0.3), [0]);
});
