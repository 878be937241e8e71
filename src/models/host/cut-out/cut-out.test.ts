/*
 * Checks how people, subjects and followed things are cut out of films and photos, by making small
 * sources with ffmpeg and reading the results back as pixels. Many jobs go through one lane that
 * is started at the top with model graphs in a common media folder. Others call cutOutFile
 * directly with a function in place of the person model, so that they can choose each mask or
 * meddle while the film is read. The failing cases also look at what is left in the output's
 * folder. The mask arithmetic and the encoder's arguments are checked at the end with plain
 * values.
 */
import assert from "node:assert/strict";
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { after, test } from "node:test";
import { startLane } from "../../../../tests/lanes.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { writeObjectGraphs } from "../../../../tests/object-graphs.ts";
import { writePersonGraph } from "../../../../tests/person-graph.ts";
import { programsFor, until } from "../../../../tests/processes.ts";
import { smallDisk } from "../../../../tests/small-disk.ts";
import { writeSubjectGraph } from "../../../../tests/subject-graph.ts";
import { noteTurned } from "../../../../tests/turned-photo.ts";
import { installVisionProgram } from "../../../../tests/vision-program.ts";
import { run } from "../../../platform/run.ts";
import { cutOutFile, type Mattes } from "./cut-out-file.ts";
import { encoderArgs } from "./encoder-args.ts";
import { upsampleMask, withAlpha } from "./masks.ts";

const media = await mediaFolder();
const models = {
  personModel: media.path("person.onnx"),
  subjectModel: media.path("subject.onnx"),
  objectDir: await writeObjectGraphs(media.path("objects")),
  mattesDir: media.path("mattes"),
};
await writePersonGraph(models.personModel);
await writeSubjectGraph(models.subjectModel);
const lane = startLane(models);
// The lane is shut down before the folder is disposed of, since its models and outputs have their
// paths in there.
after(async () => {
  await lane.shutdown();
  await media[Symbol.asyncDispose]();
});

/**
 * The end of 99 s lies past the end of each film made here, so a job that doesn't set its own runs
 * to the film's last frame.
 */
const JOB = {
  still: false,
  from: 0,
  to: 99,
  people: true,
  subject: false,
  objects: null,
  output: "alpha",
} as const;
/**
 * Only the people's mask is left to the caller. The other two give null, so nothing but that mask
 * can decide what stays.
 */
const tools = (people: Mattes["people"]) => ({
  ffmpeg: "ffmpeg",
  ffprobe: "ffprobe",
  people,
  subject: async () => null,
  objects: async () => null,
});

/** What ffmpeg makes of its arguments, as frames of so many RGBA bytes. */
async function framesOf(frameBytes: number, args: string[]): Promise<Buffer[]> {
  // With passthrough, ffmpeg neither repeats nor drops frames to even out their rate, so the
  // number of frames read back is the number in the file.
  const raw = ["-fps_mode", "passthrough", "-f", "rawvideo", "-pix_fmt", "rgba", "-"];
  const printed = await run(
    "ffmpeg",
    ["-v", "error", ...args, ...raw],
    AbortSignal.timeout(60_000),
  );
  // The caller has to give the exact size of a frame, width × height × 4, or the cuts fall in the
  // wrong places. An incomplete frame at the end is dropped, as Array.from rounds the length down.
  const count = printed.length / frameBytes;
  return Array.from({ length: count }, (_, at) =>
    printed.subarray(at * frameBytes, (at + 1) * frameBytes),
  );
}

/**
 * Any two of these differ by 255 in at least one channel, so with the limit of 50 in nameOf a
 * pixel can't pass for two of them.
 */
const COLOURS = { red: [255, 0, 0], lime: [0, 255, 0], blue: [0, 0, 255], magenta: [255, 0, 255] };

