/*
 * Checks the measurements on small films that ffmpeg makes on the spot, so that each cut, colour
 * and tone has a known time. Most requests go through a real lane, as `lane.measure`; the cut
 * finder and the choice of windows are also called directly. The helpers at the end turn results
 * back into numbers: `toneAt` finds when a sound gets loud, and `pixelOf` gives a picture's mean
 * colour.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readdirSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { test } from "node:test";
import { startLane } from "../../../../tests/lanes.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { programsFor, until } from "../../../../tests/processes.ts";
import type { FootageShot, SpeechExtract } from "../../../core/answers/scans.ts";
import type { SpeechRange } from "../../../core/payloads/scans.ts";
import { run } from "../../../platform/run.ts";
import { scratchFolder } from "../../model-scratch.ts";
import { footageWindows } from "./footage-windows.ts";
import { shotCuts } from "./shot-cuts.ts";

/** Cuts at 2, 4 and 8 s; a flash at 3 s, and from 5 to 7 s one colour slowly becomes another. */
const FILM = [
  "color=red:s=64x36:r=25:d=2[a]",
  "color=blue:s=64x36:r=25:d=2,drawbox=c=white:t=fill:enable='between(t,1,1.19)'[b]",
  "color=green:s=64x36:r=25:d=3[c1]",
  "color=olive:s=64x36:r=25:d=3[c2]",
  "[c1][c2]xfade=duration=2:offset=1[c]",
  "color=white:s=64x36:r=25:d=3[d]",
  "[a][b][c][d]concat=n=4",
].join(";");

test("a film's cuts, and pictures of its shots", async () => {
  await using media = await mediaFolder();
  // The flash and the slow change must not count as cuts, so only 2, 4 and 8 are expected below.
  const film = await media.make("film.mp4", "-filter_complex", FILM, "-g", "25");
  const photo = await media.make("photo.png", "-f", "lavfi", "-i", "color=red:s=900x90:d=0.04");
  await using lane = startLane();
  const shotsOf = async (path: string, kind: "video" | "image", durationSec: number) => {
    const asset = { id: "a", kind, durationSec };
    return (await lane.measure(path, { op: "footage", asset, perVideo: 3 })) as FootageShot[];
  };
  assert.deepEqual(await lane.measure(film, { op: "cuts" }), [2, 4, 8]);

  // In a stream, ffmpeg would go on to the next whole picture, and here there is only the first one.
  const once = ["-c:v", "libx264", "-g", "250", "-sc_threshold", "0"];
  const stream = await media.make("film.ts", "-i", film, ...once);
  for (const path of [film, stream]) {
    // The editor takes the film for longer than it is: there is nothing to see of its last part.
    const shots = await shotsOf(path, "video", 40);
    // The cuts and the told 40 s give six segments, as 8 to 40 is divided in three. Three are
    // wanted, so those at 0, 2 and 4 are taken: 0 to 2, 4 to 8, and about 18.7 to 29.3. The last
    // lies behind the film's end, gives no pictures and is dropped.
    assert.deepEqual(
      shots.map(({ id, start, end, frames }) => [id, start, end, frames.length]),
      [
        ["a-0", 0, 2, 3],
        ["a-1", 4, 8, 3],
      ],
    );
    // The third picture is taken at 0.85 of the shot, at 1.7 s, so any blue would mean that it
    // came from behind the cut at 2 s.
    const { red, blue } = await pixelOf(shots[0]?.frames[2]?.base64);
    assert.ok(red > 200 && blue < 50, "the first shot is red to its end");
  }

  // A photo is one shot of 5 s, whatever length is told.
  const [picture, ...others] = await shotsOf(photo, "image", 0);
  assert.deepEqual([picture?.id, picture?.end, others.length], ["a-0", 5, 0]);
  assert.ok((await pixelOf(picture?.frames[0]?.base64)).red > 200);
  const broken = lane.measure(media.path("gone.mp4"), { op: "cuts" });
  await assert.rejects(broken, /^Error: ffprobe 1: .*No such file/);
});

