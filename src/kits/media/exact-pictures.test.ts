/*
 * Checks that pictures taken from a film show the right frame, in the right form and colours,
 * whichever way they are taken. Films are made from a calibrated picture in several encodings,
 * each of `ways` turns a film's path into three pictures, and `readCalibrated` reads from them the
 * frame's number, how round a disc is and the colours of the patches. The loop tries every film
 * with every way; the last test adds pixels that aren't square and parts that are transparent.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { dirname } from "node:path";
import test from "node:test";
import sharp from "sharp";
import { COLOURS, readCalibrated, writeCalibrated } from "../../../tests/calibrated-film.ts";
import { toolContext } from "../../../tests/kit-needs.ts";
import { mediaFolder } from "../../../tests/made-media.ts";
import { SourceCuts } from "../../generation/source-cuts.ts";
import { cutOutFile } from "../../models/host/cut-out/cut-out-file.ts";
import { measure } from "../../models/host/measure/measure.ts";
import { framesAt } from "../../models/runtime/films/frames.ts";
import { readFrames } from "../../models/runtime/films/read-frames.ts";
import type { Picture } from "../../models/runtime/picture-size.ts";
import { scratchFolder } from "../../platform/files/scratch-folder.ts";
import { cutoutPreview } from "../vision/cut-out-preview.ts";
import { cellFilter, drawShots } from "./picture-sheet.ts";

const NEVER = new AbortController().signal;
const tools = { ffmpeg: "ffmpeg", ffprobe: "ffprobe" };

const programs = { ffmpeg: () => "ffmpeg", ffprobe: () => "ffprobe" };

/**
 * These belong together in pairs and fit ten frames a second: 0.32 seconds lies within frame 3,
 * which lasts from 0.3 to 0.4. Change one list only with the other.
 */
const MOMENTS = [0.32, 1.02, 1.72];
const FRAMES = [3, 10, 17];
/** Of 255. A film's colours are rounded a few times on their way. */
const NEAR = 8;

/**
 * Takes PNG as well, as the cells of the cut-out's sheet are: sharp tells the format from the
 * data.
 */
async function pictureOf(jpeg: Buffer): Promise<Picture> {
  const { data, info } = await sharp(jpeg).raw().toBuffer({ resolveWithObject: true });
  return { data, width: info.width, height: info.height };
}

/**
 * The pictures are written beside the film, so its folder must be one that can be written to.
 */
async function agentsSee(path: string): Promise<Picture[]> {
  const folder = dirname(path);
  const shots = MOMENTS.map((at) => ({ path, at }));
  const names = await drawShots(programs, shots, { folder, filter: cellFilter(320, 180) });
  return Promise.all(names.map(async (name) => pictureOf(await readFile(`${folder}/${name}`))));
}

const cutOuts = new Map<string, ReturnType<typeof cutOutFile>>();

/** Two ways show what was cut out: a film is only worked on once. */
function cutOut(path: string) {
  // The promise is kept, not its result, so whoever asks while the work still runs waits for the
  // same one.
  const made = cutOuts.get(path) ?? makeCutOut(path);
  cutOuts.set(path, made);
  return made;
}

async function makeCutOut(path: string) {
  // A mask of 255 at every pixel keeps the whole picture. That way a cut-out can be held against
  // the same colours as the film it came from.
  const people = async (_: unknown, width: number, height: number) =>
    new Uint8Array(width * height).fill(255);
  const nothing = async () => null;
  const job = { path, out: `${path}.webm`, still: false, from: 0, to: 2, output: "alpha" } as const;
  const kept = { people: true, subject: false, objects: null };
  const mattes = { people, subject: nothing, objects: nothing };
  return cutOutFile({ ...tools, ...mattes }, { ...job, ...kept }, () => {}, NEVER);
}

/** All ways on which a film's pictures come to agents and models. */
const ways: [name: string, see: (path: string) => Promise<Picture[]>][] = [
  ["agents see", agentsSee],
  [
    "faces and colours are read in",
    async (path) => {
      const seen: Picture[] = [];
      const take = (_: number, picture: Picture) => seen.push(picture);
      await readFrames(tools, path, MOMENTS, 320, take, NEVER);
      return seen;
    },
  ],
  [
    "footage is described by",
    async (path) => {
      const asset = { id: "film", kind: "video", durationSec: 2, src: "" } as const;
      const request = { op: "footage", asset, perVideo: 1 } as const;
      // No moments are handed over here: those that `measure` picks for a film of two seconds have
      // to fall on the same `FRAMES`.
      const [shot] = (await measure(path, request, NEVER, dirname(path))) as {
        frames: { base64: string }[];
      }[];
      // If no shot comes back, the list is empty and the comparison of frames fails.
      const jpegs = shot?.frames.map(({ base64 }) => Buffer.from(base64, "base64")) ?? [];
      return Promise.all(jpegs.map(pictureOf));
    },
  ],
  ["a cut-out has", async (path) => agentsSee((await cutOut(path)).out)],
  [
    "makers of video get",
    async (path) => {
      const cuts = new SourceCuts({ ...programs, scratch: scratchFolder });
      const piece = { path, version: "1", span: [0, 2] as [number, number] };
      const seen: Picture[] = [];
      const size = { width: 320, height: 180 };
      const take = (_: number, data: Uint8Array) => seen.push({ ...size, data });
      // They take a film's values as they are.
      const read = (cut: { path: string }) => framesAt("ffmpeg", cut.path, MOMENTS, size, take);
      // The frames are read within the callback, while the cut is lent, and `end` comes only after
      // that.
      await cuts.lend(toolContext(), piece, NEVER, read);
      await cuts.end();
      return seen;
    },
  ],
  [
    "a cut-out comes with",
    async (path) => {
      const needs = { ...programs, scratch: scratchFolder };
      const made = { output: "alpha", still: false } as const;
      const sheet = Buffer.from(
        await cutoutPreview(needs, await cutOut(path), made, NEVER),
        "base64",
      );
      // The sheet holds its three pictures side by side. sharp cuts out whole pixels only, so the
      // width must divide by three.
      const { width, height } = await sharp(sheet).metadata();
      const third = { top: 0, width: width / 3, height };
      const cells = [0, 1, 2].map((at) =>
        sharp(sheet)
          .extract({ ...third, left: at * third.width })
          .png()
          .toBuffer(),
      );
      return Promise.all(cells.map(async (cell) => pictureOf(await cell)));
    },
  ],
];