/** Lays each frame over magenta and names the colours in the middles of 4 × 2 fields. */
async function laidOver(...input: string[]): Promise<string[]> {
  // The background is a copy of the frame itself, painted over, so it has the right size and time
  // without being told either.
  const behind = "format=rgb24,drawbox=c=magenta:t=fill";
  const laid = `split[a][b];[a]${behind}[c];[c][b]overlay=format=rgb`;
  // Averaging down to 40 × 20 makes each of the 4 × 2 fields 10 points wide and high, with its
  // middle at 5, 15, 25 or 35 across and 5 or 15 down.
  const fields = "scale=40:20:flags=area";
  const frames = await framesOf(40 * 20 * 4, [...input, "-vf", `${laid},${fields}`]);
  // The names come row by row from the top left. The point at x 15, y 5 starts at byte (5 × 40 +
  // 15) × 4 = 860.
  return frames.map((frame) =>
    [5, 15]
      .flatMap((y) => [5, 15, 25, 35].map((x) => nameOf(frame.subarray((y * 40 + x) * 4))))
      .join(" "),
  );
}

function nameOf(rgba: Buffer): string {
  // A byte that is missing counts as 999, which is near no colour, so a picture that is too short
  // can't match by accident.
  const isNear = (colour: number[]) =>
    colour.every((value, at) => Math.abs(value - (rgba[at] ?? 999)) < 50);
  const found = Object.entries(COLOURS).find(([, colour]) => isNear(colour));
  // A colour without a name is given as its numbers, so that a failed comparison shows what was
  // there instead.
  return found?.[0] ?? [...rgba.subarray(0, 3)].join();
}

test("a stretch of a film becomes a matte, each frame from the middle of its time", async () => {
  // Frame N has the grey level 16 + 2 × N, so each frame carries its own number. At 25 frames a
  // second for 4 s, the numbers run from 0 to 99.
  const levels = "color=s=32x32:r=25:d=4,format=gray,geq=lum='16+2*N'";
  const source = `${levels},scale=in_range=pc:out_range=pc,format=yuv444p`;
  const path = await media.make("levels.mp4", "-f", "lavfi", "-i", source, "-qp", "0");
  const out = media.path("levels-matte.mp4");
  const asked: [number, time: number][] = [];
  const told: number[] = [];
  /** Each frame is twice as opaque as its number, and one of them not at all. */
  const people: Mattes["people"] = async ([red = 0], width, height, _still, time) => {
    // Turns the red value back into the frame's number. Frame 50 has level 116, which limited
    // range widens to (116 − 16) × 255 / 219 ≈ 116 in RGB, and 116 × 219 / 255 / 2 rounds to 50.
    const number = Math.round((red * 219) / 255 / 2);
    asked.push([number, time]);
    return new Uint8Array(width * height).fill(number === 60 ? 0 : number * 2);
  };
  const cut = (from: number, to: number) =>
    cutOutFile(
      tools(people),
      { ...JOB, path, out, from, to, output: "matte" },
      (fraction) => told.push(fraction),
      new AbortController().signal,
    );

  const made = await cut(2, 3);
  // From 2 to 3 s at 25 frames a second these are frames 50 to 74. Frame 50 is shown from 2.00 to
  // 2.04 s, so its mask is asked for at 2.02 s.
  const numbers = Array.from({ length: 25 }, (_, at) => 50 + at);
  assert.deepEqual(
    asked.splice(0),
    numbers.map((number) => [number, 2 + (number - 50 + 0.5) / 25]),
  );
  const opacities = numbers.map((number) => (number === 60 ? 0 : number * 2));
  // The opacities add up to 3100 − 120 = 2980, as frame 60 gives nothing. Divided by 25 frames and
  // by 255 that is 0.467.
  const kept = opacities.reduce((sum, value) => sum + value, 0) / 25 / 255;
  assert.deepEqual(made, {
    out,
    width: 32,
    height: 32,
    fps: 25,
    frames: 25,
    durationSec: 1,
    kept: Math.round(kept * 1000) / 1000,
    emptyFrames: 1,
  });
  // Progress is told from the first frame on, 1 / 25 = 0.04, and ends at exactly 1.
  assert.deepEqual([told[0], told.at(-1)], [0.04, 1]);
  // Byte 2000 is the red of point 500, which lies well inside the picture at row 15, column 20.
  // The matte is lossy, hence the two levels of leeway below.
  const levelsOut = (await framesOf(32 * 32 * 4, ["-i", out])).map((frame) => frame[2000] ?? -1);
  assert.equal(levelsOut.length, 25);
  for (const [at, level] of levelsOut.entries()) {
    assert.ok(Math.abs(level - (opacities[at] ?? 0)) <= 2, `${at}: ${level}`);
  }

  // A start before the film counts as 0, an end after it as its last frame, and a stretch shorter
  // than one frame still gives one.
  const stretches: [from: number, to: number, first: number, count: number][] = [
    [-1, 0.4, 0, 10],
    [3.6, 99, 90, 10],
    [1, 1.01, 25, 1],
  ];
  for (const [from, to, first, count] of stretches) {
    await cut(from, to);
    // The first number is read before splice empties the list, and emptying it keeps this
    // stretch's frames out of the next one's count.
    assert.deepEqual([asked[0]?.[0], asked.splice(0).length], [first, count]);
  }
});

