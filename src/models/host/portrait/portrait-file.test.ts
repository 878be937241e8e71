/*
 * Makes small films with ffmpeg, sends them through `portraitFile` and measures what comes out:
 * frames, greys, sound, shape and what is left on the disk. Most cases replace the portrait models
 * by a `read` that gives fixed readings, so the results can be worked out beforehand. One test
 * goes through a lane with a worker process instead, and the last one only compares ffmpeg's
 * arguments. Films lie in a folder of their own test, which is disposed of when the test ends.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { readdir, readFile, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import test from "node:test";
import { streamsOf, toneOf } from "../../../../tests/counting-frames.ts";
import { type Drawn, drawnPicture } from "../../../../tests/drawn-people.ts";
import { startLane } from "../../../../tests/lanes.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { writeFilm } from "../../../../tests/picture-film.ts";
import { writePortraitGraphs } from "../../../../tests/portrait-graphs.ts";
import { programsFor, until } from "../../../../tests/processes.ts";
import { smallDisk } from "../../../../tests/small-disk.ts";
import { run } from "../../../platform/run.ts";
import type { PortraitReading } from "../../runtime/portrait/look.ts";
import { portraitEncodeArgs } from "./portrait-coding.ts";
import { type PortraitJob, portraitFile } from "./portrait-file.ts";

/**
 * Nothing keeps the controller, so this signal can't be aborted.
 */
const NEVER = new AbortController().signal;

/** A far wall with nobody before it. */
const WALL: PortraitReading = {
  depth: Uint8Array.of(0),
  depthWidth: 1,
  depthHeight: 1,
  parts: new Uint8Array(256 * 256 * 4),
  focus: 255,
  face: null,
};
/**
 * Gives the same wall for every frame. Tests that need other readings replace `read` alone.
 */
const tools = { ffmpeg: "ffmpeg", ffprobe: "ffprobe", read: async () => WALL };
/**
 * The end at 99 s lies beyond all films here, so a job runs to the end of its film unless a test
 * sets `to`.
 */
const whole = (path: string, out: string): PortraitJob => {
  return { path, out, from: 0, to: 99, output: "video", look: { blur: 1 } };
};

/** How light the middle of each frame is, as the file says. */
async function greysOf(path: string) {
  // Takes the luma plane as it is stored, without a conversion of colours. The crop is centred and
  // leaves 2 by 2 points, so every fourth byte begins a new frame.
  const one = ["-vf", "extractplanes=y,crop=2:2", "-f", "rawvideo", "-"];
  const bytes = await run("ffmpeg", ["-v", "error", "-i", path, ...one], NEVER);
  return Array.from({ length: bytes.length / 4 }, (_, frame) => bytes[frame * 4] as number);
}

test("frames are in their order, however long each takes, and each is that of its middle", async () => {
  await using media = await mediaFolder();
  // By the rule in `FrameDrawers`, 230,400 points are worth three threads where there are as many
  // processors, so frames may be done out of order. The 64 by 48 films below are worth only one.
  const [width, height] = [640, 360];
  // From 20 to 215 in steps of 5: wide enough that a neighbouring frame would miss the tolerance
  // of 2 below. As each picture is even, a blur doesn't change its grey.
  const greys = Array.from({ length: 40 }, (_, at) => 20 + at * 5);
  const pictures = greys.map((grey) => {
    return { data: new Uint8Array(width * height * 4).fill(grey), width, height };
  });
  const film = writeFilm(media.path("film.mp4"), pictures, 20);
  // Measured from the encoded film, so that what its encoder did to the greys doesn't count as a
  // fault of the job.
  const source = await greysOf(film);
  // With people everywhere the softness is 0 and each point is skipped, while the wall is softened
  // in full. Mixing both makes frames take differently long.
  const everybody = { ...WALL, parts: WALL.parts.slice().fill(255) };
  const face = { points: new Float32Array(56) };
  const told: number[] = [];
  let at = 0;
  // Every third reading has a face, beginning with the first: those of frames 0, 3 and so on to
  // 24, which makes the 9 of `facesSeen`.
  const read = async () => [{ ...WALL, face }, everybody, everybody][at++ % 3] as PortraitReading;
  // 1.25 s at 20 frames a second are 25 frames, and the first is frame 10 of the source, hence the
  // `frame + 10` below.
  const job = { ...whole(film, media.path("out.mp4")), from: 0.5, to: 1.75 };
  const made = await portraitFile({ ...tools, read }, job, (part) => told.push(part), NEVER);
  assert.deepEqual(made, {
    out: job.out,
    width,
    height,
    fps: 20,
    frames: 25,
    durationSec: 1.25,
    facesSeen: 9,
  });
  // Progress is told once for each frame, in order, from 1/25 up to exactly 1.
  assert.deepEqual(
    told,
    greys.slice(0, 25).map((_, frame) => (frame + 1) / 25),
  );
  for (const [frame, grey] of (await greysOf(job.out)).entries()) {
    assert.ok(Math.abs(grey - (source[frame + 10] as number)) <= 2, `${grey} in frame ${frame}`);
  }
});

