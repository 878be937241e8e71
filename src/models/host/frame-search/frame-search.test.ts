import assert from "node:assert/strict";
import { rename, rm, stat, truncate, writeFile } from "node:fs/promises";
import { test } from "node:test";
import { TOKENS, writeFrameSearchGraphs } from "../../../../tests/frame-search-graphs.ts";
import { startLane } from "../../../../tests/lanes.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { cosine } from "../../runtime/cosine.ts";
import { indexVideo } from "./index-frames.ts";

/**
 * Blue runs from 0 to 2 seconds, red from 2 to 3 and green from 3 to 5.
 */
const COLOURS =
  "color=blue:s=64x36:r=10:d=2[a];color=red:s=64x36:r=10:d=1[b];color=green:s=64x36:r=10:d=2[c];" +
  "[a][b][c]concat=n=3";

test("a word finds the frames that show it", async () => {
  await using media = await mediaFolder();
  const film = await media.make("film.mp4", "-filter_complex", COLOURS);
  const made = await media.make("photo.png", "-f", "lavfi", "-i", "color=red:s=90x30:d=0.04");
  // ffmpeg's image reader can take a percent sign with brackets for a pattern that matches many
  // files. This name must be read as one plain file.
  const photo = media.path("50%[new].png"); // no choice of many
  await rename(made, photo);
  const text = media.path("notes.txt");
  await writeFile(text, "red");
  await using lane = startLane(await writeFrameSearchGraphs(media.path("b16")));

  const best = async (word: keyof typeof TOKENS, step: number, maxFrames?: number) => {
    const index = await lane.indexFrames(film, step, maxFrames);
    const tokens = new Int32Array(64);
    tokens[0] = TOKENS[word];
    const wanted = await lane.embedText(tokens);
    assert.ok(index && wanted);
    const scores = Array.from(index.times, (time, at) => {
      // The vectors lie end to end, so the frame at index 2 with a `dim` of 3 owns the numbers 6
      // to 8.
      const vector = index.vectors.subarray(at * index.dim, (at + 1) * index.dim);
      return { time, score: cosine(vector, wanted) };
    });
    return { times: [...index.times], best: scores.sort((a, b) => b.score - a.score)[0]?.time };
  };
  // Frames are taken from the middle of each step, and 2.5 is the one that falls within red.
  assert.deepEqual(await best("red", 1), { times: [0.5, 1.5, 2.5, 3.5, 4.5], best: 2.5 });
  // Two frames at most stretch the step to 5 / 2 = 2.5 seconds. The middles are then 1.25 and
  // 3.75, the latter in green.
  assert.deepEqual(await best("green", 1, 2), { times: [1.25, 3.75], best: 3.75 });

  const still = await lane.indexStill(photo);
  assert.deepEqual([still?.times, still?.dim], [Float32Array.of(0), 3]);
  assert.ok((still?.vectors[0] ?? 0) > 0.9);
  assert.deepEqual([await lane.indexStill(text), await lane.indexFrames(text, 1)], [null, null]);
});

test("a film whose disk is pulled out isn't taken for a shorter one", async () => {
  await using media = await mediaFolder();
  const made = ["-f", "lavfi", "-i", "testsrc2=s=64x36:r=10:d=4", "-g", "10"];
  // `+faststart` puts the film's index at the front, so the half that is left after the cut can
  // still be opened and still states the full length.
  const film = await media.make("away.mp4", ...made, "-movflags", "+faststart");
  await truncate(film, (await stat(film)).size / 2);
  const { signal } = new AbortController();
  const index = (seen: () => unknown) => {
    const embed = async () => {
      await seen();
      return Float32Array.of(1);
    };
    const clip = { imageSize: 8, embed };
    return indexVideo({ ffmpeg: "ffmpeg", ffprobe: "ffprobe", clip }, film, 0.5, undefined, signal);
  };
  // Four seconds at a step of 0.5 would be 8 frames. The cut film must give some of them, but not
  // all.
  const found = (await index(() => {}))?.times.length ?? 0;
  assert.ok(found > 1 && found < 8, `${found}`);
  await assert.rejects(
    index(() => rm(film, { force: true })),
    /away\.mp4 went away/,
  );
});
