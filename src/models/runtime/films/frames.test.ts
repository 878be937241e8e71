/*
 * Reads frames from films whose pictures carry their own number as their red value, and compares
 * them with the numbers that one reading of the source film gave. `before` makes that film, a copy
 * that is harder to seek in and the list `all`, which the tests share and leave as they are.
 * `numbers` turns a reading into such a list and checks the reported count on the way. Further
 * tests make special files in the same folder, to check ends, failures, lengths and kept answers.
 */
import assert from "node:assert/strict";
import { rename, utimes, writeFile } from "node:fs/promises";
import { after, before, test } from "node:test";
import { countingFilm, mediaFolder } from "../../../../tests/made-media.ts";
import { processesFor, programsFor, until } from "../../../../tests/processes.ts";
import { cropScale, fitLongEdge } from "../picture-size.ts";
import { consecutiveFrames, everyStep, framesAt, framesEvery } from "./frames.ts";
import { packetDuration } from "./packet-duration.ts";
import { probeVideo } from "./probe-video.ts";

/**
 * One pixel will do, as `numbers` looks at nothing but a frame's first byte, its red.
 */
const POINT = { width: 1, height: 1 };
const RATE = 25;
let media: Awaited<ReturnType<typeof mediaFolder>>;
let film: string;
/** The same film with few whole pictures, each of which the seven before it need as well. */
let sparse: string;
/** The numbers of its frames, as they are read. */
let all: number[];

before(async () => {
  media = await mediaFolder();
  film = await media.make("film.mp4", ...countingFilm(12));
  // With whole pictures 134 frames apart, 5.31 s falls on frame 132, just before one and among
  // those that need it.
  const few = "keyint=134:min-keyint=134:scenecut=0:open-gop=1:bframes=7:b-adapt=0";
  // Lossless, since the red values must still equal those in `all`.
  const again = ["-c:v", "libx265", "-x265-params", `log-level=none:lossless=1:${few}`];
  sparse = await media.make("sparse.mp4", "-i", film, "-an", ...again);
  // 0.01 s is a quarter of a frame's 0.04 s, so each time asked for lies inside a frame and not on
  // its edge. 12 s at 25 a second make the 300.
  all = await numbers((take) => framesEvery("ffmpeg", film, 0.01, 1 / RATE, 300, POINT, take));
});
after(() => media[Symbol.asyncDispose]());

/** Reads a counting film and gives the numbers of the frames. */
async function numbers(read: (take: (index: number, rgba: Uint8Array) => void) => Promise<number>) {
  const found: number[] = [];
  const count = await read((index, [red = -1]) => {
    found[index] = red;
  });
  // Slots that weren't filled have no key, so a frame that is counted but not handed over, or
  // handed over twice under one index, shows up here.
  assert.equal(count, Object.keys(found).length);
  return found;
}

/**
 * `lateSec` is how long after the file's time 0 the picture begins. It is 0 for `far.ts` too,
 * though its stamps are moved by 5000 s, because times count from the file's own start.
 */