test("of a film that lasts for days only the frames are looked at that stand for themselves", async () => {
  await using media = await mediaFolder();
  const change = "color=red:s=64x36:r=25:d=3[a];color=blue:s=64x36:r=25:d=3[b];[a][b]concat";
  // Without the threshold of 0, the encoder could put a whole picture at the change itself, and
  // both results would be 3.
  const sparse = ["-g", "50", "-sc_threshold", "0"]; // a frame every two seconds
  const live = ["-live", "1"]; // it doesn't state its length
  const film = await media.make("live.mkv", "-filter_complex", change, ...sparse, ...live);
  const cuts = (toldSec: number) => shotCuts(film, 60_000, AbortSignal.timeout(60_000), toldSec);
  // The film is the same; only the told length differs. For 6 s the change is found where it is,
  // at 3 s. For 200,000 s only the whole pictures at 0, 2 and 4 s count, and the first blue one is
  // at 4 s.
  assert.deepEqual([await cuts(6), await cuts(200_000)], [[3], [4]]);
});

test("the speech of a film whose sound begins late lies where it is heard", async () => {
  await using media = await mediaFolder();
  // Silence from 1.2 s on, and a tone from 3 s on.
  const tone = "sine=d=6,volume=0:enable='lt(t,1.8)'";
  // The picture lasts as long as the late sound: 1.2 s and 6 s.
  const picture = ["-f", "lavfi", "-i", "color=s=32x32:r=10:d=7.2"];
  const sound = ["-itsoffset", "1.2", "-f", "lavfi", "-i", tone];
  const film = await media.make("film.mp4", ...picture, ...sound);
  const alone = await media.make("alone.mp4", ...sound);
  const silent = await media.make("silent.mp4", ...picture);
  // It can't be sought to its beginning.
  const inPlace = ["-af", "aresample=async=1:first_pts=0", "-c:a", "pcm_s16le"];
  // Fills the beginning with silence, so this file's sound starts at 0 and not at 1.2 s.
  const old = await media.make("old.avi", "-i", film, "-c:v", "libx264", ...inPlace);
  const recorded = await media.make(
    "recorded.ts",
    ...["-f", "lavfi", "-i", "color=s=32x32:r=10:d=14", "-itsoffset", "3"],
    ...["-f", "lavfi", "-i", "sine=d=4:r=48000"],
  );
  // The samples between 1 and 2 s are left out, which leaves a hole in the times. If it were
  // closed up, the tone would be heard at 2 s instead of 3 s.
  const slow = "aevalsrc='0.5*sin(2*PI*800*t)*gt(t,3)':s=8000:d=5,aselect='lt(t,1)+gt(t,2)'";
  const paused = await media.make("paused.mkv", "-f", "lavfi", "-i", slow, "-c:a", "pcm_s16le");
  await using lane = startLane();
  const extract = (path: string, range?: SpeechRange) =>
    lane.measure(path, { op: "speech", range }) as Promise<SpeechExtract | null>;

  // The offset is the later of the range's start and the sound's: a range from 0.5 s still gives
  // 1.2, one from 2.5 s gives 2.5.
  const extracts: [path: string, range: SpeechRange, offset: number][] = [
    [film, undefined, 1.2],
    [film, { start: 0.5, end: 4 }, 1.2],
    [film, { start: 2.5, end: 4 }, 2.5],
    [old, { start: 0, end: 5 }, 0],
    [alone, undefined, 1.2],
    [alone, { start: 2.5, end: 4 }, 2.5],
    [paused, undefined, 0],
    [paused, { start: 0.5, end: 4 }, 0.5],
  ];
  const checks = extracts.map(async ([path, range, offset]) => {
    const found = await extract(path, range);
    assert.ok(found);
    assert.ok(Math.abs(found.offset - offset) < 0.03, `it begins at ${found.offset}`);
    // The offset and the tone's place in the extract must add up to 3 s for every file. The range
    // is part of the name because the checks run at once and would otherwise overwrite each
    // other's files.
    const heardAt = found.offset + (await toneAt(found.bytes, `${path}-${range?.start}.m4a`));
    assert.ok(Math.abs(heardAt - 3) < 0.03, `the tone is heard at ${heardAt}`);
  });
  const late = await extract(recorded);
  assert.ok(
    Math.abs((late?.offset ?? 0) - 3) < 0.05,
    `the recorded sound begins at ${late?.offset}`,
  );
  // The first range ends before the sound begins at 1.2 s, and the second film has no sound at
  // all.
  const nothing = [extract(film, { start: 0, end: 1 }), extract(silent)];
  assert.deepEqual(await Promise.all(nothing), [null, null]);
  await Promise.all(checks);
});

