/*
 * Runs the vision tools from call to receipt on small films and photos made for the tests, with
 * real files and little model graphs written on the spot. One lane, one project folder and one set
 * of needs serve all tests, so files that one test lands are there for the next. The last part
 * checks without any film which moments are looked at. The first import has to stay first, as it
 * runs before the modules under test are loaded.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { copyFile, mkdir, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { after, test } from "node:test";
import sharp from "sharp";
import { writeBoxGraphs } from "../../../tests/box-graphs.ts";
import { drawPeople, writeDrawnFilm } from "../../../tests/drawn-people.ts";
import { writeFaceGraphs } from "../../../tests/face-graphs.ts";
import { filmHidingThing, placeOfThing, pointOnThing } from "../../../tests/hiding-thing.ts";
import { callTool, kitNeeds } from "../../../tests/kit-needs.ts";
import { startLane } from "../../../tests/lanes.ts";
import { mediaFolder } from "../../../tests/made-media.ts";
import { writeObjectGraphs } from "../../../tests/object-graphs.ts";
import { writePersonGraph } from "../../../tests/person-graph.ts";
import { writePortraitGraphs } from "../../../tests/portrait-graphs.ts";
import { probeFile } from "../../models/runtime/films/probe-file.ts";
import { sampleTimes } from "./detect-faces.ts";
import { colorTimes } from "./measure-color.ts";
import { visionKit } from "./vision-tools.ts";

const media = await mediaFolder();
const people = media.path("people.onnx");
await writePersonGraph(people);
const followers = {
  objectDir: await writeObjectGraphs(media.path("edgetam")),
  boxDir: await writeBoxGraphs(media.path("nanotrack")),
  mattesDir: media.path("mattes"),
};
const lane = startLane({
  ...followers,
  ...(await writeFaceGraphs(media.path("faces"))),
  ...(await writePortraitGraphs(media.path("portrait"))),
  personModel: people,
});
// The lane stops before the folder that holds its models and films is removed.
after(async () => {
  await lane.shutdown();
  await media[Symbol.asyncDispose]();
});

const project = media.path("project");
await mkdir(join(project, "generated"), { recursive: true });
/**
 * Only the needs that these tests touch are replaced, and the casts hide what is missing from
 * them. A tool that begins to use another part of the lanes or of `people` needs it added here.
 */
const { needs } = kitNeeds({
  lanes: { models: lane } as never,
  people: { identify: async () => [[{ id: "p1", name: "Maya" }]] } as never,
  // The path serves as the signature, so two calls on one path count as the same content.
  registerMedia: async (paths) => paths.map((path) => ({ path, contentSig: path }) as never),
  projectFolder: async () => project,
  // Copies under the file's own name, so a second landing of that name overwrites the first. The
  // asset id is the same for each file.
  async bringIn(_ctx, [made = ""]) {
    const inProject = `generated/${basename(made)}`;
    await copyFile(made, join(project, inProject));
    return [{ path: made, inProject, assetId: "a1" }];
  },
});
const tools = visionKit(needs);
const call = (name: string, args: object) => callTool(tools, name, args);
const film = filmHidingThing(media.path("film.mp4"));

test("a thing is followed by its box, and by its points also where it hides", async () => {
  const { receipt: grid, images } = await call("follow_objects", { path: film, t: 0.1 });
  assert.deepEqual([grid.t, grid.width, grid.height, images.length], [0.1, 320, 180, 1]);

  const marked = { t: 0.1, box: placeOfThing(0.1) };
  // Sixteen frames at 30 a second: times are the middles of frames, so the first is 1/60 s, or
  // 0.017. Followed by its box, the thing is never reported lost.
  const byBox = (await call("follow_objects", { path: film, objects: [marked] })).receipt;
  assert.deepEqual([byBox.times.length, byBox.times[0], byBox.every], [16, 0.017, 0.033]);
  assert.deepEqual([byBox.objects[0].seen, byBox.objects[0].lost], [1, []]);

  const objects = [{ t: 0.1, points: [pointOnThing(0.1)] }];
  const byPoints = (await call("follow_objects", { path: film, objects, every: 0.1 })).receipt;
  const [{ boxes, seen, lost }] = byPoints.objects;
  // It hides for three of sixteen frames: 13/16 is 0.81, and three frames last the 0.1 s between
  // 0.2 and 0.3. The third box, at steps of 0.1 s, falls into that gap and is null.
  assert.deepEqual([seen, lost], [0.81, [[0.2, 0.3]]]);
  assert.equal(boxes[2], null);
  const [x = 0] = boxes[0];
  assert.ok(Math.abs(x - (placeOfThing(0)?.x ?? 1)) < 0.02, `${x}`);

  // The mark at 0.1 s lies before the start at 0.2. The film's end shows as 16/30 s, rounded to
  // thousandths.
  await assert.rejects(
    call("follow_objects", { path: film, from: 0.2, objects: [marked] }),
    /^Error: pick_outside: .*\(0.2–0.53. s\)$/,
  );
  // All four numbers are shares of the picture, but a box without width holds nothing.
  await assert.rejects(
    call("follow_objects", { path: film, objects: [{ t: 0, box: { x: 0, y: 0, w: 0, h: 1 } }] }),
    /^Error: objects\[0\]: give t/,
  );
});