const containers: [name: string, lateSec: number, ...args: string[]][] = [
  ["whole.mp4", 0],
  ["film.mkv", 0],
  ["late.mkv", 0.48],
  // Pages show a film that begins late when it was recorded, also if it has no sound.
  ["mute.mp4", 0.48, "-an"],
  // Its sound begins before time 0.
  ["opus.mkv", 0.02, "-c:a", "libopus"],
  ["film.ts", 0],
  ["film.m2ts", 0],
  ["far.ts", 0, "-output_ts_offset", "5000"],
];
for (const [name, lateSec, ...more] of containers) {
  test(`frames of ${name} are found, in one go or one by one`, async () => {
    // Only the picture is delayed; the sound comes from the second input as it is.
    const inputs = ["-itsoffset", `${lateSec}`, "-i", sparse, "-i", film];
    const streams = ["-map", "0:v", "-map", "1:a", "-c", "copy", ...more];
    const file = await media.make(name, ...inputs, ...streams);
    // Between two frames, so that a rounding can't decide which one is shown.
    const times = Array.from({ length: 5 }, (_, at) => 0.51 + at * 2.4);
    // With a delay of 0.48 s, 0.51 s gives 0.03 * 25 = 0.75, so frame 0; without one it gives
    // 12.75, so frame 12.
    const shown = times.map((time) => all[Math.floor((time - lateSec) * RATE)]);
    // In the late files time 0 lies before the picture, and the first frame is wanted nonetheless.
    const sought = await numbers((take) => framesAt("ffmpeg", file, [0, ...times], POINT, take));
    assert.deepEqual(sought, [all[0], ...shown]);
    // From 4 on a single time is left, 10.11 s, so that reading has to begin deep in the film.
    for (const first of [0, 4]) {
      const [start = 0] = times.slice(first);
      const read = await numbers((take) =>
        framesEvery("ffmpeg", file, start, 2.4, times.length - first, POINT, take),
      );
      assert.deepEqual(read, shown.slice(first));
    }
    const next: number[] = [];
    const whole = { x: 0, y: 0, width: 32, height: 32 };
    const take = ([red = -1]: Uint8Array) => next.push(red);
    // This counts from the first frame that begins at or after the start: 8.51 * 25 = 212.75, so
    // 213, where `framesAt` would give 212, which is still shown then.
    await consecutiveFrames("ffmpeg", file, 8.51 + lateSec, 3, whole, POINT, take);
    assert.deepEqual(next, all.slice(213, 216));
  });
}

test("a film's end gives fewer frames, and a square shows its middle", async () => {
  // Of the ten times just 11 and 11.5 s lie before the end at 12 s.
  const far = await numbers((take) => framesEvery("ffmpeg", film, 11, 0.5, 10, POINT, take));
  assert.equal(far.length, 2);
  // 9 s is over `SEEK_STEP_SEC`, so ffmpeg would look for each frame by itself, but decode in one
  // go for steps of 1 s. Both ways must agree at 1.02 and 10.02 s; 19.02 s is past the end.
  const sparse = await numbers((take) => framesEvery("ffmpeg", film, 1.02, 9, 3, POINT, take));
  const dense = await numbers((take) => framesEvery("ffmpeg", film, 1.02, 1, 10, POINT, take));
  assert.deepEqual(sparse, [dense[0], dense[9]]);

  // Made to cover 4x4, the picture is 20x4, and its middle comes from columns 40 to 60, inside the
  // blue from 30 to 70. Red would show if it were squeezed or cut at one side.
  const halves = "color=red:s=100x20,drawbox=x=30:w=40:h=20:color=blue:t=fill";
  const wide = await media.make("wide.png", "-f", "lavfi", "-i", halves, "-frames:v", "1");
  await framesAt("ffmpeg", wide, [0], { size: 4 }, (_, rgba) => {
    assert.equal(rgba.length, 4 * 4 * 4);
    assert.ok(rgba.every((value, at) => (at % 4 < 2 ? value < 9 : value > 246)));
  });
});

test("frames come in time also where a recording's size has changed", async () => {
  const parts: [size: string, red: number][] = [
    ["64x36", 40],
    ["32x48", 120],
    ["96x54", 200],
  ];
  const files = parts.map(async ([size, red]) => {
    const colour = ["-f", "lavfi", "-i", `color=0x${red.toString(16)}0000:s=${size}:r=10:d=1`];
    return `file ${await media.make(`${size}.mkv`, ...colour, "-c:v", "mjpeg", "-q:v", "2")}\n`;
  });
  const list = media.path("parts.txt");
  await writeFile(list, (await Promise.all(files)).join(""));
  const joined = ["-f", "concat", "-safe", "0", "-i", list, "-c", "copy"];
  const film = await media.make("resized.mkv", ...joined);
  // JPEG shifts colours a little. The reds are 80 apart, so rounding to 40 forgives that without
  // taking one part for another.
  const isNear = (read: number[], reds: number[]) =>
    assert.deepEqual(
      read.map((red) => Math.round(red / 40) * 40),
      reds,
    );
  // Two times fall into each part's second, such as 1.25 and 1.75 into the middle one.
  const every = numbers((take) => framesEvery("ffmpeg", film, 0.25, 0.5, 6, POINT, take));
  isNear(await every, [40, 40, 120, 120, 200, 200]);
  const sought = numbers((take) => framesAt("ffmpeg", film, [0.95, 1.15, 2.15], POINT, take));
  isNear(await sought, [40, 120, 200]);
});

