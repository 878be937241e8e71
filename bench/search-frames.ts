/*
 * Writes an index of random vectors for each of 40 films and searches them all through the
 * find_frames tool. The baseline reads the same index files and takes the dot product of each
 * vector with the query. The query vector is made once and handed to both sides, so no text is
 * embedded in the timed part. Together the vectors are about 105 MiB.
 */
import { readFile, writeFile } from "node:fs/promises";
import { findFrames } from "../src/kits/vision/find-frames.ts";
import { frameIndexDir, indexFile, writeIndex } from "../src/kits/vision/frame-index.ts";
import { folder } from "../src/platform/identity.ts";
import { writeFrameSearchGraphs } from "../tests/frame-search-graphs.ts";
import { callTool, kitNeeds, toolContext } from "../tests/kit-needs.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { mediansMs } from "../tests/medians.ts";

const FILMS = 40;
const FRAMES = 900;
const DIM = 768;
/**
 * Floats before the times in an index file. The vectors start at 2 + 900 = 902, which holds only
 * while writeIndex keeps this layout.
 */
const HEAD_FLOATS = 2;

/** An agent's search through the frames of many films, against reading their indexes and multiplying. */
export default async function searchFrames(): Promise<string[]> {
  await using media = await mediaFolder();
  const { clipConfig } = await writeFrameSearchGraphs(media.path("b16"));
  const query = Float32Array.from({ length: DIM }, () => Math.random() - 0.5);
  const indexes: string[] = [];
  for (let film = 0; film < FILMS; film++) {
    const path = media.path(`film${film}.mp4`);
    // The films are empty files: the search is to find their indexes, written below under names
    // made from these paths.
    await writeFile(path, "");
    const times = Float32Array.from({ length: FRAMES }, (_, at) => at + 0.5);
    const vectors = Float32Array.from({ length: FRAMES * DIM }, () => Math.random() - 0.5);
    indexes.push(indexFile(frameIndexDir(folder("userData")), path));
    await writeIndex(indexes[film] as string, { dim: DIM, times, vectors });
  }
  const models = { config: { clipConfig }, embedText: async () => query };
  const { needs } = kitNeeds({
    lanes: { models } as never,
    registerMedia: async (paths) => paths.map((path) => ({ path, contentSig: path }) as never),
  });
  const tools = [findFrames(needs)];
  const ctx = toolContext();
  const search = async () => {
    const args = { query: "red", path: media.path(""), sheet: false };
    const { receipt } = await callTool(tools, "find_frames", args, { ctx });
    // All 40 * 900 = 36,000 frames must count as searched; an index passed over would make the
    // search look faster.
    if (receipt.frames !== FILMS * FRAMES)
      throw new Error(`${receipt.frames} frames were searched`);
  };

  let best = 0;
  const plainly = async () => {
    for (const file of indexes) {
      const { buffer } = await readFile(file);
      // The view spans the whole underlying buffer, so it relies on the file's bytes starting at
      // its offset 0.
      const floats = new Float32Array(buffer);
      for (let at = HEAD_FLOATS + FRAMES; at < floats.length; at += DIM) {
        let score = 0;
        for (let part = 0; part < DIM; part++) {
          score += (floats[at + part] as number) * (query[part] as number);
        }
        best = Math.max(best, score);
      }
    }
  };
  // Once without the clock, which keeps the costs of a first call out of the rounds.
  await search();
  const [searched = 0, plain = 0] = await mediansMs(9, search, plainly);
  return [
    `${FILMS * FRAMES} frames: ${searched.toFixed(0)} ms, read and multiplied ${plain.toFixed(0)} ms`,
    `ratio: ${(searched / plain).toFixed(2)} (at most 2)`,
  ];
}
