/*
 * Improves small films made by ffmpeg and compares the brightness of what comes out with values
 * worked out here. That is possible because the test models do plain sums: cleaning mixes
 * neighbours and adds the strength, enlarging keeps the shade, and a picture between two frames is
 * their weighted mean. Where each frame has a grey of its own, a lost, doubled or swapped one
 * shows up as a wrong number. The tests share one media folder and one lane, which lives from the
 * first test to the last, so file names must not clash in a harmful way.
 */
import assert from "node:assert/strict";
import { existsSync, utimesSync, writeFileSync } from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { streamsOf, toneOf } from "../../../../tests/counting-frames.ts";
import { startLane } from "../../../../tests/lanes.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { STAGE_SHARES, writeQualityGraphs } from "../../../../tests/quality-graphs.ts";
import { smallDisk } from "../../../../tests/small-disk.ts";
import { run } from "../../../platform/run.ts";
import { QualityModels } from "../../runtime/quality/quality-models.ts";
import { type ImproveJob, improveVideo } from "./improve-video.ts";

const FPS = 25;

let media: Awaited<ReturnType<typeof mediaFolder>>;
let lane: ReturnType<typeof startLane>;
before(async () => {
  media = await mediaFolder();
  lane = startLane(await writeQualityGraphs(media.path("models")));
});
after(async () => {
  // The lane goes first, as its models lie in the media folder.
  await lane.shutdown();
  await media[Symbol.asyncDispose]();
});

/** How bright each frame of a film is, from 0 to 255. With `size`, so many points of each. */
async function shades(path: string, size = "1:1"): Promise<number[]> {
  // Area scaling down to one point gives the mean of the whole frame.
  const filters = `scale=${size}:flags=area:out_range=pc,format=gray`;
  // Passthrough keeps ffmpeg from doubling or dropping frames to even out the rate, so the count
  // is the film's own.
  const raw = ["-fps_mode", "passthrough", "-f", "rawvideo", "-"];
  const args = ["-v", "error", "-i", path, "-vf", filters, ...raw];
  return [...(await run("ffmpeg", args, AbortSignal.timeout(60_000)))];
}

/** Arguments for a film whose frames have these shades. */
function shaded(levels: number[], size = "64x48"): string[] {
  // Only the term of the frame's own number counts: for levels 10 and 20, frame 1 gives 0*10 +
  // 1*20 = 20.
  const level = levels.map((level, at) => `eq(N,${at})*${level}`).join("+");
  const source = `color=s=${size}:r=${FPS}:d=${levels.length / FPS},format=gray,geq=lum='${level}'`;
  // A quantizer of 0 makes x264 lossless, so the source adds no error of its own to the
  // comparison.
  return ["-f", "lavfi", "-i", source, "-c:v", "libx264", "-qp", "0", "-pix_fmt", "yuv420p"];
}

/**
 * The lengths are compared first, so a missing frame fails as such. The tolerance leaves room for
 * what encoding and changes of colour format do to a shade.
 */
function near(shown: number[], wanted: number[], by = 4) {
  assert.equal(shown.length, wanted.length);
  const far = shown.findIndex((shade, at) => Math.abs(shade - (wanted[at] as number)) > by);
  assert.equal(far, -1, `frame ${far} is ${shown[far]}, not ${wanted[far]}`);
}

/** What the models make of a film's shades, without the strength that they add. */
function cleaned(source: number[]): number[] {
  const last = source.length - 1;
  // Mirrors a place beyond either end without repeating the end itself: with nine frames, -1
  // becomes 1 and 9 becomes 7.
  const at = (index: number) => source[last - Math.abs(last - Math.abs(index))] as number;
  const mix = ([before, own, behind]: readonly number[], of: (index: number) => number) => {
    const shares = [before, own, behind] as number[];
    return (index: number) =>
      shares.reduce((sum, share, place) => sum + share * of(index + place - 1), 0);
  };
  // Each mix reaches one frame to either side, so the second one, fed by the first, reaches two:
  // five frames in all.
  const clean = mix(STAGE_SHARES[1], mix(STAGE_SHARES[0], at));
  return source.map((_, index) => clean(index));
}

test("a cleaned frame comes from the five around it, and at the ends from their mirror", async () => {
  const levels = [20, 160, 120, 90, 10, 120, 60, 150, 30];
  const path = await media.make("grain.mp4", ...shaded(levels, "62x46"));
  const out = media.path("clean.mp4");
  // The film lasts only 0.36 seconds, so `to` is cut to its end. The strength is rounded to 51,
  // and the brightest level, 160, stays below 255 with it.
  const job: ImproveJob = { path, out, op: "denoise", from: 0, to: 1, noise: 50.6 };
  const made = await lane.improveVideo(job);
  assert.deepEqual(made, {
    out,
    width: 62,
    height: 46,
    fps: FPS,
    frames: 9,
    durationSec: 0.36,
    made: 0,
    noise: 51,
    sound: false,
    hdr: false,
  });
  const source = await shades(path);
  near(
    await shades(out),
    cleaned(source).map((shade) => shade + 51),
  );

  // No frame begins in this stretch, but one is shown.
  await lane.improveVideo({ ...job, from: 0.34, to: 0.35 });
  // The last frame is shown from 0.32 to 0.36. Alone in its stretch it is its own mirror, so no
  // share of the frame before may be seen in it.
  near(await shades(out), [(source.at(-1) as number) + 51]);
});