test("frames are the right ones in a film that counts its time in frames", async () => {
  // At this time scale a frame lasts one tick, so a rounding by a single tick is a whole frame
  // off.
  const count = ["-map", "0:v", "-c:v", "libx264", "-qp", "0", "-video_track_timescale", `${RATE}`];
  const path = await media.make("coarse.mov", "-i", film, ...count);
  for (const first of [0, 59, 70]) {
    const start = (first + 0.5) / RATE;
    const read = numbers((take) => framesEvery("ffmpeg", path, start, 1 / RATE, 4, POINT, take));
    assert.deepEqual(await read, all.slice(first, first + 4));
    const sought = numbers((take) => framesAt("ffmpeg", path, [start], POINT, take));
    assert.deepEqual(await sought, [all[first]]);
  }
});

test("frames don't run ahead of a long film", async () => {
  // At 3000 frames a second, as much comes together in a third of a second as usually in an hour.
  const rate = 3000;
  const count = 1000;
  const dots = `color=s=16x16:r=${rate},format=gray,geq=lum='16+mod(N,200)'`;
  const range = "scale=in_range=pc:out_range=pc,format=yuv444p";
  const quick = ["-f", "lavfi", "-i", `${dots},${range}`, "-c:v", "libx264", "-qp", "0"];
  const path = await media.make("quick.mp4", ...quick, "-frames:v", `${count}`);
  // A frame lasts 333.33 µs. A step rounded to 333 would lose a third of a µs each time, which is
  // a whole frame after 1000.
  const read = await numbers((take) =>
    framesEvery("ffmpeg", path, 0.5 / rate, 1 / rate, count, POINT, take),
  );
  assert.equal(read.length, count);
  // The brightness repeats every 200 frames, so a reading that had drifted by frame 800 would no
  // longer match the beginning.
  assert.deepEqual(read.slice(800), read.slice(0, 200));
});

test("what can't be read says why, and who stops reading stops ffmpeg", async () => {
  const broken = await media.make("broken.wav", "-f", "lavfi", "-i", "sine=d=1");
  const read = framesEvery("ffmpeg", broken, 0, 1, 1, POINT, () => {});
  await assert.rejects(read, /^Error: ffmpeg could not read the video: .*[^\s]/);
  await assert.rejects(
    framesEvery("no-ffmpeg", film, 0, 1, 1, POINT, () => {}),
    /ENOENT/,
  );

  const stop = new AbortController();
  // At 1 MiB a frame and 1000 frames, much is left to read when the first one stops it.
  const endless = framesEvery(
    "ffmpeg",
    film,
    0,
    0.01,
    1000,
    { size: 512 },
    () => stop.abort(new Error("enough")),
    { signal: stop.signal },
  );
  await assert.rejects(endless, /^Error: enough$/);
  await until(() => programsFor(film).length === 0);
});

test("a film doesn't count as shorter because ffmpeg was killed", async () => {
  // `readFrames` raises a fault that it is given only if no frame came. Here some did, so the kill
  // has to arrive as a rejection, or the count would pass for the film's end.
  const killed = framesEvery("ffmpeg", film, 0, 0.01, 1000, { size: 512 }, () => {
    for (const pid of processesFor(film).keys()) process.kill(pid, "SIGKILL");
  });
  await assert.rejects(killed, /^Error: ffmpeg ended early \(SIGKILL\)$/);
});