const picture = (size: string) => ["-f", "lavfi", "-i", `testsrc=s=${size}:r=30:d=2`];
/**
 * `seconds` is how long the sound has to be in the result, or null where there must be none. Sound
 * of 0.5 s is padded and sound of 3 s is cut, both to the picture's 2 s. Odd sides need yuv444p in
 * the source and come out rounded up to even ones, 131 by 97 as 132 by 98.
 */
const films: [what: string, args: string[], size: [number, number], seconds: number | null][] = [
  ["no sound", picture("64x48"), [64, 48], null],
  [
    "sound that ends early and odd sides",
    [...picture("131x97"), "-f", "lavfi", "-i", "sine=d=0.5", "-pix_fmt", "yuv444p"],
    [132, 98],
    2,
  ],
  [
    "damaged sound",
    [...picture("64x48"), "-f", "lavfi", "-i", "sine=d=2", "-bsf:a", "noise=5000"],
    [64, 48],
    2,
  ],
  ["sound that ends late", [...picture("64x48"), "-f", "lavfi", "-i", "sine=d=3"], [64, 48], 2],
];
for (const [what, args, [width, height], seconds] of films) {
  test(`a film with ${what} gets all of its frames`, async () => {
    await using media = await mediaFolder();
    const film = await media.make("film.mp4", ...args);
    const made = await portraitFile(tools, whole(film, media.path("out.mp4")), () => {}, NEVER);
    assert.deepEqual([made.width, made.height, made.frames], [width, height, 60]);
    const { video, audio } = await streamsOf(made.out);
    assert.deepEqual([video?.nb_frames, video?.width], ["60", width]);
    if (seconds === null) assert.equal(audio, undefined);
    else assert.ok(Math.abs((await toneOf(made.out)).seconds - seconds) < 0.1);
  });
}

/**
 * Shifts the timestamps of whichever input follows it, so its place in a list of arguments decides
 * what begins late.
 */
const late = ["-itsoffset", "0.8"];
/** It is heard from 0.4 s on. */
const tone = ["-f", "lavfi", "-i", "sine=d=1.2,volume=gt(t\\,0.4):eval=frame"];
/**
 * Each pair holds the start of the job and when the tone is heard in its result. Sound shifted by
 * 0.8 s with 0.4 s of silence is heard at 1.2 s, or at 0.3 s for a job from 0.9 s. Where the
 * picture is late, the tone stays at 0.4 s: time counts from the film's beginning, not from its
 * first picture.
 */
const starts: [
  what: string,
  kind: string,
  streams: string[],
  heard: [from: number, at: number][],
][] = [
  [
    "sound",
    "mpg",
    [...picture("64x48"), ...late, ...tone],
    [
      [0, 1.2],
      [0.9, 0.3],
    ],
  ],
  [
    "picture",
    "mp4",
    [...late, ...picture("64x48"), ...tone, "-fps_mode", "passthrough"],
    [[0, 0.4]],
  ],
];
for (const [what, kind, streams, heard] of starts) {
  test(`sound stays with its picture where the ${what} begins later`, async () => {
    await using media = await mediaFolder();
    const film = await media.make(`film.${kind}`, ...streams);
    for (const [from, heardAt] of heard) {
      const job = { ...whole(film, media.path("out.mp4")), from };
      const { out } = await portraitFile(tools, job, () => {}, NEVER);
      // `first_pts=0` fills a late beginning with silence, so that a sample's index divided by
      // 8000 is its time in the file.
      const mono = ["-af", "aresample=8000:first_pts=0", "-ac", "1", "-f", "s16le", "-"];
      const bytes = await run("ffmpeg", ["-v", "error", "-i", out, ...mono], NEVER);
      // The copy has memory of its own that begins at 0; the buffer of `bytes` itself could be
      // larger than its content or begin elsewhere.
      const samples = new Int16Array(new Uint8Array(bytes).buffer);
      // Where nothing is loud enough, the index of -1 gives about 0 s, which is too far from all
      // expected times to pass.
      const found = samples.findIndex((sample) => Math.abs(sample) > 1000) / 8000;
      assert.ok(Math.abs(found - heardAt) < 0.05, `${found} instead of ${heardAt}`);
    }
  });
}