test("what is cut out lands in the project, once", async () => {
  const objects = [{ t: 0.1, points: [pointOnThing(0.1)] }];
  const { receipt, images } = await call("cut_out", { path: film, objects });
  const path = join(project, "generated", "film-cutout.webm");
  assert.deepEqual(
    [receipt.path, receipt.inProject, receipt.assetId, receipt.format, receipt.emptyFrames],
    [path, "generated/film-cutout.webm", "a1", "webm vp9 with alpha", 3],
  );
  const preview = sharp(Buffer.from(images[0]?.data ?? "", "base64"));
  const { width } = await preview.metadata();
  // Three pictures, each 640 wide, stand side by side in the preview.
  assert.equal(width, 3 * 640);
  // The thing is red, and magenta is around it. In the middle it hides.
  const { data } = await preview.removeAlpha().raw().toBuffer({ resolveWithObject: true });
  // Reads the blue of the pixel where the thing is at `t`, in the picture that begins `left`
  // pixels from the edge. Rows are 1920 pixels of three bytes, and blue is the third. Red has
  // little blue and magenta much, so a low value means the thing and a high one what is around it.
  const blueAt = (t: number, left: number) => {
    const { x, y } = pointOnThing(t);
    return data[3 * (Math.round(y * 360) * 3 * 640 + left + Math.round(x * 640)) + 2] ?? 0;
  };
  // The first picture shows the thing at its early place and magenta at its late one; the third,
  // from 1280 on, shows it at its late place.
  assert.ok(blueAt(0.08, 0) < 90 && blueAt(0.4, 0) > 180, `${blueAt(0.08, 0)} ${blueAt(0.4, 0)}`);
  assert.ok(blueAt(0.45, 1280) < 90, `${blueAt(0.45, 1280)}`);

  // The second call gives the same receipt. Once the file is deleted, the next call has to make it
  // again, and under the same name: without new work the folder would be empty.
  assert.deepEqual((await call("cut_out", { path: film, objects })).receipt, receipt);
  await rm(path);
  await call("cut_out", { path: film, objects });
  assert.deepEqual(await readdir(join(project, "generated")), ["film-cutout.webm"]);
  // Scratch folders carry the process id, so those of other runs don't count. If the parent folder
  // doesn't exist, nothing was left.
  const left = await readdir(join(tmpdir(), "tavren-vision")).catch(() => []);
  assert.deepEqual(
    left.filter((name) => name.includes(`-${process.pid}-`)),
    [],
  );
});

test("people are cut out of a photo, and each output says what it is", async () => {
  const photo = media.path("50%3d.png"); // to ffmpeg, many photos
  await drawPeople(320, 180, [{ x: 160, y: 90, size: 80 }]).toFile(photo);
  const { receipt, images } = await call("cut_out", { path: photo, output: "matte" });
  assert.deepEqual([receipt.inProject, receipt.format], ["generated/50%3d-matte.png", "png gray"]);
  assert.equal(images.length, 1);
  // A photo's receipt tells how much was kept but has no count of frames.
  assert.ok(receipt.kept > 0.02 && !("frames" in receipt), JSON.stringify(receipt));
  // Each option is refused by its own error: `subject` for a film, `objects` for a photo, and a
  // photo where not even people are to be kept.
  const refused: [object, RegExp][] = [
    [{ path: film, subject: true }, /^Error: subject_is_for_photos: /],
    [{ path: photo, objects: [{ t: 0, points: [{ x: 0, y: 0 }] }] }, /^Error: objects_are_for_/],
    [{ path: photo, people: false }, /^Error: nothing_kept: /],
  ];
  for (const [args, why] of refused) await assert.rejects(call("cut_out", args), why);
});

test("faces come with who they are, and with the room beside them", async () => {
  const path = await writeDrawnFilm(
    media.path("talk.mp4"),
    [[{ x: 180, y: 170, size: 110 }], []],
    1,
  );
  // Times come back in order and once each; 9 is past the end and "now" is no number, so both are
  // dropped without an error. The second picture has nobody in it, yet its frame is listed with no
  // faces.
  const { receipt } = await call("detect_faces", { path, times: [1.5, 0.5, 0.5, 9, "now"] });
  assert.deepEqual(
    receipt.frames.map(({ t, faces }: { t: number; faces: unknown[] }) => [t, faces.length]),
    [
      [0.5, 1],
      [1.5, 0],
    ],
  );
  const [
    {
      faces: [face],
    },
  ] = receipt.frames;
  assert.deepEqual([face.personId, face.name], ["p1", "Maya"]);
  const { mostFaces, faces, free } = receipt.overall;
  // With one face in the whole film, the area of all faces is that face's own box.
  assert.deepEqual([mostFaces, faces], [1, [face.x, face.y, face.w, face.h]]);
  assert.ok(free[0][0] > 0.4, JSON.stringify(free));
});