test("people and a followed thing stay, and the rest of the film is transparent", async () => {
  const box = (colour: string, x: string, when = "") =>
    `drawbox=c=${colour}:x=${x}:w=iw/4:h=ih:t=fill${when}`;
  const person = box("red", "0", ":enable='lt(t,0.5)'");
  // The odd size is meant: the cut-out comes out as 162 × 92, rounded up to even sides. Pixels in
  // yuv444p allow odd ones in the source.
  const scene = `color=lime:s=161x91:r=30000/1001:d=0.8,${person},${box("blue", "iw/2")}`;
  const film = ["-f", "lavfi", "-i", `${scene},format=yuv444p`, "-qp", "4"];
  const path = await media.make("scene.mp4", ...film);
  const objects = "0123456789abcdef".repeat(2);
  // The point at 0.6 of the width falls into the blue box, which reaches from 0.5 to 0.75.
  const prompts = [{ t: 0.5, points: [{ x: 0.6, y: 0.5, keep: true }] }];
  // Has to come before the cut, which refers to the followed thing by the same id. Only 0.4 to 0.6
  // s are asked for here, yet blue is expected from the cut's first frame at 0.2 s.
  await lane.trackObjects(path, objects, { from: 0.4, to: 0.6, objects: [{ prompts }] });

  // Each of these characters takes 3 bytes in UTF-8, so the name has 83 × 3 + 5 = 254 of the 255
  // bytes that Linux file systems commonly allow. A working file can't just add ".part" to it.
  const out = media.path(`${"長".repeat(83)}.webm`); // as long as disks take
  const { kept, ...made } = await lane.cutOut({ ...JOB, path, out, from: 0.2, to: 0.6, objects });
  assert.deepEqual(made, {
    out,
    width: 162,
    height: 92,
    fps: 29.97,
    frames: 11,
    durationSec: 0.367,
    emptyFrames: 0,
  });
  // Nine frames keep two quarters of the picture and two frames keep one, which makes (9 × 0.5 + 2
  // × 0.25) / 11 ≈ 0.45.
  assert.ok(Math.abs(kept - 0.45) < 0.03, `${kept}`);
  // The decoder is named because ffmpeg's native VP9 decoder is known for dropping the alpha
  // plane, and then nothing would look transparent.
  const seen = await laidOver("-c:v", "libvpx-vp9", "-i", out);
  const row = (...colours: string[]) => [...colours, ...colours].join(" ");
  const both = row("red", "magenta", "blue", "magenta");
  const thing = row("magenta", "magenta", "blue", "magenta");
  // Frame 14 comes at 0.467 s and frame 15 at 0.5005 s, so the red box is gone after the ninth
  // frame when the cut begins with frame 6.
  assert.deepEqual(seen, [...Array(9).fill(both), ...Array(2).fill(thing)]);
});