test("no picture is mixed up with another one, however unevenly the models work", async () => {
  const pauses = [0, 40, 5, 0, 0, 70, 20];
  let runs = 0;
  // Calls take the next pause in turn, before and after the model's work, so that reading,
  // modelling and writing overtake each other differently from picture to picture.
  const pause = () => setTimeout(pauses[runs++ % pauses.length]);
  class Uneven extends QualityModels {
    override async denoiseStage(...all: Parameters<QualityModels["denoiseStage"]>) {
      await pause();
      // Waiting in finally delays the answer but leaves its value or error as it was.
      return super.denoiseStage(...all).finally(pause);
    }
    override async upscale(...all: Parameters<QualityModels["upscale"]>) {
      await pause();
      return super.upscale(...all).finally(pause);
    }
  }
  const { videoDenoiseDir: denoise = null, upscaleModel: upscale = null } = lane.config;
  const nets = new Uneven({ denoise, upscale, frames: null });
  // Neighbours differ by 73 or 77, far more than the tolerance, so two that are swapped can't
  // pass.
  const levels = Array.from({ length: 20 }, (_, at) => 20 + ((at * 73) % 150));
  const path = await media.make("uneven.mp4", ...shaded(levels));
  const out = media.path("even.mp4");
  const source = await shades(path);
  const wanted = { denoise: cleaned(source).map((shade) => shade + 5), upscale: source };
  for (const op of ["denoise", "upscale"] as const) {
    const job: ImproveJob = { path, out, op, from: 0, to: 1, noise: 5 };
    // The job runs here and not in the lane, because the lane would use its own models.
    const tools = { ffmpeg: "ffmpeg", ffprobe: "ffprobe", nets };
    await improveVideo(tools, job, () => {}, AbortSignal.timeout(60_000));
    near(await shades(out), wanted[op]);
  }
  nets.close();
});

test("a slowed shot has new pictures between its frames, and none between two shots", async () => {
  const shot = [10, 20, 30, 40, 50, 60, 70, 80];
  // Shades rise by 10 within a shot and jump from 80 to 160 at the cut.
  const path = await media.make("cut.mp4", ...shaded([...shot, ...shot.map((one) => 150 + one)]));
  const out = media.path("slow.mp4");
  const heard: number[] = [];
  const whole: ImproveJob = { path, out, op: "frames", from: 0, to: 1, slowdown: 4 };
  // Sixteen frames, four times slower, give 64 pictures, or 2.56 seconds at 25 a second. Seven
  // pairs in each of two shots, with three new pictures each, make 42.
  const made = await lane.improveVideo(whole, (fraction) => heard.push(fraction));
  // Three between each pair of a shot; the film's last frame has no neighbour.
  assert.deepEqual([made.frames, made.made, made.durationSec], [64, 42, 2.56]);
  assert.equal(heard.at(-1), 1);
  const source = await shades(path);
  const wanted = Array.from({ length: 64 }, (_, at) => {
    const [place, share] = [Math.floor(at / 4), (at % 4) / 4];
    const [one, next] = [source[place] as number, source[place + 1] ?? (source[place] as number)];
    // A jump of more than 60 is the cut, where the nearer frame is repeated. Elsewhere shades are
    // mixed: picture 5 lies a quarter of the way from frame 1 to frame 2, so 20 and 30 give 22.5.
    return Math.abs(next - one) > 60 ? (share < 0.5 ? one : next) : one + share * (next - one);
  });
  near(await shades(out), wanted);

  // The frame behind a stretch is read, too, and so is one that has begun just before it.
  for (const from of [0.04, 0.055]) {
    const stretch = await lane.improveVideo({ ...whole, from, to: from + 0.16 });
    assert.deepEqual([stretch.frames, stretch.made], [16, 12]);
    near(await shades(out), wanted.slice(4, 20));
  }

  // Nor does it matter that a transport stream has no index.
  const stream = await media.make("cut.ts", "-i", path, "-c", "copy");
  await lane.improveVideo({ ...whole, path: stream, from: 0.04, to: 0.2 });
  near(await shades(out), wanted.slice(4, 20));
});

/**
 * The picture hardly moves, so single frames can be compared by their points. Two seconds at 25 a
 * second are 50 frames.
 */
