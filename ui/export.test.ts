/*
 * Exports real films and sounds through the export corner of one running studio and examines the
 * files with ffmpeg and the helpers for counting films. The counting film makes lost, doubled or
 * swapped frames visible, and its tone does the same for the sound. Other tests export a project,
 * mix a file of the creator, fill a small disk and cancel half-way. They share the studio and its
 * form, so a field keeps its value from one export to the next unless it is set again.
 */
import assert from "node:assert/strict";
import { readdir, readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { after, test } from "node:test";
import { run } from "../src/platform/run.ts";
import { countingFrames, streamsOf, toneOf } from "../tests/counting-frames.ts";
import { hands, makeProject } from "../tests/hands.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { home } from "../tests/own-home.ts";
import { smallDisk } from "../tests/small-disk.ts";
import { Studio } from "../tests/studio.ts";

const SECONDS = 3;
/**
 * At 30 frames a second this is 90 frames.
 */
const FRAMES = SECONDS * 30;
const studio = new Studio(home);
after(() => studio[Symbol.asyncDispose]());
const { type, press, shows } = hands(studio, ".export");

async function exportTo(name: string, chosen: Record<string, string>): Promise<string> {
  await studio.until("Boolean(document.querySelector('.export'))");
  const path = join(home, name);
  // The answer to the file dialog is laid down before the button that opens the dialog is pressed.
  studio.choose(path);
  const all = { size: "320x180", seconds: String(SECONDS), ...chosen };
  for (const [field, value] of Object.entries(all)) await type(field, value);
  await press("Export a counting film");
  await shows("output", `${path} is there`);
  return path;
}

function near(actual: number | undefined, expected: number, tolerance: number) {
  // A missing value becomes NaN, and a comparison with NaN is false, so it fails here instead of
  // passing for 0.
  assert.ok(Math.abs((actual ?? Number.NaN) - expected) <= tolerance, `${actual} for ${expected}`);
}

const ways = [
  ["h264", "page"],
  ["h264", "encoder"],
  ["h264", "windows"],
  ["hevc", "windows"],
  ["prores", "windows"],
] as const;
for (const [format, drawnBy] of ways) {
  test(`${format} by "${drawnBy}": every frame in order, with its colours and the sound`, async () => {
    // The name differs for each pair, as in "windows.hevc", so a message or a file left by one
    // test can't satisfy another.
    const path = await exportTo(`${drawnBy}.${format}`, { format, drawnBy });
    const { numbers, patches } = await countingFrames(path);
    // The numbers read from the pictures must be 0 to 89 in this order; a lost, repeated or
    // swapped frame changes the list.
    assert.deepEqual(numbers, [...Array(FRAMES).keys()]);
    // Red, green, blue and a middle grey, each as three values from 0 to 255. Encoding shifts
    // colours a little, hence the tolerance of 8.
    const drawn = [255, 0, 0, 0, 255, 0, 0, 0, 255, 128, 128, 128];
    for (const [i, value] of patches.flat().entries()) near(value, drawn[i] ?? 0, 8);

    const { video } = await streamsOf(path);
    assert.equal(video?.codec_name, format);
    assert.equal(video?.avg_frame_rate, "30/1");
    near(Number(video?.duration), SECONDS, 0.001);
    assert.equal(video?.color_space, "bt709");
    assert.equal(video?.color_primaries, "bt709");
    // The browser's own encoder says that it has left the curve of the canvas as it was.
    const isPagesOwn = format === "h264" && drawnBy !== "page";
    assert.equal(video?.color_transfer, isPagesOwn ? "iec61966-2-1" : "bt709");
    const { seconds, hertz } = await toneOf(path);
    near(seconds, SECONDS, 0.05);
    near(hertz, 440, 8);
  });
}

test("a project is drawn in order, whether its page encodes it or several windows draw it, and replaces no footage", async () => {
  await using media = await mediaFolder();
  const make = (name: string, colour: string, ...more: string[]) =>
    media.make(name, "-f", "lavfi", "-i", `color=${colour}:s=64x36:r=30`, ...more);
  // Five seconds at 30 frames a second are the 150 blue frames expected at the end. The picture,
  // which has no length of its own, must fill 150 as well.
  const silent = await make("blue.mp4", "blue", "-t", "5");
  studio.choose(await make("red.png", "red", "-frames:v", "1"), silent);
  await makeProject(studio, "Colours");
  const { click, shows: says } = hands(studio, "main");
  await click("[name=add]");
  for (const name of ["red.png", "blue.mp4"]) {
    await click(`li[title="media/${name}"] button`);
    await click("[name=place]");
    await says(".tracks", name);
  }
  const film = join(home, "project.mp4");
  // The second row chooses the footage itself as the place for the film. The film has to land
  // beside it as "blue 2.mp4", because it is still being read from "blue.mp4".
  for (const [drawnBy, chosen, path] of [
    ["encoder", film, film],
    ["windows", silent, media.path("blue 2.mp4")], // footage that the film shows stays
  ] as const) {
    studio.choose(chosen);
    for (const [field, value] of Object.entries({ format: "h264", size: "320x180", drawnBy }))
      await type(field, value);
    await press("Export the project");
    await shows("output", `${path} is there`);
    // Every frame is shrunk to one pixel and written as three bare bytes, so the output is simply
    // a list of colours.
    const points = ["-vf", "scale=1:1", "-f", "rawvideo", "-pix_fmt", "rgb24", "-"];
    const args = ["-v", "error", "-i", path, ...points];
    const colours = await run("ffmpeg", args, AbortSignal.timeout(60_000));
    const isRed = Array.from(
      { length: colours.length / 3 },
      (_, at) => (colours[at * 3] ?? 0) > 128,
    );
    assert.deepEqual(isRed, [...Array(150).fill(true), ...Array(150).fill(false)], drawnBy);
  }
});

test("a GIF on the timeline moves on and on, also where another window goes on with it", async () => {
  await using media = await mediaFolder();
  // Two pictures of half a second each: the first stays red, and from number 1 on a box paints it
  // blue.
  const turns = "color=red:s=64x36:r=2:d=1,drawbox=color=blue:t=fill:enable='gte(n,1)'";
  studio.choose(await media.make("turns.gif", "-f", "lavfi", "-i", turns));
  await makeProject(studio, "Stickers");
  const { click, shows: says } = hands(studio, "main");
  await click("[name=add]");
  await click('li[title="media/turns.gif"] button');
  await click("[name=place]");
  await says(".tracks", "turns.gif");
  const film = join(home, "stickers.mp4");
  studio.choose(film);
  for (const [field, value] of Object.entries({ size: "320x180", drawnBy: "windows" }))
    await type(field, value);
  await press("Export the project");
  await shows("output", `${film} is there`);
  // Two samples a second give ten for the five seconds on the timeline. They alternate only if the
  // one-second GIF starts over each time, also in ranges that begin in the middle of the film.
  const points = ["-vf", "fps=2,scale=1:1", "-f", "rawvideo", "-pix_fmt", "rgb24", "-"];
  const args = ["-v", "error", "-i", film, ...points];
  const colours = await run("ffmpeg", args, AbortSignal.timeout(60_000));
  const isRed = Array.from({ length: 10 }, (_, at) => (colours[at * 3] ?? 0) > 128);
  assert.deepEqual(isRed, Array(5).fill([true, false]).flat());
});

for (const format of ["wav", "m4a", "mp3"]) {
  test(`the sound alone as ${format}`, async () => {
    const path = await exportTo(`sound.${format}`, { format });
    const { video, audio } = await streamsOf(path);
    // A sound file must not carry a picture stream at all.
    assert.equal(video, undefined);
    assert.equal(audio?.codec_name, { wav: "pcm_s16le", m4a: "aac", mp3: "mp3" }[format]);
    const { seconds, hertz } = await toneOf(path);
    near(seconds, SECONDS, 0.1);
    near(hertz, 440, 8);
  });
}

test("a film's sound is mixed of the creator's own files, and takes the place of none of them", async () => {
  const tone = await exportTo("tone.wav", { format: "wav" });
  studio.choose(tone);
  // Picking the file gives the signature by which the plan below names its source.
  const [{ contentSig }] = (await studio.run("tavrenDesktop.pickLocalMedia()")) as [
    { contentSig: string },
  ];
  // The file being mixed is also chosen as the target, so the export has to find another path.
  studio.choose(tone);
  const clip = { clip: { id: "late", startSec: 1, volumeDb: 0 }, source: contentSig };
  // The clip starts at second 1 and lasts 3, which makes 4 seconds in all.
  const plan = { totalSec: 1 + SECONDS, segs: [], sources: {}, clips: [clip], tones: [] };
  const { progress, path } = (await studio.run(`(async () => {
    const { nativeExport } = tavrenDesktop;
    const spec = { suggestedName: "mix", format: "wav", width: 64, height: 36, fps: 30 };
    const { exportId } = await nativeExport.open(spec);
    const seen = [];
    const plan = ${JSON.stringify(plan)};
    if (!(await nativeExport.mix(exportId, plan, (at) => seen.push(at)))) throw new Error("no mix");
    const { path } = await nativeExport.finish(exportId);
    return { progress: seen.at(-1), path };
  })()`)) as { progress: number; path: string };
  assert.equal(progress, 1);
  // The source still lasts 3 seconds; had the mix taken its place, it would last 4.
  near((await toneOf(tone)).seconds, SECONDS, 0.1);
  const { seconds, hertz } = await toneOf(path);
  near(seconds, 1 + SECONDS, 0.001);
  // The pitch is measured over the whole file, so the silent second lowers it: 440 × 3 / 4 gives
  // about 330, and 330 × 4 is the 1320 expected here.
  near(hertz * (1 + SECONDS), 440 * SECONDS, 8); // the first second is silent
});

test("a film that fills the disk says so, and leaves nothing there", async (t) => {
  await using disk = await smallDisk(100);
  if (!disk) return t.skip("no small disk can be mounted here");
  await studio.until("Boolean(document.querySelector('.export'))");
  const chosen = { format: "prores", size: "320x180", seconds: String(SECONDS) };
  for (const [field, value] of Object.entries(chosen)) await type(field, value);
  studio.choose(join(disk.path, "film.mov"));
  for (const drawnBy of ["page", "windows"]) {
    await type("drawnBy", drawnBy);
    await press("Export a counting film");
    await shows("output", "No space left on device");
    // Emptied because the second round waits for the same words and would otherwise be content
    // with those of the first.
    await studio.run("document.querySelector('.export output').textContent = ''");
    assert.deepEqual(await readdir(disk.path), []);
  }
});

test("an export that the creator cancels leaves nothing behind", async () => {
  // At 30 frames a second this is 3600 frames, enough for the export to be still under way when it
  // is cancelled.
  await type("seconds", "120");
  await type("format", "prores");
  await type("drawnBy", "windows");
  const path = join(home, "cancelled.mov");
  studio.choose(path);
  await press("Export a counting film");
  // Waits for the first drawn frames, so that the cancelling meets an export that has already
  // begun its work.
  await studio.until("document.querySelector('.export progress').value > 0");
  await press("Cancel");
  await shows("output", "Cancelled.");
  // Looks for the name anywhere in a file name, so a half-written film under a longer name is
  // found too.
  assert.ok(!(await readdir(dirname(path))).some((name) => name.includes("cancelled")));
  // Other exports may be under way in the same folder: each notes its film.
  const folders = await readdir(tmpdir());
  const notes = folders.map((name) => readFile(join(tmpdir(), name, "export.json"), "utf8"));
  // Most entries of the temporary folder have no such note; a failed read counts as an empty one.
  const films = await Promise.all(notes.map((note) => note.catch(() => "")));
  assert.ok(!films.some((film) => film.includes("cancelled")));
});