test("what is cut out of an HD film has the colours that a page shows there", async () => {
  // Pages take HD colours for granted, in which this becomes a lighter red.
  const red = "color=0xE63C28:s=1280x720:r=25,format=yuv420p";
  const path = await media.make("hd.mp4", "-f", "lavfi", "-i", red, "-frames:v", "2");
  const out = media.path("hd.webm");
  // Everything is kept, so only the handling of colours can change the result.
  const people: Mattes["people"] = async (_, width, height) =>
    new Uint8Array(width * height).fill(255);
  const { signal } = new AbortController();
  await cutOutFile(tools(people), { ...JOB, path, out }, () => {}, signal);
  const [frame] = await framesOf(1280 * 720 * 4, ["-c:v", "libvpx-vp9", "-i", out]);
  const colour = [...(frame?.subarray(0, 4) ?? [])];
  // The source is 230, 60, 40. Turned into YUV with BT.601 weights and read with those of BT.709,
  // it becomes about 245, 75, 37, which lies within the leeway.
  const isNear = [245, 75, 40, 255].every((value, at) => Math.abs(value - (colour[at] ?? 0)) < 8);
  assert.ok(isNear, String(colour));
});

test("what is cut out of a phone's film or photo is as colourful as its source", async () => {
  const red = ["-f", "lavfi", "-i", "color=0xC83C32:s=64x36:r=25", "-frames:v", "1"];
  const told = ["-colorspace", "bt2020nc", "-color_primaries", "bt2020"];
  const film = await media.make("hdr.mp4", ...red, ...told, "-color_trc", "arib-std-b67");
  const out = media.path("hdr.webm");
  await lane.cutOut({ ...JOB, path: film, out });
  const entries = ["-show_entries", "stream=color_space,color_transfer,color_primaries"];
  const args = ["-v", "error", ...entries, "-of", "csv=p=0", out];
  const tags = await run("ffprobe", args, AbortSignal.timeout(60_000));
  // The matrix is now BT.709, as the encoder writes it for each cut-out film, while the transfer
  // and the primaries are handed on from the source.
  assert.equal(String(tags).trim(), "bt709,arib-std-b67,bt2020");

  const vips = (...args: string[]) => run("vips", args, AbortSignal.timeout(60_000));
  const photo = media.path("vivid.png");
  // The photo looks the same afterwards but has other numbers, which are only right together with
  // its P3 profile.
  await vips("icc_transform", await media.make("plain.png", ...red), photo, "p3");
  const png = media.path("vivid-cut.png");
  await lane.cutOut({ ...JOB, path: photo, out: png, still: true });
  const shown = media.path("shown.png");
  // Goes back to sRGB by the profile inside the cut-out. If cutting had lost it, the numbers
  // wouldn't return to the 200, 60, 50 of the source.
  await vips("icc_transform", png, shown, "srgb", "--embedded");
  const [pixels] = await framesOf(64 * 36 * 4, ["-i", shown]);
  const [r = 0, g = 0, b = 0] = pixels ?? [];
  assert.ok(Math.max(Math.abs(r - 200), Math.abs(g - 60), Math.abs(b - 50)) <= 3, `${r},${g},${b}`);
});