const picture = "gradients=s=96x64:r=25:d=2:c0=red:c1=white:speed=0.001";
const film = (...more: string[]) => ["-f", "lavfi", "-i", picture, ...more];
const tone = (seconds: number) => ["-f", "lavfi", "-i", `sine=d=${seconds}`];
const hdr = "colorprim=bt2020:transfer=smpte2084:colormatrix=bt2020nc:log-level=none";
/**
 * Each row changes the usual job and says what ffprobe must report. Frame counts follow from the
 * stretch: HDR at 50 a second gives 100 for two seconds, and 30000/1001 gives 60. A picture that
 * begins 0.4 seconds late also gives 60, as the wait before it counts: 2.4 * 25. Odd sides become
 * even when cleaned, 95 by 63 to 96 by 64, but are simply doubled when enlarged.
 */
const sources: [
  what: string,
  args: string[],
  job: Partial<ImproveJob>,
  video: Record<string, string | number>,
  frames: number,
  sound: boolean,
][] = [
  [
    "with odd sides",
    film("-vf", "scale=95:63", "-pix_fmt", "yuv444p"),
    { op: "denoise", noise: 5 },
    { width: 96, height: 64, codec_name: "h264", pix_fmt: "yuv420p", color_space: "smpte170m" },
    50,
    false,
  ],
  [
    "with odd sides, made larger",
    film("-vf", "scale=95:63", "-pix_fmt", "yuv444p"),
    { op: "upscale" },
    { width: 190, height: 126 },
    50,
    false,
  ],
  [
    "in HDR",
    film("-c:v", "libx265", "-pix_fmt", "yuv420p10le", "-x265-params", hdr),
    { op: "frames", fps: 50 },
    {
      codec_name: "hevc",
      codec_tag_string: "hvc1",
      pix_fmt: "yuv420p10le",
      color_transfer: "smpte2084",
      color_primaries: "bt2020",
      color_space: "bt2020nc",
    },
    100,
    false,
  ],
  [
    "for television, with wide points and an old name for its light",
    film("-r", "30000/1001", "-vf", "setsar=4/3", "-color_trc", "gamma28"),
    { noise: 5, to: 9 },
    { width: 96, sample_aspect_ratio: "4:3", color_transfer: "bt470bg" },
    60,
    false,
  ],
  [
    "recorded from the air, whose picture begins late",
    ["-itsoffset", "0.4", ...film(...tone(2.4)), "-c:v", "libx264", "-f", "mpegts"],
    { noise: 5, to: 9 },
    { width: 96 },
    60,
    true,
  ],
  [
    "with damaged sound",
    film(...tone(2), "-c:a", "aac", "-bsf:a", "noise=amount=eq(n\\,40)"),
    { noise: 5 },
    { width: 96 },
    50,
    true,
  ],
  [
    "for old web pages",
    [...film(...tone(2)), "-c:v", "flv", "-f", "flv"],
    { noise: 5 },
    { width: 96 },
    50,
    true,
  ],
  [
    "whose sound ends before the stretch",
    film(...tone(0.5)),
    { op: "frames", from: 1, fps: 50 },
    { width: 96 },
    50,
    false,
  ],
  [
    "whose sound goes on behind the picture",
    film(...tone(3)),
    { op: "upscale", to: 9 },
    { width: 192, height: 128 },
    50,
    true,
  ],
];
for (const [what, args, job, video, frames, sound] of sources) {
  test(`a film ${what} stays what it is`, async () => {
    const path = await media.make(`${what}.mkv`, ...args);
    const out = media.path(`${what}.mp4`);
    // The row's job comes last, so it overrides these defaults; a row without `op` is cleaned.
    const made = await lane.improveVideo({ path, out, op: "denoise", from: 0, to: 2, ...job });
    assert.deepEqual([made.frames, made.sound], [frames, sound]);
    const streams = await streamsOf(out);
    // Only the fields that the row names are compared.
    const told = Object.keys(video).map((name) => [name, streams.video?.[name]]);
    assert.deepEqual(Object.fromEntries(told), video);
    assert.equal(Boolean(streams.audio), sound);
    if (sound) assert.ok((await toneOf(out)).seconds > made.durationSec - 0.05);
    const [before, now] = [await shades(path, "4:4"), await shades(out, "4:4")];
    // Sixteen points make a frame, so a stretch from second 1 begins at 25 * 16 = 400. The
    // tolerance of 8 has to cover the 5 that cleaning adds.
    near(now.slice(0, 16), job.from ? before.slice(400, 416) : before.slice(0, 16), 8);
  });
}

