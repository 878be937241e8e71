/*
 * Runs both footage tools on small films, songs and photos that ffmpeg makes on the spot, and
 * checks the receipts and pictures an agent would get. Speech recognition and sound matching are
 * replaced by fakes in `footage`, while probing, drawing, shot finding and loudness run for real.
 * Expected numbers follow from how the media are put together, so a change to `colours`, `cuts` or
 * `tone` shifts them in several tests.
 */
import assert from "node:assert/strict";
import { rename, writeFile } from "node:fs/promises";
import test from "node:test";
import sharp from "sharp";
import { callTool, kitNeeds, toolContext } from "../../../tests/kit-needs.ts";
import { mediaFolder } from "../../../tests/made-media.ts";
import { noteTurned } from "../../../tests/turned-photo.ts";
import type { KitNeeds } from "../kit.ts";
import { footageTools } from "./footage-tools.ts";
import type { SpeechReading } from "./speech-reading.ts";

const segment = { from: 0, to: 1, text: "Hello." };

/**
 * `syncSound` answers by position: a file at index 2 starts at 3 s, and one named `mute.wav` gets
 * null. The numbers thus show which files were passed on, and in what order.
 */
function footage(read: () => SpeechReading = () => ({ language: "en", segments: [segment] })) {
  const syncSound = async (paths: string[]) =>
    paths.map((path, at) => {
      if (path.endsWith("mute.wav")) return null;
      return { startsAtSec: at * 1.5, match: "clear", overlapSec: 9, score: 20, ratio: 3 };
    });
  const lanes = { models: { syncSound } } as unknown as KitNeeds["lanes"];
  const tools = footageTools(kitNeeds({ lanes }).needs, {
    available: true,
    // Being async, this turns an error thrown by `read` into a rejection, as a failing recogniser
    // would give.
    read: async () => read(),
  });
  const look = (paths: string[], args = {}) => callTool(tools, "read_footage", { paths, ...args });
  return { tools, look };
}

/**
 * Three inputs of 2 s each, numbered 0 to 2. `cuts` joins them into 6 s of picture and takes the
 * sound from input 3, so `tone` must come right after them.
 */
const colours = ["red", "blue", "green"].flatMap((colour) => [
  "-f",
  "lavfi",
  "-i",
  `color=${colour}:s=160x90:d=2`,
]);
const cuts = ["-filter_complex", "[0][1][2]concat=n=3[v]", "-map", "[v]", "-map", "3"];
/**
 * An 8 s tone that is silent from 2 to 3 s. `eval=frame` has the volume worked out again as time
 * passes, without which there would be no gap.
 */
const tone = ["-f", "lavfi", "-i", "sine=d=8,volume='if(between(t,2,3),0,1)':eval=frame"];

test("a recording is shown and heard in its own time, also when its sound begins late", async () => {
  await using media = await mediaFolder();
  const path = await media.make("take.mkv", ...colours, "-itsoffset", "0.5", ...tone, ...cuts);
  const { look } = footage();
  const { receipt, images } = await look([path], { pictures: 3, speech: true });
  const { durationSec, shotChanges, cells, grid, sound, speech, speechLanguage } = receipt;
  assert.deepEqual(Object.keys(receipt).slice(0, 8), [
    ...["path", "label", "kind", "durationSec", "width", "height", "fps", "hasAudio"],
  ]);
  // The sound starts at 0.5 and lasts 8 s, so the file is 8.5 s long although its picture ends at
  // 6.
  assert.deepEqual([durationSec, shotChanges, grid], [8.5, [2, 4], { columns: 2, rows: 2 }]);
  const seconds = cells.map(({ sec }: { sec: number }) => sec);
  // Middles of three equal parts of 8.5 s: each part is 2.83 s, giving 1.42, 4.25 and 7.08.
  assert.deepEqual(seconds, [1.42, 4.25, 7.08]); // the last one is after the picture's end
  const pauses = sound.pauses.map((span: number[]) => span.map(Math.round));
  // The late start is a pause from 0 to 0.5, and the tone's own gap moves to 2.5 to 3.5; rounding
  // makes these 0 to 1 and 3 to 4.
  assert.deepEqual(pauses, [
    [0, 1],
    [3, 4],
  ]);
  assert.deepEqual([speech, speechLanguage], [[segment], "en"]);
  const sheet = sharp(Buffer.from(images[0]?.data ?? "", "base64"));
  const { width = 0, height = 0 } = await sheet.metadata();
  const colourAt = async (x: number, y: number) => {
    const point = { left: Math.floor(width * x), top: Math.floor(height * y), width: 1, height: 1 };
    const [red = 0, green = 0, blue = 0] = await sheet.clone().extract(point).raw().toBuffer();
    // ffmpeg's `green` is half bright (0, 128, 0), hence its lower limit.
    return red > 150 ? "red" : blue > 150 ? "blue" : green > 90 ? "green" : "black";
  };
  const shown = [await colourAt(0.2, 0.2), await colourAt(0.8, 0.2), await colourAt(0.2, 0.8)];
  // Blue lasts from 2 to 4 s, and no picture is taken then. The third cell lies past the picture's
  // end and shows its last colour.
  assert.deepEqual(shown, ["red", "green", "green"]);

  // The change is told as 4, in the file's time, and not as 0.5 after the start of the stretch.
  const near = await look([path], { from: 3.5, to: 4.5, shots: true, listen: false });
  assert.deepEqual([near.receipt.shotChanges, near.receipt.sound], [[4], undefined]);
  const past = await look([path], { from: 20, pictures: 0, shots: false });
  // A start past the end is pulled back to a sliver before it, and 0 pictures becomes 1.
  assert.deepEqual(past.receipt.range, { from: 8.45, to: 8.5 });
  assert.equal(past.receipt.cells.length, 1);
});