const h264 = ["-c:v", "libx264", "-crf", "8"];
/**
 * These only label the film and convert no pixels. One name usually does for all three labels; the
 * HDR film needs a different one for each.
 */
const said = (space: string, primaries = space, transfer = space) => [
  ...["-colorspace", space, "-color_primaries", primaries, "-color_trc", transfer],
];
/**
 * The counterpart of `said`: it converts the pixels without being a promise about labels. The film
 * that doesn't say its colours has this conversion and no labels from `said`, so a reader must
 * assume the right matrix.
 */
const HD = "out_color_matrix=bt709:out_range=tv";
/** Real films have less colour than the patches. */
const LESS_COLOUR = "colorchannelmixer=.6:.3:.1:0:.1:.8:.1:0:.1:.2:.7";

const films: [name: string, filters: string, args: string[], shown?: number[][]][] = [
  ["an upright phone's film", `scale=${HD},format=yuv420p,transpose=clock`, said("bt709")],
  ["an HD film that doesn't say its colours", `scale=1280:720:${HD},format=yuv420p`, []],
  [
    "a film in full range",
    "scale=out_color_matrix=bt709:out_range=pc,format=yuvj420p",
    [...said("bt709"), "-color_range", "pc"],
  ],
  [
    "a phone's HDR film",
    `${LESS_COLOUR},scale=out_color_matrix=bt2020:out_range=tv,format=yuv420p10le`,
    said("bt2020nc", "bt2020", "arib-std-b67"),
    // This is how Chromium draws it.
    [
      [169, 122, 107],
      [45, 98, 55],
      [121, 121, 121],
    ],
  ],
];

// Where a film lists no colours of its own, the patches' own are expected.
for (const [film, filters, args, shown = COLOURS] of films) {
  test(`pictures of ${film} are those that a page shows`, async (t) => {
    await using media = await mediaFolder();
    const stored = writeCalibrated(media.path("stored.mp4"), filters, ...h264, ...args);
    // Only the film that was stored turned gets a rotation tag, which a reader must follow to see
    // it upright. The tag is added while copying the stream, so the pixels aren't encoded a second
    // time.
    const turn = filters.includes("transpose") ? ["-metadata:s:v", "rotate=90"] : [];
    const path = await media.make("film.mp4", "-i", stored, "-c", "copy", ...turn);
    for (const [way, see] of ways) {
      // As a test of its own, a way that fails is named and doesn't keep the others from being
      // tried.
      await t.test(way, async () => {
        const read = (await see(path)).map(readCalibrated);
        assert.deepEqual(
          read.map(({ frame }) => frame),
          FRAMES,
        );
        for (const { roundness, colours } of read) {
          assert.ok(Math.abs(roundness - 1) < 0.05, `the disc is ${roundness} times as wide`);
          // Finds the first channel that is too far off, and -1 means there is none. Where 169 is
          // expected, 161 to 177 will do.
          const far = colours.flat().findIndex((value, at) => {
            return Math.abs(value - (shown.flat()[at] as number)) > NEAR;
          });
          assert.equal(far, -1, `${colours.join("; ")} instead of ${shown.join("; ")}`);
        }
      });
    }
  });
}

test("agents see a camcorder's film in its form, and nothing of what was cut away", async () => {
  await using media = await mediaFolder();
  // 240 pixels that are each 4/3 as wide as high are shown 320 wide. A reader that ignores this
  // would see the disc at three quarters of its width.
  const wide = `scale=240:180:${HD},format=yuv420p,setsar=4/3`;
  const film = writeCalibrated(media.path("dv.mp4"), wide, ...h264, ...said("bt709"));
  const [seen] = await agentsSee(film);
  assert.ok(seen && Math.abs(readCalibrated(seen).roundness - 1) < 0.05);

  // Alpha is 255 in the upper 90 rows and 0 below, while the brightness stays as it was under the
  // transparent part. A decoder that ignores alpha would therefore bring the patches back.
  const cut = `scale=${HD},format=yuva420p,geq=lum='p(X,Y)':a='255*lt(Y,90)'`;
  // libvpx can't encode transparency together with automatic alternate reference frames, so these
  // are turned off.
  const vp9 = ["-c:v", "libvpx-vp9", "-auto-alt-ref", "0", "-cpu-used", "8"];
  const [left] = await agentsSee(writeCalibrated(media.path("cut.webm"), cut, ...vp9));
  assert.ok(left);
  const { frame, colours } = readCalibrated(left);
  assert.equal(frame, FRAMES[0]);
  // The frame's number is still readable, but where the patches were there is middle grey: each
  // channel must lie between 121 and 135.
  for (const value of colours.flat()) assert.ok(Math.abs(value - 128) < NEAR, `${colours}`);
});
