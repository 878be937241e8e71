/*
 * Runs the frame search tool from call to receipt on small generated media: a film of three plain
 * colours, a red photo and a copy of the film named as text. The tests share one index folder
 * under the user data, and what one of them indexes stays there for the next, so those that need a
 * fresh start remove it themselves. Each test builds its own media and lane and disposes of both
 * at its end.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { copyFile, mkdir, readdir, rename, rm, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import test from "node:test";
import { writeFrameSearchGraphs } from "../../../tests/frame-search-graphs.ts";
import { callTool, kitNeeds, toolContext } from "../../../tests/kit-needs.ts";
import { startLane } from "../../../tests/lanes.ts";
import { mediaFolder } from "../../../tests/made-media.ts";
import { folder } from "../../platform/identity.ts";
import { contentSigForFile } from "../../storage/media/content-signature.ts";
import { findFrames } from "./find-frames.ts";
import { dropOtherFrameIndexes, frameIndexDir, hasIndex, indexFile } from "./frame-index.ts";

/**
 * Blue for 8 s, red for 2 s, green for 8 s: red lies between 8 and 10, and at one frame a second
 * the film of 18 s gives 18 index entries.
 */
const COLOURS =
  "color=blue:s=64x36:r=5:d=8[a];color=red:s=64x36:r=5:d=2[b];color=green:s=64x36:r=5:d=8[c];[a][b][c]concat=n=3";
/**
 * The same folder that findFrames works out for itself, so a test can damage or remove what the
 * tool has written.
 */
const indexes = frameIndexDir(folder("userData"));

async function footage() {
  const media = await mediaFolder();
  await mkdir(media.path("shots/more"), { recursive: true });
  const film = await media.make("shots/film.mp4", "-filter_complex", COLOURS);
  await media.make("shots/more/photo.png", "-f", "lavfi", "-i", "color=red:s=90x30:d=0.04");
  // Holds a film's bytes under a text name. The counts in the tests show that a folder search
  // passes it over.
  await copyFile(film, media.path("shots/notes.txt"));
  const lane = startLane(await writeFrameSearchGraphs(media.path("b16")));
  /** Where films lie that went elsewhere. */
  const moved = new Map<string, string>();
  const { needs } = kitNeeds({
    lanes: { models: lane } as never,
    // Null until a test enters a move, which makes the tool fall back to the path it found at
    // first.
    pathForSig: async (sig) => moved.get(sig) ?? null,
    registerMedia: (paths) =>
      Promise.all(
        paths.map(async (path) => ({ path, contentSig: await contentSigForFile(path) }) as never),
      ),
  });
  const ctx = toolContext({ workspace: media.path("") });
  const tools = [findFrames(needs)];
  return {
    film,
    lane,
    media,
    moved,
    // `more` is spread last, so a test can replace the folder by a single file.
    find: (query: string, more: object = {}) =>
      callTool(tools, "find_frames", { query, path: "shots/", ...more }, { ctx }),
    // The lane goes first, as the graphs it was started on lie in the media folder.
    async [Symbol.asyncDispose]() {
      await lane[Symbol.asyncDispose]();
      await media[Symbol.asyncDispose]();
    },
  };
}

test("an agent finds the moments that show what it describes", async () => {
  await using at = await footage();
  // A red picture that is wholly transparent. It counts among the files searched, yet must not
  // push the film or the photo out of the two best hits.
  const unseen = [
    "-f",
    "lavfi",
    "-i",
    "color=red:s=90x30:d=0.04,format=rgba,colorchannelmixer=aa=0",
  ];
  await at.media.make("shots/logo.png", ...unseen);
  const { receipt, images } = await at.find(" Red! ", { top: 2 });
  // The query comes back trimmed. Three files make 18 + 1 + 1 = 20 frames.
  assert.deepEqual([receipt.query, receipt.searched, receipt.frames], ["Red!", 3, 20]);
  const [red, photo] = receipt.hits;
  assert.deepEqual([photo.path, photo.t, photo.label], ["shots/more/photo.png", 0, "photo.png"]);
  assert.deepEqual([red.path, red.label], ["shots/film.mp4", "film.mp4"]);
  assert.ok(red.t > 8 && red.t < 10 && red.strength > 0, JSON.stringify(red));
  assert.deepEqual([images.length, receipt.failed, receipt.indexing], [1, undefined, undefined]);
  // Every blue second matches equally well, yet the expected hits lie 3 s apart rather than side
  // by side. The halves show that a frame stands for the middle of its second.
  const apart = (await at.find("blue", { path: at.film, sheet: false })).receipt.hits;
  assert.deepEqual(
    apart.slice(0, 3).map(({ t }: { t: number }) => t),
    [0.5, 3.5, 6.5],
  );
});

test("a damaged index is made anew, and what can't be indexed is told", async () => {
  await using at = await footage();
  await at.find("red", { sheet: false });
  const file = indexFile(indexes, await contentSigForFile(at.film));
  // Cutting the file short leaves an index that is present but can't be used.
  await truncate(file, 100);
  await writeFile(at.media.path("shots/torn.mp4"), "no film");
  // The first round has to rebuild the damaged index, the second finds it in place. The torn film
  // gets no index in either, so both must report it.
  for (const _ of ["first", "again"]) {
    const { receipt } = await at.find("green", { sheet: false });
    assert.deepEqual([receipt.searched, receipt.indexing], [2, undefined]);
    assert.deepEqual(
      receipt.failed.map(({ path }: { path: string }) => path),
      ["shots/torn.mp4"],
    );
  }
  assert.ok(await hasIndex(file));

  await rm(indexes, { recursive: true });
  // Without indexes and without waiting, nothing can be searched yet, and the receipt has to point
  // to the running job.
  const { receipt } = await at.find("red", { waitSec: 0, sheet: false });
  assert.deepEqual([receipt.searched, receipt.indexing.status], [0, "running"]);
  // No job id is passed: the same set of files is enough to find the job.
  const { receipt: stopped } = await at.find("red", { cancel: true });
  assert.deepEqual(stopped, { ok: true, jobId: receipt.indexing.jobId, status: "cancelled" });
});

test("films are searched whose folder gets another name before their turn", async () => {
  await using at = await footage();
  // Both files must need indexing, or the wrapped read below would not run.
  await rm(indexes, { recursive: true, force: true });
  const photo = at.media.path("shots/more/photo.png");
  const sig = await contentSigForFile(photo);
  const read = at.lane.indexFrames.bind(at.lane);
  // Renames the photo's folder as soon as the film has been read, so the photo's turn comes with
  // an outdated path. The folder holds one film, so the rename happens once.
  at.lane.indexFrames = async (...asked) => {
    const index = await read(...asked);
    await rename(at.media.path("shots/more"), at.media.path("shots/villa"));
    at.moved.set(sig, at.media.path("shots/villa/photo.png"));
    return index;
  };
  const { receipt } = await at.find("red", { sheet: false });
  assert.deepEqual([receipt.searched, receipt.failed], [2, undefined]);
});

test("the indexes of an earlier model go", async () => {
  await mkdir(indexes, { recursive: true });
  // A folder beside the current one, under another name, plays the index of an earlier model.
  // Creating `indexes` first lets this test run alone as well.
  const old = join(indexes, "..", "clip-1");
  await rename(indexes, old);
  await mkdir(indexes);
  assert.equal(await dropOtherFrameIndexes(folder("userData")), 1);
  assert.deepEqual(await readdir(join(indexes, "..")), ["siglip2-b16-1s"]);
});
