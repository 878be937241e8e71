/*
 * Checks how faces are followed through films and photos. The film and photo tests go through one
 * shared lane that runs on made face graphs, so that reading, sighting and tracking work together.
 * The tests further down feed `FaceTracker` and the alignment helpers by hand, with embeddings of
 * two numbers, so that the expected tracks can be worked out on paper.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import {
  drawnPicture,
  drawPeople,
  meeting,
  writeDrawnFilm,
} from "../../../../tests/drawn-people.ts";
import { writeFaceGraphs } from "../../../../tests/face-graphs.ts";
import { startLane } from "../../../../tests/lanes.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { cosine } from "../../runtime/cosine.ts";
import {
  FACE_TEMPLATE,
  type FacePoints,
  faceQuality,
  similarityTransform,
} from "../../runtime/faces/align-face.ts";
import { FaceModel } from "../../runtime/faces/face-model.ts";
import { type FaceSighting, faceSightings } from "./face-sightings.ts";
import { FaceTracker } from "./face-tracker.ts";

const media = await mediaFolder();
const lane = startLane(await writeFaceGraphs(media.path("models")));
// The lane stops first, because its graphs and films lie in the folder that is disposed of next.
after(async () => {
  await lane.shutdown();
  await media[Symbol.asyncDispose]();
});

test("people who cross, hide and come back are followed as long as they are seen", async () => {
  const film = await writeDrawnFilm(media.path("meeting.mp4"), meeting(), 2);
  const told: number[] = [];
  const scan = await lane.scanFaces(film, false, (fraction) => told.push(fraction));
  assert.ok(scan);
  assert.deepEqual([scan.durationSec, scan.stepSec, scan.frames, told.at(-1)], [6, 0.5, 12, 1]);
  const spans = scan.tracks.map(({ from, to, face }) => [from, to, brightness(face)]);
  assert.deepEqual(spans.sort(), [
    [0, 1, "dark"],
    [0, 2.5, "light"],
    [2, 4, "dark"],
    [4.5, 5.5, "light"],
  ]);
  for (const { boxes, embedding, quality } of scan.tracks) {
    assert.ok(Math.abs(cosine(embedding, embedding) - 1) < 1e-6);
    assert.ok(quality > 0.4 && quality <= 1);
    assert.ok(boxes.every(([, x, , w]) => x > 0 && x + w < 1));
  }
});

test("a photo's faces are tracks of one moment, however the phone was held", async () => {
  const photo = media.path("photo.jpg");
  const people = [{ x: 180, y: 170, size: 110 }];
  // Orientation 6 asks for a quarter turn clockwise, so the 640 × 360 pixels stored here are shown
  // as 360 × 640.
  await drawPeople(640, 360, people).withMetadata({ orientation: 6 }).toFile(photo);
  const scan = await lane.scanFaces(photo, true);
  assert.deepEqual([scan?.durationSec, scan?.stepSec, scan?.frames], [0, 0.5, 1]);
  assert.deepEqual(
    scan?.tracks.map(({ id, from, to }) => [id, from, to]),
    [[1, 0, 0]],
  );
});

test("a face that the model finds no numbers for costs no other one", async () => {
  const faces = new FaceModel(media.path("models"));
  // One answer for each call of `embed`: the first face gets NaN and has to be dropped, the second
  // has to come through unharmed.
  const answers = [
    [Number.NaN, Number.NaN],
    [1, 0],
  ];
  const embed = async () => Float32Array.from(answers.shift() ?? []);
  const people = [160, 460].map((x) => ({ x, y: 180, size: 110 }));
  const frame = await drawnPicture(640, 360, people);
  const found = await faceSightings(frame, { faces, identity: { embed } as never });
  faces.close();
  assert.deepEqual(
    found.map(({ embedding }) => [...embedding]),
    [[1, 0]],
  );
});

test("without both models there are no tracks", async () => {
  await using bare = startLane({ faceDir: media.path("models") });
  assert.equal(await bare.scanFaces("film.mp4", false), null);
});

/** A face of somebody, at a place from the left. */
function sighting(who: number[], x: number, frontal = 1): FaceSighting {
  // The single byte of `aligned` tells later which sighting a track took its picture from: a
  // frontal of 11/12 becomes 91.
  const face = { aligned: new Uint8Array([frontal * 100]), embedding: Float32Array.from(who) };
  return { ...face, box: { x, y: 0, w: 0.2, h: 0.2 }, score: 0.8, eyeDistance: 40, frontal };
}
const [ANNA, BO] = [
  [1, 0],
  [0, 1],
];

test("a track ends with a gap, and goes on with the same person in the same place", () => {
  const tracker = new FaceTracker(1.25);
  tracker.add(0, [sighting(ANNA, 0), sighting(BO, 0.1)]);
  tracker.add(0.5, [sighting(BO, 0.02), sighting(ANNA, 0.08)]); // they have swapped places
  // Anna was last seen a second ago, within the 1.25 allowed, so one of the two carries on track 1
  // and the other starts track 3. Bo's next sighting at 2 comes 1.5 after his last, too late for
  // track 2, so it starts track 4.
  tracker.add(1.5, [sighting(ANNA, 0.08), sighting(ANNA, 0.06)]); // Bo is gone, two could be Anna
  tracker.add(2, [sighting(BO, 0.02)]);
  const spans = tracker.finish().map(({ id, from, to }) => [id, from, to]);
  assert.deepEqual(spans, [
    [1, 0, 1.5],
    [2, 0, 0.5],
    [3, 1.5, 1.5],
    [4, 2, 2],
  ]);
});

test("a track is summed up by its five best sightings", () => {
  const tracker = new FaceTracker(1);
  // The steps of 1 just fit the allowed gap, and the two embeddings have a cosine of 0.6, so all
  // twelve sightings stay one track. The seven with a frontal of 0 must not colour the embedding.
  // The best is the last: 0.8 × 11/12 gives the quality of 0.733.
  for (let at = 0; at < 12; at++) {
    tracker.add(at, [sighting(at < 7 ? ANNA : [0.6, 0.8], 0, at < 7 ? 0 : at / 12)]);
  }
  const [track, ...others] = tracker.finish();
  assert.deepEqual([others.length, track?.boxes.length], [0, 12]);
  assert.deepEqual([track?.quality, track?.face[0]], [0.733, Math.trunc(1100 / 12)]);
  assert.ok(cosine(track?.embedding ?? [], [0.6, 0.8]) > 0.999999);
});

test("a face is judged and turned by its five points", () => {
  const template = FACE_TEMPLATE.map(([x, y]) => ({ x, y })) as FacePoints;
  const { a, b, tx, ty } = similarityTransform(template, FACE_TEMPLATE);
  assert.deepEqual([a, b, tx, ty].map(Math.round), [1, 0, 0, 0]);
  assert.ok(faceQuality(template).frontal > 0.7);
  const aside = template.with(2, { x: 80, y: 72 }) as FacePoints;
  assert.equal(faceQuality(aside).frontal, 0);
  // Points that coincide give no scale or angle, so what remains is a plain shift: 7 − 5 and 9 −
  // 5.
  const point = { x: 5, y: 5 };
  const moved = similarityTransform(
    [point, point],
    [
      [7, 9],
      [7, 9],
    ],
  );
  assert.deepEqual(moved, { a: 1, b: 0, tx: 2, ty: 4 });
});

function brightness(face: Uint8Array): "light" | "dark" {
  return face.reduce((sum, value) => sum + value, 0) / face.length > 110 ? "light" : "dark";
}
