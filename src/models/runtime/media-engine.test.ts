/*
 * Puts a made-up media engine in the place of the system's and reads frames and sound through the
 * same functions that otherwise start ffmpeg. The engine's clock begins at 10 seconds, so every
 * expected value also shows whether times are moved to the film's own start. What is opened is
 * noted, and has to be closed again by the end of a test.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { useMediaEngine } from "../../../tests/media-engine.ts";
import { framesEvery } from "./films/frames.ts";
import { probeVideo } from "./films/probe-video.ts";
import { durationInPlace, probeSound, readSound, readSoundInPlace } from "./sound/sound.ts";

const open = new Set<number>();
/** Its sound begins half a second after the film; its samples are their own number on the timeline. */
const sound = { id: 2, sampleRate: 100, channels: 2, startTime: 10.5, origin: 10, duration: 2.5 };
/** Two pieces overlap by a few frames, and before the last there is a gap. */
const PIECES: [from: number, end: number][] = [
  [1050, 1150],
  [1145, 1200],
  [1220, 1300],
];

useMediaEngine({
  probe: async () => ({ hasVideo: true, width: 9, height: 4, rotation: -90, fileDuration: 3 }),
  async open() {
    open.add(1);
    return { id: 1, fileDuration: 0, startTime: 10, origin: 10, duration: 3 };
  },
  image: async (_id, time, width, height) => new Uint8Array(width * height * 4).fill(time * 10),
  close: (id) => open.delete(id),
  async openSound(path) {
    if (path === "silent.mov") return null;
    open.add(sound.id);
    return sound;
  },
  // Gives the first piece that ends after `start`, whole, so it may begin earlier than asked, as
  // the overlapping second one does. Both channels carry the same number: the frame's place
  // counted from the origin.
  async readSound(_id, start) {
    const piece = PIECES.find(([, end]) => end / 100 > start);
    if (!piece) return null;
    const [from, end] = piece;
    const frames = end - from;
    const data = Float32Array.from({ length: frames * 2 }, (_, at) => from - 1000 + (at >> 1));
    return { time: from / 100, frames, data };
  },
  closeSound: (id) => open.delete(id),
});

test("frames come from the system's media engine where there is one", async () => {
  // The quarter turn swaps 9 × 4 to 4 × 9. "no" is no program, so falling back to ffprobe would
  // fail here.
  assert.deepEqual(await probeVideo("no", "a.mov"), { duration: 3, width: 4, height: 9 });
  const seen: [number, number | undefined][] = [];
  const shape = { width: 2, height: 2 };
  const count = await framesEvery("no", "a.mov", 0.5, 1, 5, shape, (index, [value]) => {
    seen.push([index, value]);
  });
  assert.equal(count, 3);
  // Film time 0.5 is 10.5 on the engine's clock, and the picture is filled with ten times that,
  // 105.
  assert.deepEqual(seen, [
    [0, 105],
    [1, 115],
    [2, 125],
  ]);
  assert.equal(open.size, 0);
});

test("sound from the media engine has every frame once, at its place in the film", async () => {
  const facts = await probeSound("no", "a.mov");
  // The sound starts at 10.5 − 10 = 0.5 and lasts 2.5, so it ends at 3 in the film.
  assert.deepEqual(facts, { sampleRate: 100, channels: 2, duration: 3, start: 0.5 });
  assert.equal(durationInPlace(facts), 3);
  const heard: number[] = [];
  const take = ([plane = []]: Iterable<number>[]) => void heard.push(...plane);
  assert.equal(await readSoundInPlace("no", "a.mov", facts, 1, take), 300);
  // Silence fills the 50 frames before the sound and the gap from 1200 to 1220. Elsewhere each
  // sample must equal its index, so frames 145 to 149, which two pieces hold, may be heard only
  // once.
  const isSilent = (at: number) => at < 50 || (at >= 200 && at < 220);
  assert.deepEqual(
    heard,
    heard.map((_, at) => (isSilent(at) ? 0 : at)),
  );
  assert.equal(await probeSound("no", "silent.mov"), null);
  await assert.rejects(
    readSound("no", "silent.mov", 1, () => {}),
    /^Error: the file has no sound$/,
  );
  assert.equal(open.size, 0);
});
