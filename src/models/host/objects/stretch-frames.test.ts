/*
 * Checks which picture each frame of a stretch gets, above all near a film's end. The films count
 * their pictures by brightness, so the number shown can be compared with the one expected for that
 * time. Sound that outlasts the pictures, a file that is removed and one that is cut in half tell
 * a picture that stands from a film that breaks off.
 */
import assert from "node:assert/strict";
import { rm, stat, truncate } from "node:fs/promises";
import { test } from "node:test";
import { countingFilm, mediaFolder } from "../../../../tests/made-media.ts";
import { probeVideo } from "../../runtime/films/probe-video.ts";
import { MATTE_STEP } from "./plan-track.ts";
import { stretchFrames } from "./stretch-frames.ts";

const { signal } = new AbortController();

/** Reads frames, 30 a second, of a film that has 25 and tells each one's number by its brightness. */
async function readerOf(path: string, from = 0, onFrame = () => {}) {
  const duration = (await probeVideo("ffprobe", path))?.duration ?? 0;
  // The count can be 0 because stretchFrames takes just the start and the step from the stretch.
  const stretch = { from, step: MATTE_STEP, count: 0 };
  const read = stretchFrames(
    { ffmpeg: "ffmpeg", ffprobe: "ffprobe" },
    { path, duration },
    stretch,
    { width: 8, height: 8 },
    signal,
  );
  return async (first: number, end: number) => {
    const seen: [frame: number, shown: number][] = [];
    await read(first, end, async (frame, [shown = -1]) => {
      seen.push([frame, shown]);
      await onFrame();
    });
    return seen;
  };
}

test("the last picture stands while only the sound goes on, but not where a film breaks off", async () => {
  await using media = await mediaFolder();
  const film = await media.make("film.mkv", ...countingFilm(4));
  const sound = ["-f", "lavfi", "-i", "sine=d=4.2", "-map", "0:v", "-map", "1:a", "-c:v", "copy"];
  const long = await media.make("long.mkv", "-i", film, ...sound);

  const read = await readerOf(long);
  // A frame is taken at its middle, (frame + 0.5) / 30 s, and 25 pictures a second make that
  // (frame + 0.5) / 1.2. Frame 117 gives 97.9 and so shows picture 97.
  const end = [117, 118, 119].map((frame) => [frame, Math.floor((frame + 0.5) / 1.2)]);
  const rest = [120, 121, 122].map((frame) => [frame, 99]);
  assert.deepEqual(await read(117, 123), [...end, ...rest]);
  assert.deepEqual(await read(120, 123), rest);
  const behind = await readerOf(long, 5);
  await assert.rejects(behind(0, 1), /ended before its frames could all be read/);

  // Five seconds without a picture are more than the first look back of one second covers, so the
  // search has to double its reach until it finds picture 99.
  const music = sound.map((part) => part.replace("d=4.2", "d=9"));
  const still = await readerOf(await media.make("still.mkv", "-i", film, ...music));
  assert.deepEqual(await still(265, 267), [
    [265, 99],
    [266, 99],
  ]);
  assert.deepEqual(await still(119, 122), [...end.slice(2), ...rest.slice(0, 2)]);

  const pulledOut = await readerOf(long, 0, () => rm(long, { force: true }));
  await assert.rejects(pulledOut(117, 123), /went away while it was read/);

  await truncate(film, Math.floor((await stat(film)).size / 2));
  const broken = await readerOf(film);
  assert.equal((await broken(0, 10)).length, 10);
  await assert.rejects(broken(0, 120), /ended before its frames could all be read/);
  // Even when no frame at all can be read, the missing ones must not be filled with the last
  // picture that is left.
  await assert.rejects(broken(119, 120), /ended before its frames could all be read/);
});