test("a photo is cut out as it is shown", async () => {
  // Red is on the left and lime on the right. Shown with its quarter turn, the photo is 80 × 160
  // with red on top, and that is what the results have to match.
  const halves = "color=red:s=160x80,drawbox=x=iw/2:w=iw/2:h=ih:color=lime:t=fill";
  const path = await media.make("photo.jpg", "-f", "lavfi", "-i", halves, "-frames:v", "1");
  await noteTurned(path);
  const photo = { ...JOB, path, still: true };
  const out = media.path("takes %d.png"); // no pattern for many files
  const made = await lane.cutOut({ ...photo, out });
  assert.deepEqual(made, {
    out,
    width: 80,
    height: 160,
    fps: 0,
    frames: 1,
    durationSec: 0,
    kept: 0.5,
    emptyFrames: 0,
  });
  const rows = (upper: string, lower: string) =>
    [upper, lower].flatMap((colour) => Array(4).fill(colour)).join(" ");
  // This demuxer takes the file's name as it stands, where ffmpeg's usual one for pictures could
  // read "%d" as a numbered series.
  const png = (file: string) => ["-f", "png_pipe", "-i", file];
  assert.deepEqual(await laidOver(...png(out)), [rows("red", "magenta")]);

  await lane.cutOut({ ...photo, out, people: false, subject: true });
  assert.deepEqual(await laidOver(...png(out)), [rows("magenta", "lime")]);

  await lane.cutOut({ ...photo, out, output: "matte" });
  const [matte] = await framesOf(80 * 160 * 4, png(out));
  // Both points start a row, 40 and 120, in the middle of the upper and the lower half.
  assert.deepEqual([matte?.[80 * 40 * 4], matte?.[80 * 120 * 4]], [255, 0]);
});

test("the computer's own program cuts out, and where it fails a model does", async () => {
  const thirds = "color=red:s=120x40,drawbox=x=40:w=40:h=ih:color=lime:t=fill";
  const scene = `${thirds},drawbox=x=80:h=ih:w=40:color=blue:t=fill,format=yuv444p`;
  const path = await media.make("thirds.mkv", "-f", "lavfi", "-i", scene, "-t", "0.2", "-qp", "4");
  const visionHelper = installVisionProgram(media.path(""));
  // This lane gets no subject model, so a person has something to fall back on when the program
  // fails, but a subject hasn't.
  await using own = startLane({ visionHelper, personModel: models.personModel });
  // The ending says nothing about the format, and the same path serves for films and photos. That
  // is why the photos are read back with an explicit demuxer.
  const out = media.path("thirds.out");
  /** What of red, green and blue is kept: the program takes another one in each of its modes. */
  async function kept(lane: typeof own, ...[part, input]: [part: object, input: string[]]) {
    await lane.cutOut({ ...JOB, path, out, output: "matte", ...part });
    const [matte] = await framesOf(120 * 40 * 4, [...input, "-i", out]);
    // Looks at row 20 in the middle of each third, with 128 as the limit between kept and cut
    // away.
    return [20, 60, 100].map((x) => (matte?.[(20 * 120 + x) * 4] ?? 0) > 128);
  }
  const still = { still: true };
  const png = ["-f", "png_pipe"];
  assert.deepEqual(await kept(own, {}, []), [true, false, false]);
  assert.deepEqual(await kept(own, still, png), [false, true, false]);
  const subject = { ...still, people: false, subject: true };
  assert.deepEqual(await kept(own, subject, png), [false, false, true]);

  // Overwriting keeps the file's permissions, so the program can still be started and then fails
  // by its exit code.
  await writeFile(visionHelper, "#!/bin/sh\nexit 3\n");
  await using broken = startLane({ visionHelper, personModel: models.personModel });
  assert.deepEqual(await kept(broken, still, png), [true, false, false]);
  // Without a model to turn to, the program's own failure has to reach the caller.
  await assert.rejects(kept(broken, subject, png), /^Error: vision: helper/);
});

test("what can't be read says so", async () => {
  const notes = media.path("notes.txt");
  await writeFile(notes, "neither a picture nor a film");
  const out = media.path("nothing.webm");
  const photo = lane.cutOut({ ...JOB, path: notes, out, still: true });
  await assert.rejects(photo, { message: "the picture could not be read" });
  const film = lane.cutOut({ ...JOB, path: notes, out });
  await assert.rejects(film, { message: "the video could not be read" });
});