test("a measurement that is stopped leaves neither programs nor files", async () => {
  await using media = await mediaFolder();
  const endless = media.path("endless.mp4");
  // Nothing ever writes to this pipe, so a program that opens it hangs until it is killed.
  execFileSync("mkfifo", [endless]); // whoever reads it waits
  await using lane = startLane();
  const scratch = scratchFolder("test", 0);
  // Finding cuts is left out, since `measure` makes no folder for it.
  for (const op of ["speech", "footage"] as const) {
    const stop = new AbortController();
    const asset = { id: "a", kind: "video" as const, durationSec: 9 };
    const measuring = lane.measure(endless, { op, asset, perVideo: 1 }, stop.signal);
    // Handles the rejection from the start; otherwise it could count as unhandled before
    // `assert.rejects` is reached.
    measuring.catch(() => {});
    await until(() => programsFor(endless).length > 0);
    assert.equal(readdirSync(scratch).length, 1);
    stop.abort();
    await assert.rejects(measuring);
    // `measure` removes its folder only after its work has settled, so by then no program may be
    // left.
    await until(() => readdirSync(scratch).length === 0);
    assert.deepEqual(programsFor(endless), []);
  }
});

/** When the first loud sample of a sound comes, in seconds. */
async function toneAt(sound: Uint8Array, path: string): Promise<number> {
  await writeFile(path, sound);
  const raw = ["-ar", "8000", "-f", "f32le", "pipe:1"];
  const bytes = await run(
    "ffmpeg",
    ["-v", "error", "-i", path, ...raw],
    AbortSignal.timeout(30_000),
  );
  // The copy has a buffer of its own that holds just these bytes, as a view of floats needs.
  const samples = new Float32Array(new Uint8Array(bytes).buffer);
  // The index is a time only because the test sounds have one channel. If nothing is loud, -1
  // gives about 0 s, and the caller's check fails.
  return samples.findIndex((sample) => Math.abs(sample) > 0.05) / 8000;
}

/**
 * In the first case 0.2 and 59.95 are dropped, and the cut at 20 leaves pieces of 10 s: two before
 * it and four after. Of these six, every second one is kept, and the 5 s in its middle start 2.5 s
 * in. In the third, both halves of 0.35 s are under the least span, so the whole film is used.
 */
const windows: [what: string, cuts: number[], duration: number, most: number, starts: number[]][] =
  [
    [
      "long shots are divided, cuts at the edges ignored",
      [0.2, 59.95, 20],
      60,
      3,
      [2.5, 22.5, 42.5],
    ],
    ["a short shot is shown whole", [3], 6, 9, [0, 3]],
    ["shots too short to show leave the whole film", [0.35], 0.7, 9, [0]],
    ["nothing is known of the film's length", [4], 0, 9, [0]],
  ];
for (const [what, cuts, duration, most, starts] of windows) {
  test(`footage: ${what}`, () => {
    const found = footageWindows(cuts, duration, most);
    assert.deepEqual(
      found.map(({ start }) => start),
      starts,
    );
  });
}

async function pixelOf(base64 = "") {
  const data = ["-f", "image2pipe", "-i", `data:image/jpeg;base64,${base64}`];
  // Scaled to a single pixel, the picture gives its mean colour as three bytes.
  const raw = ["-vf", "scale=1:1", "-f", "rawvideo", "-pix_fmt", "rgb24", "pipe:1"];
  const args = ["-v", "error", ...data, ...raw];
  const [red = 0, , blue = 0] = await run("ffmpeg", args, AbortSignal.timeout(30_000));
  return { red, blue };
}
