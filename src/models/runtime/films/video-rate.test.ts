/*
 * Checks the choice of a frame rate, with a small script in the place of ffprobe that prints the
 * rates of each case, and the counting of frames, with plain numbers.
 */
import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import { test } from "node:test";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { framesIn, videoRate } from "./video-rate.ts";

/**
 * 120 is believable but capped at 60. 90000 is above 240, so the average counts. 0/0 says nothing
 * twice, which leaves the usual 30.
 */
const told: [own: string, average: string, fps: number][] = [
  ["30000/1001", "30000/1001", 29.97],
  ["120/1", "119/1", 60],
  ["90000/1", "25/1", 25], // such a rate is a clock's
  ["0/0", "0/0", 30],
];
test("a film's rate is the first one that can be true", async () => {
  await using media = await mediaFolder();
  for (const [at, [r_frame_rate, avg_frame_rate, fps]] of told.entries()) {
    const [ffprobe, film] = [media.path(`ffprobe${at}`), media.path("film.mp4")];
    await writeFile(film, "film");
    const streams = [{ codec_type: "video", r_frame_rate, avg_frame_rate }];
    const script = `#!/bin/sh\necho '${JSON.stringify({ streams })}'\n`;
    await writeFile(ffprobe, script, { mode: 0o755 });
    assert.equal(await videoRate(ffprobe, film), fps);
  }
  const gone = videoRate("ffprobe", media.path("gone.mp4"));
  await assert.rejects(gone, { message: "the video could not be read" });
});

/**
 * 10800.022567 × 29.97 is 323676.68, and the allowance of a millionth lifts it just past 323677.
 * 0.4 × 29.97 is 11.99 and stays 11.
 */
const stretches: [seconds: number, fps: number, frames: number][] = [
  [1.333333, 30, 40],
  [10_800.022567, 29.97, 323_677],
  [3600, 25, 90_000],
  [0.4, 29.97, 11],
  [0.01, 25, 1],
];
test("a film's last frame counts, however its length and rate are rounded", () => {
  const counted = stretches.map(([seconds, fps]) => framesIn(seconds, fps));
  assert.deepEqual(
    counted,
    stretches.map(([, , frames]) => frames),
  );
});