test("a sound that nobody can read is left out", async () => {
  await using media = await mediaFolder();
  const tones = [300, 600].flatMap((hertz) => ["-f", "lavfi", "-i", `sine=f=${hertz}:d=2`]);
  // Without these, ffmpeg would choose a single one of the two sounds.
  const all = ["-map", "0", "-map", "1", "-map", "2"];
  const film = await media.make("film.mp4", ...picture("64x48"), ...tones, ...all);
  const bytes = await readFile(film);
  // The last `stsd` describes the last track, the tone of 600 Hz. Its names are replaced by others
  // of four bytes, so that no size or offset in the file changes. Hearing 300 Hz then shows that
  // the readable sound was kept.
  const last = bytes.lastIndexOf("stsd");
  bytes.write("apac", bytes.indexOf("mp4a", last));
  bytes.write("dapa", bytes.indexOf("esds", last));
  await writeFile(film, bytes);
  const { out } = await portraitFile(tools, whole(film, media.path("out.mp4")), () => {}, NEVER);
  assert.ok(Math.abs((await toneOf(out)).hertz - 300) < 10);
});

test("a film shot upright with wide points keeps its shape, and its depth is grey from black to white", async () => {
  await using media = await mediaFolder();
  // Points of 4:3 in a lying picture become 3:4 once it is turned upright, and 64 by 48 becomes 48
  // by 64.
  const lying = await media.make("lying.mp4", ...picture("64x48"), "-vf", "setsar=4/3");
  const turn = ["-i", lying, "-c", "copy", "-metadata:s:v", "rotate=90"];
  const film = await media.make("film.mp4", ...turn);
  // One place wide and two high with the height set below: 0 at the top, 255 at the bottom.
  const depth = Uint8Array.of(0, 255);
  const read = async (_: Uint8Array, width: number, height: number) => {
    assert.deepEqual([width, height], [48, 64]);
    return { ...WALL, depth, depthHeight: 2 };
  };
  const job = { ...whole(film, media.path("out.mp4")), output: "depth" as const, look: null };
  const made = await portraitFile({ ...tools, read }, job, () => {}, NEVER);
  assert.deepEqual([made.width, made.height, made.frames], [48, 64, 60]);
  const { video, audio } = await streamsOf(made.out);
  assert.deepEqual([video?.color_range, video?.sample_aspect_ratio], ["pc", "3:4"]);
  assert.equal(audio, undefined);
  const first = ["-frames:v", "1", "-vf", "extractplanes=y", "-f", "rawvideo", "-"];
  const bytes = await run("ffmpeg", ["-v", "error", "-i", made.out, ...first], NEVER);
  // Holds only in full range: in limited range black would be stored as 16 and white as 235.
  assert.ok((bytes[0] as number) <= 3 && (bytes.at(-1) as number) >= 252);
});

test("what ends a job early leaves nothing", async () => {
  await using media = await mediaFolder();
  const film = await media.make("film.mp4", ...picture("640x360"));
  const folder = dirname(film);
  const job = whole(film, media.path("out.mp4"));
  const stop = new AbortController();
  // Aborts from within the progress callback, so that the job is surely at work by then.
  const stopped = portraitFile(tools, job, (part) => part > 0.3 && stop.abort(), stop.signal);
  await assert.rejects(stopped, { name: "AbortError" });
  // The cast gets it past the types; it fails only once its depth is used.
  const broken = { ...WALL, depth: undefined } as unknown as PortraitReading;
  const faults: [read: () => Promise<PortraitReading | null>, fault: RegExp][] = [
    [async () => null, /^Error: the portrait models are not installed$/],
    [async () => broken, /undefined/],
  ];
  for (const [read, fault] of faults) {
    await assert.rejects(
      portraitFile({ ...tools, read }, job, () => {}, NEVER),
      fault,
    );
  }
  const refused: [change: Partial<PortraitJob>, fault: RegExp][] = [
    [{ look: { blur: 0, smooth: 0, blemish: 0 } }, /^Error: no portrait effect is on$/],
    [{ path: media.path("none.mp4") }, /^Error: the video could not be read$/],
  ];
  for (const [change, fault] of refused) {
    await assert.rejects(
      portraitFile(tools, { ...job, ...change }, () => {}, NEVER),
      fault,
    );
  }
  // Overwrites the source itself, so this case has to come after those that still read the film.
  const writeOver = (part: number) => part > 0.5 && writeFileSync(film, "another film");
  const mixed = portraitFile(tools, job, writeOver, NEVER);
  await assert.rejects(mixed, /^Error: film\.mp4 changed while it was read: try again$/);
  // Looked at once after all the faults: neither a result nor a partial file may remain, and no
  // program that names the folder may still run.
  assert.deepEqual(await readdir(folder), ["film.mp4"]);
  assert.deepEqual(programsFor(folder), []);
});