test("a full disk is told, and nothing is left on it", async (t) => {
  await using disk = await smallDisk(64);
  if (!disk) return t.skip("no disk can be mounted here");
  // Most of the room is taken beforehand, and this file also shows that cleaning up leaves other
  // files alone.
  await writeFile(`${disk.path}/rival`, Buffer.alloc(60 << 10));
  // Noise hardly compresses, so even these short outputs outgrow the space that is left.
  const noise = ["-f", "lavfi", "-i", "color=red:s=320x180:r=25,noise=alls=60:allf=t", "-t", "0.4"];
  const film = await media.make("noise.mp4", ...noise);
  const photo = await media.make("noise.png", ...noise, "-frames:v", "1");
  const jobs = [
    { path: photo, out: `${disk.path}/cut.png`, still: true },
    { path: film, out: `${disk.path}/cut.webm` },
    { path: film, out: `${disk.path}/cut.mp4`, output: "matte" as const },
  ];
  for (const job of jobs) {
    const cut = lane.cutOut({ ...JOB, ...job });
    await assert.rejects(cut, { message: "the disk is full: free some space, then try again" });
    // Checked after each job, so the next one starts with the same room.
    assert.deepEqual(await readdir(disk.path), ["rival"]);
  }
});

test("a film whose disk is pulled out isn't taken for a shorter one", async () => {
  const whole = await media.make("whole.mkv", "-f", "lavfi", "-i", "testsrc2=s=64x36:r=25:d=4");
  const path = media.path("away.mkv");
  const bytes = await readFile(whole);
  // Half a Matroska file can still be read up to where it breaks off. The frames therefore run out
  // early, just as with a film that is really shorter.
  await writeFile(path, bytes.subarray(0, bytes.length / 2));
  const folder = media.path("pulled");
  await mkdir(folder);
  // The source disappears when the first mask is asked for. Later calls find it gone already,
  // which force lets pass.
  const people = async () => rm(path, { force: true }).then(() => null);
  const job = { ...JOB, path, out: `${folder}/cut.webm` };
  const cut = cutOutFile(tools(people), job, () => {}, new AbortController().signal);
  await assert.rejects(
    cut,
    /away\.mkv went away while it was read: put it back or connect its disk/,
  );
  assert.deepEqual(await readdir(folder), []);
});

test("a job that is stopped leaves nothing, and after a killed worker it is done again", async () => {
  const path = await media.make("long.mp4", "-f", "lavfi", "-i", "testsrc2=s=320x180:r=25:d=20");
  const folder = media.path("stopped");
  await mkdir(folder);
  const out = `${folder}/cut.webm`;
  const stop = new AbortController();
  // Waiting for the first progress makes sure that the job is stopped in the middle of its work
  // and not before it began.
  const begun = Promise.withResolvers<void>();
  const stopped = lane.cutOut({ ...JOB, path, out }, () => begun.resolve(), stop.signal);
  await begun.promise;
  stop.abort();
  await assert.rejects(stopped, { name: "Error", message: "This operation was aborted" });
  // The rejection may arrive before the programs have ended and their files are gone, so both are
  // polled.
  await until(async () => (await readdir(folder)).length === 0 && programsFor(folder).length === 0);

  const { pid } = await lane.worker();
  // SIGKILL gives the worker no chance to clean up, unlike the stop above.
  const killed = lane.cutOut({ ...JOB, path, out }, () => process.kill(pid ?? 0, "SIGKILL"));
  await assert.rejects(killed);
  await until(() => programsFor(media.path("")).length === 0);
  // The unfinished film stays under its working name, so nothing half done ever stood under the
  // final one.
  assert.deepEqual(await readdir(folder), ["cut.webm.part"]);
  // The same output is asked for again: the lane has to work with a new worker, and the file left
  // behind must neither block the job nor outlast it.
  const { frames } = await lane.cutOut({ ...JOB, path, out, to: 1 });
  assert.deepEqual([frames, await readdir(folder)], [25, ["cut.webm"]]);
});