test("a phone's upright video is as high as it is shown", async () => {
  const lying = await media.make("lying.mp4", "-f", "lavfi", "-i", "color=s=64x32:d=1");
  // The stream is copied, so the stored picture stays 64x32 and only the rotation makes it
  // upright.
  const turned = ["-i", lying, "-c", "copy", "-metadata:s:v", "rotate=90"];
  const facts = await probeVideo("ffprobe", await media.make("upright.mp4", ...turned));
  assert.deepEqual(facts, { duration: 1, width: 32, height: 64 });
  assert.equal(await probeVideo("ffprobe", await media.make("sound.wav", "-i", film)), null);
  assert.equal(await probeVideo("ffprobe", media.path("missing.mp4")), null);
});

test("a film is looked into once, until another one takes its place", async () => {
  const file = await media.make("asked.mp4", "-f", "lavfi", "-i", "color=s=64x32:d=1");
  const facts = { duration: 1, width: 64, height: 32 };
  assert.deepEqual(await probeVideo("ffprobe", file), facts);
  // No such program exists, so this answer can only be one that was kept.
  assert.deepEqual(await probeVideo("no-ffprobe", file), facts);
  // The path stays the same, so an answer kept by path alone would still say 64x32.
  await rename(await media.make("next.mp4", "-f", "lavfi", "-i", "color=s=32x64:d=1"), file);
  assert.deepEqual(await probeVideo("ffprobe", file), { duration: 1, width: 32, height: 64 });
});

test("a film whose picture begins late lasts until its last frame", async () => {
  // The picture runs from 1 to 13 s, the sound from 0 to 12.
  const inputs = ["-itsoffset", "1", "-i", film, "-i", film, "-map", "0:v", "-map", "1:a"];
  const late = await media.make("late.mp4", ...inputs, "-c", "copy");
  assert.equal((await probeVideo("ffprobe", late))?.duration, 13);
});

test("a file that doesn't state its duration is measured once, also when one of two leaves", async () => {
  const live = ["-i", film, "-c", "copy", "-f", "matroska", "-live", "1"];
  const file = await media.make("live.mkv", ...live);
  const stop = new AbortController();
  const leaving = packetDuration("ffprobe", file, stop.signal);
  const staying = probeVideo("ffprobe", file);
  // Both have asked by then, so the one that leaves must not end the scan that the other still
  // waits for.
  setImmediate(() => stop.abort(new Error("left")));
  await assert.rejects(leaving, /left/);
  assert.ok(Math.abs(((await staying)?.duration ?? 0) - 12) < 0.1);
  assert.ok((await packetDuration("no-ffprobe", file)) > 0);
  // The modification time is part of the key in `KnownOfFiles`, so the file has to be scanned
  // anew, which the missing program can't do.
  await utimes(file, 1, 1);
  await assert.rejects(packetDuration("no-ffprobe", file), /ENOENT/);
});

test("sizes and times", () => {
  // The next middle would be 10, which is no longer before the end.
  assert.deepEqual(everyStep(10, 4), [2, 6]);
  // A length of 1 is usable, but half a step, 2, is already past it.
  for (const none of [0, Number.NaN, Number.POSITIVE_INFINITY, 1]) {
    assert.deepEqual(everyStep(none, 4), [0]);
  }
  // In proportion the height would be 1.28.
  assert.deepEqual(fitLongEdge({ width: 4000, height: 10 }, 512), { width: 512, height: 8 });
  assert.deepEqual(fitLongEdge({ width: 40, height: 20 }, 512), { width: 40, height: 20 });
  const image = { width: 2, height: 2, data: Uint8Array.from({ length: 16 }, (_, at) => at * 9) };
  assert.deepEqual(cropScale(image, 0, 0, 2, 2, 2, 2), image);
  // This square takes a quarter of each of the four pixels, so red is (0 + 36 + 72 + 108) / 4 =
  // 54.
  const middle = cropScale(image, 0.5, 0.5, 1, 1, 1, 1);
  assert.deepEqual([...middle.data], [54, 63, 72, 81]);
});