test("the words of a faint recording are no pauses", async () => {
  await using media = await mediaFolder();
  // At this level the whole tone lies under the usual quiet limit. The second listening in
  // `soundIn` has to lower it, so that just the real gap is left.
  const faint = await media.make("lecture.wav", ...tone, "-af", "volume=-24dB");
  const { sound } = (await footage().look([faint])).receipt;
  assert.deepEqual(
    sound.pauses.map((span: number[]) => span.map(Math.round)),
    [[2, 3]],
  );
});

test("photos, songs and what can't be read have a place in the answer", async () => {
  await using media = await mediaFolder();
  // ffmpeg reads `%3d` in a name as a number pattern, so this checks that such a photo is still
  // found by its literal name.
  const photo = media.path("50%3d.jpg");
  const red = ["-f", "lavfi", "-i", "color=red:s=64x36", "-frames:v", "1"];
  await rename(await media.make("photo.jpg", ...red), photo);
  await noteTurned(photo);
  const cover = ["-map", "0", "-map", "1", "-disposition:v", "attached_pic"];
  // `%%` stands for a plain percent sign in ffmpeg's patterns. If the song can't be made with a
  // cover, one without it serves.
  const song = await media
    .make("song.mp3", ...tone, "-i", photo.replace("%3d", "%%3d"), ...cover)
    .catch(() => media.make("song.mp3", ...tone));
  const { tools } = footage();
  const call = tools[0]?.call(
    { paths: [photo, song, "gone.mp4"], speech: true },
    toolContext(),
    new AbortController().signal,
  );
  const parts = (await call) ?? [];
  // The photo gives a text and an image, the song and the missing file a text each, in the order
  // asked.
  assert.deepEqual(
    parts.map(({ type }) => type),
    ["text", "image", "text", "text"],
  );
  const [still, , heard, missing] = parts.map((part) => "text" in part && JSON.parse(part.text));
  // The photo was made 64 wide and 36 high; a width of 36 shows that the noted turn is counted.
  assert.deepEqual([still.width, still.cells, still.speech], [36, undefined, undefined]);
  assert.deepEqual([heard.kind, heard.width, heard.speech.length], ["audio", undefined, 1]);
  assert.equal(missing.error, "not_found");
  // A missing file gets an entry of its own, but one that exists and can't be read fails the whole
  // call.
  await writeFile(photo, "<html>Not found</html>");
  await assert.rejects(footage().look([photo]), /^Error: reading the file failed/);
});

test("much speech is told in parts, and a fault of the recogniser spoils nothing else", async () => {
  await using media = await mediaFolder();
  const song = await media.make("song.wav", ...tone);
  const many = { language: "en", segments: Array.from({ length: 320 }, () => segment) };
  const long = (await footage(() => many).look([song], { speech: true })).receipt;
  // The list stops at 300 entries, and the total tells how many there were.
  assert.deepEqual([long.speech.length, long.speechTotal], [300, 320]);
  const broken = footage(() => {
    throw new Error("no words");
  });
  const { sound, speechError } = (await broken.look([song], { speech: true })).receipt;
  assert.match(speechError, /^What is said .* \(no words\)$/);
  assert.ok(sound.integratedLufs < 0);
});

test("recordings are lined up on the first one", async () => {
  await using media = await mediaFolder();
  const make = (name: string) => media.make(name, ...tone);
  const [clock, other, mute] = [await make("a.wav"), await make("b.wav"), await make("mute.wav")];
  const photo = await media.make("c.png", "-f", "lavfi", "-i", "color=red", "-frames:v", "1");
  const { tools } = footage();
  const sync = (...paths: string[]) => callTool(tools, "sync_recordings", { paths });
  const { receipt } = await sync(clock, photo, mute, other);
  assert.deepEqual(receipt.clock, { path: clock, label: "a.wav" });
  const errors = receipt.recordings.map(({ error }: { error?: string }) => error);
  assert.deepEqual(errors, ["no_sound", "no_sound", undefined]);
  // 3 is 2 × 1.5: `other` was third after the first recording and the mute one, so the photo was
  // not passed on.
  const about = { startsAtSec: 3, match: "clear", overlapSec: 9 };
  assert.deepEqual(receipt.recordings[2], { path: other, label: "b.wav", ...about });
  await assert.rejects(sync(clock, clock), /at least two different recordings/);
  // Files without sound are entries with an error when they come later, but as the clock they
  // leave nothing to measure against.
  await assert.rejects(sync(photo, clock), /cannot be read here \(no_sound\)/);
  await assert.rejects(sync(mute, clock), /^Error: mute.wav has no sound/);
});