/**
 * Opacity is (mask − 64) × 2, held between 0 and 255: 65 gives 2, 191 gives 254, and 192 would
 * give 256 and is cut to 255.
 */
const masks: [mask: number, opacity: number][] = [
  [0, 0],
  [64, 0],
  [65, 2],
  [128, 128],
  [191, 254],
  [192, 255],
  [255, 255],
];
test("a mask's soft edge gets narrower as it grows", () => {
  for (const [value, opacity] of masks) {
    const grown = upsampleMask(new Uint8Array(16).fill(value), 4, 30, 20);
    assert.deepEqual(grown, new Uint8Array(600).fill(opacity));
  }
  // Between the middles of two cells, all goes evenly from one to the other.
  const edge = upsampleMask(new Uint8Array([0, 255, 0, 255]), 2, 8, 1);
  assert.deepEqual([...edge], [0, 0, 0, 63, 191, 255, 255, 255]);
});

test("what was see-through before stays so", () => {
  // Three points with alpha 0, 128 and 255. The plane's 255 leaves the first two as they were, and
  // the opaque third takes over the plane's 100.
  const logo = new Uint8Array([9, 9, 9, 0, 9, 9, 9, 128, 9, 9, 9, 255]);
  const cut = withAlpha(logo, new Uint8Array([255, 255, 100]));
  assert.deepEqual([...cut], [9, 9, 9, 0, 9, 9, 9, 128, 9, 9, 9, 100]);
});

/**
 * Options of ffmpeg belong to the next file named, so the size, rate and pixels have to stand
 * before the input that they describe.
 */
const IN = "-hide_banner -loglevel error -y -f rawvideo -pix_fmt";
const SMALL = "-s 320x180 -framerate 29.97 -i pipe:0";
const LARGE = "-s 1920x1080 -framerate 60 -i pipe:0";
const FULL = "-vf scale=out_range=pc,format=yuv420p -color_range pc";
/**
 * The platform is handed over, so each row can be checked on any computer. The small film on
 * darwin gets the least bitrate of 4,000,000, and the large one lies above it.
 */
const encoders: [platform: string, width: number, output: "alpha" | "matte", args: string][] = [
  ["darwin", 320, "matte", `gray ${SMALL} ${FULL} -c:v h264_videotoolbox -b:v 4000000`],
  ["darwin", 1920, "matte", `gray ${LARGE} ${FULL} -c:v h264_videotoolbox -b:v 19900000`],
  ["win32", 320, "matte", `gray ${SMALL} ${FULL} -c:v libx264 -preset veryfast -crf 12`],
  [
    "darwin",
    320,
    "alpha",
    `rgba ${SMALL} -vf scale=out_color_matrix=bt709:out_range=tv,format=yuva420p` +
      " -c:v libvpx-vp9 -pix_fmt yuva420p -b:v 0 -crf 24 -deadline good -cpu-used 4 -row-mt 1" +
      " -auto-alt-ref 0 -colorspace bt709 -color_primaries bt709 -color_trc bt709",
  ],
];
for (const [platform, width, output, args] of encoders) {
  test(`the encoder of a ${width} wide ${output} on ${platform}`, () => {
    const film = { output, width, height: (width * 9) / 16, fps: width === 320 ? 29.97 : 60 };
    const end = output === "matte" ? "-movflags +faststart -f mp4" : "-f webm";
    const made = encoderArgs({ ...film, out: "cut" }, platform);
    // Comparing the joined text also pins the order of the arguments.
    assert.equal(made.join(" "), `${IN} ${args} ${end} -an cut`);
  });
}