test("colours are measured in numbers and in pictures", async () => {
  const path = await media.make("red.mp4", "-f", "lavfi", "-i", "color=red:s=64x36:r=5:d=2");
  // The second region has no height and is left out of the measurements, as is the unknown scope
  // below; neither fails the call.
  const regions = [
    { x: 0, y: 0, w: 0.5, h: 1, label: "wall" },
    { x: 0, y: 0, w: 1 },
  ];
  const scopes = ["waveform", "colour", "waveform"];
  const { receipt, images } = await call("measure_color", { path, count: 2, regions, scopes });
  assert.deepEqual([receipt.scopes, images.length], [["waveform", "waveform"], 2]);
  const [{ t, r, b, regions: measured }] = receipt.frames;
  assert.ok(t === 0.5 && r.mean > 240 && b.mean < 10, JSON.stringify(receipt.frames[0]));
  assert.deepEqual(
    measured.map(({ label }: { label: string }) => label),
    ["wall"],
  );
});

test("a recording that doesn't say how long it is can be looked into", async () => {
  // Written as a live stream, the file carries no duration in its header.
  const source = ["-f", "lavfi", "-i", "color=red:s=64x36:r=5:d=2", "-c:v", "libvpx"];
  const path = await media.make("recorded.webm", ...source, "-live", "1");
  const timesIn = async (args: object) =>
    (await call("measure_color", { path, ...args })).receipt.frames.map(
      ({ t }: { t: number }) => t,
    );
  // Each moment is the middle of an equal part: 0.5 to 1.5 in two parts gives 0.75 and 1.25. The
  // last case names no end, so the length of 2 s has to be found in some other way than from the
  // header.
  assert.deepEqual(await timesIn({ from: 0.5, to: 1.5, count: 2 }), [0.75, 1.25]);
  assert.deepEqual(await timesIn({ times: [1] }), [1]);
  assert.deepEqual(await timesIn({ count: 2 }), [0.5, 1.5]);
});

test("a film's depth becomes a film of the project", async () => {
  const path = await writeDrawnFilm(media.path("one.mp4"), [[{ x: 300, y: 170, size: 110 }]], 5);
  // So little blur counts as none, and without an effect there is nothing to make.
  await assert.rejects(call("portrait_video", { path, blur: 0.004 }), /^Error: nothing_to_do: /);
  const { receipt } = await call("portrait_video", { path, output: "depth" });
  // Depth alone applies no effects, so the receipt doesn't name them.
  assert.deepEqual(
    [receipt.inProject, receipt.format, receipt.frames, receipt.effects],
    ["generated/one-depth.mp4", "mp4 h264 gray, full range, white near", 1, undefined],
  );
  assert.ok((await probeFile("ffprobe", receipt.path)).video);
});

/**
 * The clip plays seconds 10 to 20 of its film. Two parts of 5 s have their middles at 12.5 and
 * 17.5, in seconds of the film and not of the clip.
 */
const clip = { source: [10, 20] } as never;
/**
 * Faces are looked for every half second, from 0.25 on; in 1.2 s the third moment, 1.25, would be
 * past the end. A photo has the one moment 0, whatever times are asked for.
 */
const moments: [what: string, times: number[], expected: number[]][] = [
  [
    "a clip's colours",
    colorTimes({ count: 2 }, { kind: "video", durationSec: 60, clip }),
    [12.5, 17.5],
  ],
  ["no fewer than one colour", colorTimes({ count: 0 }, { kind: "video", durationSec: 6 }), [3]],
  ["faces of a short film", sampleTimes({}, { kind: "video", durationSec: 1.2 }), [0.25, 0.75]],
  ["faces of a photo", sampleTimes({ times: [3] }, { kind: "image", durationSec: 0 }), [0]],
];
for (const [what, times, expected] of moments) {
  test(`moments for ${what}`, () => assert.deepEqual(times, expected));
}

test("a film of ten minutes is looked at 600 times at most", () => {
  // Steps of 0.1 s would make 6000 moments. Held to 600 they spread over the whole film, 1 s
  // apart, and don't stop after its first minute.
  const times = sampleTimes({ every: 0.1 }, { kind: "video", durationSec: 600 });
  assert.deepEqual([times.length, times[0], times.at(-1)], [600, 0.5, 599.5]);
});