test("a recording stays in step where its size changes", async () => {
  const levels = Array.from({ length: 25 }, (_, at) => 20 + 5 * at);
  const small = await media.make("small.ts", ...shaded(levels));
  // Joining by concat: puts bytes together and leaves times alone, so the second part must already
  // begin at second 1, where the first ends.
  const later = ["-output_ts_offset", "1"];
  const wide = await media.make("wide.ts", ...shaded(levels.toReversed(), "96x48"), ...later);
  const path = await media.make("changing.ts", "-i", `concat:${small}|${wide}`, "-c", "copy");
  const out = media.path("changed.mp4");
  await lane.improveVideo({ path, out, op: "upscale", from: 0, to: 2 });
  near(await shades(out), [...(await shades(small)), ...(await shades(wide))]);
});

test("a phone's upright film stays upright", async () => {
  const lying = await media.make("lying.mp4", ...film());
  // The points are copied as they lie; only a tag says how to turn them.
  const turn = ["-i", lying, "-c", "copy", "-metadata:s:v", "rotate=90"];
  const path = await media.make("upright.mp4", ...turn);
  const out = media.path("larger.mp4");
  const made = await lane.improveVideo({ path, out, op: "upscale", from: 0, to: 0.2 });
  // Upright, 96 by 64 is 64 by 96, and twice that is 128 by 192. A fifth of a second holds five
  // frames.
  assert.deepEqual([made.width, made.height, made.frames], [128, 192, 5]);
  const [before, now] = [await shades(path, "4:4"), await shades(out, "4:4")];
  near(now.slice(0, 16), before.slice(0, 16), 8);
});

test("work that is stopped or finds no room leaves nothing behind", async () => {
  // Random noise hardly compresses, so the new film grows large enough to fill a small disk.
  const path = await media.make("long.mp4", ...film("-vf", "noise=alls=60:allf=t"));
  const stop = new AbortController();
  const out = media.path("stopped.mp4");
  const job: ImproveJob = { path, out, op: "frames", from: 0, to: 2, slowdown: 8, fps: 120 };
  let seen = false;
  const half = (fraction: number) => {
    // Seeing the unfinished file during the work proves that its absence afterwards means it was
    // removed.
    seen ||= existsSync(`${out}.part`);
    if (fraction > 0.1) stop.abort();
  };
  await assert.rejects(lane.improveVideo(job, half, stop.signal), /aborted/);
  assert.ok(seen);
  assert.ok(!(await readdir(media.path(""))).some((name) => name.startsWith("stopped")));

  await using disk = await smallDisk(200);
  // Where no such disk can be had, only the stopped job is tested.
  if (!disk) return;
  const full = lane.improveVideo({ ...job, out: join(disk.path, "full.mp4") });
  await assert.rejects(full, /^Error: the disk is full: free some space, then try again$/);
  assert.deepEqual(await readdir(disk.path), []);
});

test("a film may get another date while it is improved, but written over it gives no mixture", async () => {
  const path = await media.make("replaced.mp4", ...shaded([10, 20, 30]));
  const out = media.path("mixture.mp4");
  const { upscaleModel: upscale = null } = lane.config;
  const nets = new QualityModels({ upscale, denoise: null, frames: null });
  const tools = { ffmpeg: "ffmpeg", ffprobe: "ffprobe", nets };
  const job: ImproveJob = { path, out, op: "upscale", from: 0, to: 1 };
  // The change is made at each report of progress, so while the job is under way.
  const improve = (change: () => void) =>
    improveVideo(tools, job, change, AbortSignal.timeout(60_000));
  assert.equal((await improve(() => utimesSync(path, 0, 0))).out, out);
  // Otherwise the first run's film would be found by the last check, which wants no file of this
  // name.
  await rm(out);
  const improved = improve(() => writeFileSync(path, "another film"));
  await assert.rejects(improved, /^Error: replaced\.mp4 changed while it was read: try again$/);
  assert.ok(!(await readdir(media.path(""))).some((name) => name.startsWith("mixture")));
  nets.close();
});

test("a stretch or a size that can't be is refused", async () => {
  const path = await media.make("small.mp4", ...shaded([10, 20]));
  const job: ImproveJob = { path, out: media.path("none.mp4"), op: "upscale", from: 0, to: 1 };
  // The film is 64 by 48 and lasts 0.08 seconds. A start at 3 is moved to its end, which leaves an
  // empty stretch; 48 is no growth, and 200 is more than 4 * 48 = 192.
  const refusals: [Partial<ImproveJob>, RegExp][] = [
    [{ from: 3 }, /empty_range: from must come before to, inside the video/],
    [{ size: 48 }, /already_large: the video is 64×48; pick a size above its shorter side \(48\)/],
    [{ size: 200 }, /too_small: .* it can grow at most 4 times \(to a shorter side of 192\)/],
    [{ path: media.path("models") }, /the video could not be read/],
  ];
  for (const [asked, fault] of refusals) {
    await assert.rejects(lane.improveVideo({ ...job, ...asked }), fault);
  }
});
