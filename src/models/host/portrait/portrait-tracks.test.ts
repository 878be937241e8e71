import assert from "node:assert/strict";
import { readdir, readFile, rename, rm, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import test from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { type Drawn, writeDrawnFilm } from "../../../../tests/drawn-people.ts";
import { writeFaceGraphs } from "../../../../tests/face-graphs.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { writePortraitGraphs } from "../../../../tests/portrait-graphs.ts";
import { until } from "../../../../tests/processes.ts";
import { smallDisk } from "../../../../tests/small-disk.ts";
import { FaceModel } from "../../runtime/faces/face-model.ts";
import { facePoint, type PortraitReading } from "../../runtime/portrait/look.ts";
import { PortraitModel } from "../../runtime/portrait/portrait-model.ts";
import { PortraitTracks } from "./portrait-tracks.ts";

const FPS = 30_000 / 1001;
/** Frames look alike after so many. */
const CYCLE = 61;

/** Arguments for a film whose frames tell their numbers. */
function numberedFilm(seconds: number, rate = "30000/1001"): string[] {
  // Frame N is a plain grey of 4 × (N mod 61), at most 240, so it fits in a byte. The steps of
  // four let a value that is off by one after the colour conversion still round to the right
  // number.
  const frames = `color=s=32x32:r=${rate}:d=${seconds},format=gray,geq=lum='4*mod(N,${CYCLE})'`;
  return ["-f", "lavfi", "-i", frames, "-c:v", "libx264", "-qp", "0", "-pix_fmt", "yuv444p"];
}

/** Tracks whose model sees nothing but a frame's number, and the numbers that it saw. */
function numberReader(folder: string, beforeFrame = async () => {}) {
  const seen: number[] = [];
  async function read(rgba: Uint8Array): Promise<PortraitReading> {
    await beforeFrame();
    // A grey of 56 gives 14. The number travels as the focus because that is stored as one byte
    // and comes back unchanged.
    const focus = Math.round((rgba[0] as number) / 4);
    seen.push(focus);
    const parts = new Uint8Array(256 * 256 * 4);
    return { depth: new Uint8Array(6), depthWidth: 3, depthHeight: 2, parts, focus, face: null };
  }
  const tracks = new PortraitTracks(folder, () => ({ ffmpeg: "ffmpeg", ffprobe: "ffprobe", read }));
  // Gives null for a pending frame and for an unknown film alike; tests that need the difference
  // ask `tracks.at` themselves.
  const numberAt = (time: number) => {
    const told = tracks.at("film", time);
    return "reading" in told ? told.reading.focus : null;
  };
  return { tracks, seen, numberAt };
}

test("a playing film is read ahead once, and each frame's reading is found at its time", async () => {
  await using media = await mediaFolder();
  const film = await media.make("film.mp4", ...numberedFilm(21));
  const { tracks, seen, numberAt } = numberReader(media.path("portrait"));
  assert.deepEqual(tracks.at("film", 0), { unknown: true });
  tracks.source("film", film);
  assert.deepEqual(tracks.at("film", 0), { pending: true });
  // Only `seen` is polled here. Asking for time 0 again once its reading is there would put the
  // second piece ahead of the third and change the order checked below.
  for (const frames of [150, 300, 450, 630]) await until(() => seen.length >= frames);
  await until(() => numberAt(10) !== null);
  // The second piece came last.
  const numberOf = (second: number) => Math.floor(second * FPS) % CYCLE;
  // The one question at 0 queues the pieces as first, third, second. A full piece has ceil(10 ×
  // 29.97) = 300 frames, so the read at index 300 opens the third: floor(20.01 × 29.97) = 599, and
  // 599 mod 61 = 50.
  assert.deepEqual([seen[0], seen[300], seen.at(-1)], [0, 20.01, 19.99].map(numberOf));

  const again = numberReader(media.path("portrait"));
  again.tracks.source("film", film);
  for (let frame = 0; frame < 629; frame++) {
    assert.equal(again.numberAt((frame + 0.5) / FPS), frame % CYCLE, `in the middle of ${frame}`);
  }
  // 29.97 is slightly less than the true rate, so these times fall just after a frame begins,
  // where a rounding slip would give its neighbour.
  for (let frame = 0; frame < 300; frame++) {
    assert.equal(again.numberAt(frame / 29.97), frame % CYCLE, `where ${frame} begins`);
  }
  // Pieces past the film's end are still asked for on the way, but they give up before any frame
  // reaches the model.
  assert.deepEqual(again.seen, []);
});

// At 1.5 frames a second, 18 scenes last 12 seconds, so the second piece begins with frame 15. It
// stays with the left person only if it is handed the face from the end of the first piece.
test("of two people, the effects stay with one through the film", async () => {
  await using media = await mediaFolder();
  // As they nod, the left one is the surer face at first, and the right one when the second piece begins.
  const scenes = Array.from({ length: 18 }, (_, at): Drawn[] => [
    { x: 170, y: 180, size: 120, tilt: 8 * Math.sin((at + 35) / 4) },
    { x: 470, y: 182, size: 110, tilt: 8 * Math.cos((at + 35) / 3) },
  ]);
  const film = await writeDrawnFilm(media.path("two.mp4"), scenes, 1.5);
  const { depthModel: depth, personModel: parts } = await writePortraitGraphs(
    media.path("portrait"),
  );
  const faces = new FaceModel((await writeFaceGraphs(media.path("faces"))).faceDir);
  const model = new PortraitModel({ depth, parts }, faces);
  const read = model.read.bind(model);
  const tools = { ffmpeg: "ffmpeg", ffprobe: "ffprobe", read };
  const tracks = new PortraitTracks(media.path("readings"), () => tools);
  tracks.source("film", film);
  let sides = "";
  for (const frame of scenes.keys()) {
    const { face } = await until(() => {
      const told = tracks.at("film", (frame + 0.5) / 1.5);
      return "reading" in told ? told.reading : null;
    });
    // A frame without a face counts as "R", so losing the face fails the test just as switching to
    // the other person does.
    sides += face && facePoint(face, "noseTip").x < 0.5 ? "L" : "R";
  }
  model.close();
  faces.close();
  assert.equal(sides, "L".repeat(18));
});

test("what is looked at last is read next", async () => {
  await using media = await mediaFolder();
  const film = await media.make("film.mp4", ...numberedFilm(25, "5"));
  const { tracks, seen, numberAt } = numberReader(media.path("portrait"));
  tracks.source("film", film);
  // The first question starts its piece at once, so the later two can only reorder what waits
  // behind it. The question at 10 comes last, and its piece goes before the one at 20: 50, 50 and
  // 25 frames.
  for (const second of [0, 20, 10]) assert.equal(numberAt(second), null);
  await until(() => seen.length === 125);
  await until(() => numberAt(20) !== null);
  assert.deepEqual(
    [seen[0], seen[50], seen[100]],
    [0, 50, 100].map((frame) => frame % CYCLE),
  );

  // Where all but the first piece was tidied away, the next one is needed soonest.
  const folder = media.path("portrait");
  for (const name of await readdir(folder)) {
    if (!name.endsWith("-0.portrait")) await rm(join(folder, name));
  }
  const again = numberReader(folder);
  again.tracks.source("film", film);
  // This has to succeed at the first try, as the first piece is loaded from the disk within the
  // call. Since its reading is there, the pieces after it are queued with the nearest in front.
  assert.equal(again.numberAt(0), 0);
  await until(() => again.seen.length === 75);
  await until(() => again.numberAt(20) !== null);
  assert.deepEqual([again.seen[0], again.seen[50]], [50, 100 % CYCLE]);
});

test("a film that takes another's place isn't read as that one", async () => {
  await using media = await mediaFolder();
  const film = await media.make("film.mp4", ...numberedFilm(1));
  const { tracks, seen, numberAt } = numberReader(media.path("portrait"));
  tracks.source("film", film);
  // The source still holds the state of the one-second film, while its path now leads to the
  // two-second one.
  await rename(await media.make("other.mp4", ...numberedFilm(2)), film);
  assert.equal(numberAt(0), null);
  await until(() => "unknown" in tracks.at("film", 0));
  // All ceil(2 × 29.97) = 60 frames of the new film are read before its state is compared and the
  // result dropped.
  assert.equal(seen.length, 60);
  tracks.source("other", film);
  await until(() => "reading" in tracks.at("other", 0));
  // Only the readings made under the key "other" were written.
  assert.equal((await readdir(media.path("portrait"))).length, 1);
});

test("a film that is moved while it is read is read at its new place at once", async (t) => {
  await using media = await mediaFolder();
  const film = await media.make("film.mp4", ...numberedFilm(1));
  // The move happens before the first frame's reading is given. Later calls fail to rename and
  // merely name the same new path again.
  const { tracks, numberAt } = numberReader(media.path("portrait"), async () => {
    await rename(film, `${film}.moved`).catch(() => {});
    tracks.source("film", `${film}.moved`);
  });
  tracks.source("film", film);
  // With the clock standing still, a failure that was noted would block the piece for good, so a
  // reading can only turn up if the move wasn't counted as one.
  t.mock.method(performance, "now", () => 0);
  await until(() => numberAt(0) === 0);
});

/**
 * Each damage returns other bytes and leaves the good file as it is, because that is used for the
 * next case and for the comparison. The offset 16 + 4 × 30 is only right for a film of 30 frames,
 * so the table depends on the one-second film below.
 */
const damages: [name: string, damage: (file: Buffer) => Buffer][] = [
  ["nothing in it", () => Buffer.alloc(0)],
  ["other bytes", (file) => Buffer.alloc(file.length, "garbage")],
  ["too little in it", (file) => file.subarray(0, file.length - 1)],
  ["more frames than there are", (file) => withNumber(file, 8, 5000)],
  ["a reading without bytes", (file) => withNumber(file, 16, 0)],
  ["a broken reading", (file) => Buffer.from(file).fill(0xff, 16 + 4 * 30, 16 + 4 * 30 + 50)],
];
function withNumber(file: Buffer, at: number, value: number): Buffer {
  const changed = Buffer.from(file);
  changed.writeUInt32LE(value, at);
  return changed;
}

test("a damaged file of readings is made anew", async () => {
  await using media = await mediaFolder();
  const film = await media.make("film.mp4", ...numberedFilm(1));
  const folder = media.path("portrait");
  const first = numberReader(folder);
  first.tracks.source("film", film);
  await until(() => first.numberAt(0) !== null);
  const [name = ""] = await readdir(folder);
  const file = await readFile(join(folder, name));
  for (const [what, damage] of damages) {
    await writeFile(join(folder, name), damage(file));
    const { tracks, seen, numberAt } = numberReader(folder);
    tracks.source("film", film);
    assert.equal(numberAt(0), null, what);
    // Half a second is 0.5 × 29.97 ≈ 14.99 frames in, which is frame 14.
    await until(() => numberAt(0.5) === 14);
    assert.equal(seen.length, 30, what);
    assert.deepEqual(await readFile(join(folder, name)), file, what);
  }
});

test("a film whose disk goes while it is read isn't kept as a shorter one", async (t) => {
  await using media = await mediaFolder();
  // A Matroska file can still be read up to where it is cut, which an MP4 with its index at the
  // end can't.
  const film = await media.make("film.mkv", ...numberedFilm(4));
  await truncate(film, 4000); // so that it ends early, as it would without its disk
  const folder = media.path("portrait");
  let isThere = true;
  const { tracks, numberAt } = numberReader(folder, async () => {
    if (isThere) await rename(film, `${film}.away`);
    isThere = false;
  });
  tracks.source("film", film);
  const { mock: complaint } = t.mock.method(console, "error", () => {});
  assert.equal(numberAt(0), null);
  await until(() => complaint.callCount() > 0);
  assert.match(String(complaint.calls[0]?.arguments), /film\.mkv went away while it was read/);
  assert.equal(numberAt(0), null);
  // The folder is only made right before a piece is written, so it may not exist at all.
  assert.deepEqual(await readdir(folder).catch(() => []), []);

  await rename(`${film}.away`, film);
  // The real clock is taken out first, or the mock would call itself without end. Moving it on by
  // 60 seconds lets the noted failure lapse, and the same cut film is then accepted because its
  // file is there.
  const { now } = performance;
  t.mock.method(performance, "now", () => now.call(performance) + 60_000);
  await until(() => numberAt(0) === 0);
});

test("on a full disk, readings are there for as long as somebody looks", async (t) => {
  await using disk = await smallDisk(16);
  if (!disk) return t.skip("no disk can be mounted here");
  await using media = await mediaFolder();
  const film = await media.make("film.mp4", ...numberedFilm(3));
  const { tracks, seen, numberAt } = numberReader(join(disk.path, "portrait"));
  tracks.source("film", film);
  const { mock: complaint } = t.mock.method(console, "error", () => {});
  // 1.51 × 29.97 ≈ 45.3, so this is frame 45, found in the piece held in memory.
  await until(() => numberAt(1.51) === 45);
  assert.match(String(complaint.calls[0]?.arguments), /only kept in memory \(.*ENOSPC/);
  assert.equal(numberAt(0), 0);
  // Exactly one pass over the film: the failed write didn't cause it to be read again.
  assert.equal(seen.length, 90);
  assert.deepEqual(await readdir(join(disk.path, "portrait")), []);
});

test("no film is read ahead while somebody waits for a frame", async () => {
  await using media = await mediaFolder();
  const film = await media.make("film.mp4", ...numberedFilm(1));
  const { tracks, seen, numberAt } = numberReader(media.path("portrait"));
  tracks.source("film", film);
  const frame = Promise.withResolvers<string>();
  // Stays unfinished until the promise is resolved below, which keeps the tracks from giving any
  // frame to the model.
  const live = tracks.first(() => frame.promise);
  assert.equal(numberAt(0), null);
  // Long enough for the film to be opened and its first frame to come up to the wait for its turn.
  await wait(1500);
  assert.equal(seen.length, 0);
  frame.resolve("its reading");
  assert.equal(await live, "its reading");
  await until(() => numberAt(0) === 0);
});