test("a full disk is told, and left as it was", async (t) => {
  await using disk = await smallDisk(100);
  if (!disk) return t.skip("no disk can be mounted here");
  await using media = await mediaFolder();
  // Grain hardly compresses, which makes the result outgrow the small disk. The source lies in
  // another folder.
  const grain = ["-vf", "noise=alls=40:allf=t", "-preset", "ultrafast", "-crf", "15"];
  const film = await media.make("film.mp4", ...picture("640x360"), ...grain);
  const making = portraitFile(tools, whole(film, `${disk.path}/out.mp4`), () => {}, NEVER);
  await assert.rejects(making, /No space left on device/);
  assert.deepEqual(await readdir(disk.path), []);
});

test("a lane gives a film its look, also after it was killed at work", async () => {
  await using media = await mediaFolder();
  const somebody: Drawn = { x: 300, y: 180, size: 150 };
  const scene = await drawnPicture(640, 360, [somebody]);
  const film = writeFilm(media.path("film.mp4"), Array(30).fill(scene), 30);
  // Declared after the folder, so it is disposed of first and its models are still there until
  // then.
  await using lane = startLane(await writePortraitGraphs(media.path("models")));
  const job = { ...whole(film, media.path("out.mp4")), to: 0.5 };
  const { pid = 0 } = await lane.worker();
  // SIGKILL can't be caught, so the worker has no chance to tidy up. The job is twice as long as
  // the next one and dies at its first progress.
  const killed = lane.portraitFile({ ...job, to: 1 }, () => process.kill(pid, "SIGKILL"));
  await assert.rejects(killed);
  // The programs that the worker started may outlive it for a while.
  await until(() => programsFor(media.path("film")).length === 0);
  // The same lane has to work again after that: 0.5 s at 30 frames a second are 15 frames.
  assert.equal((await lane.portraitFile(job)).frames, 15);
});

test("on macOS the system's own encoders are used", async () => {
  // Only arguments are made, so the film need not exist, and naming the platform lets this run on
  // any system. The sound is cut to 60 / 29.97 s, about 2.002.
  const film = { path: "film.mp4", from: 12, fps: 29.97, count: 60, width: 640, height: 360 };
  assert.equal(
    (await portraitEncodeArgs(film, "video", "part", "darwin")).join(" "),
    "-hide_banner -loglevel error -y -f rawvideo -pix_fmt rgba -s 640x360 -framerate 29.97 " +
      "-i pipe:0 -ss 12 -i film.mp4 -map 0:v -map 1:a? " +
      "-vf scale=out_color_matrix=bt709:out_range=tv,format=yuv420p " +
      "-c:v h264_videotoolbox -profile:v high -b:v 4000000 " +
      "-colorspace bt709 -color_primaries bt709 -color_trc bt709 " +
      "-af atrim=0:2.002002002002002,asetpts=PTS-0/TB,apad -c:a aac_at -b:a 192k -shortest " +
      "-movflags +faststart -f mp4 part",
  );
  // Depth takes no second input: there is no sound to map, and `-an` stands in place of the audio
  // encoder.
  const large = { ...film, width: 1920, height: 1080 };
  assert.equal(
    (await portraitEncodeArgs(large, "depth", "part", "darwin")).join(" "),
    "-hide_banner -loglevel error -y -f rawvideo -pix_fmt gray -s 1920x1080 -framerate 29.97 " +
      "-i pipe:0 -vf scale=out_range=pc,format=yuv420p -color_range pc " +
      "-c:v h264_videotoolbox -b:v 9900000 -an -movflags +faststart -f mp4 part",
  );
});
