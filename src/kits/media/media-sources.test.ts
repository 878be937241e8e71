import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, realpath, symlink, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import test from "node:test";
import { makeFilm, studio } from "../../../tests/creator.ts";
import { kitNeeds, toolContext } from "../../../tests/kit-needs.ts";
import { pathForSig } from "../../storage/storage.ts";
import { clipFacts, FIX, listedSources, oneSource } from "./media-sources.ts";

/**
 * The first and last asset share a signature, and so a path, but the last is marked missing. That
 * shows a known path alone isn't enough.
 */
const media = [
  { id: "a1", contentSig: "sig-1", label: "Take 1", kind: "graphic" },
  { id: "a2", contentSig: "sig-2", label: "Song", kind: "audio" },
  { id: "a3", contentSig: "sig-1", kind: "video", missing: true },
];
const tracks = [
  { clips: [{ id: "g1", kind: "graphic", assetId: "a1", frames: [0, 10] }] },
  {
    clips: [
      {
        id: "c1",
        kind: "media",
        assetId: "a1",
        frames: [30, 90],
        source: [1, 3],
        speed: 1,
        audio: { clipId: "c1s" },
      },
    ],
  },
];
const { needs } = kitNeeds({
  editor: { "tavren/media": () => ({ media }), get_state: () => ({ ok: true, data: { tracks } }) },
  // Only one signature has a file here, so the song is known to the editor and yet has no path.
  pathForSig: async (sig) => (sig === "sig-1" ? "/films/take.mp4" : null),
});
const ctx = toolContext();

test("assets are found by what the editor knows of them, each miss with a way out", async () => {
  // Ids are trimmed, the repeated "a1" gives one row and the number 7 gives none. The rest keep
  // the order asked for. "a1" is listed as a graphic but comes back as a video.
  assert.deepEqual(await listedSources(needs, { assetIds: ["a2", " a1 ", "a1", "a3", 7] }, ctx), [
    { assetId: "a2", label: "Song", error: "not_on_this_computer", fix: FIX.not_on_this_computer },
    { assetId: "a1", sig: "sig-1", path: "/films/take.mp4", label: "Take 1", kind: "video" },
    { assetId: "a3", error: "unknown_id", fix: FIX.unknown_id },
  ]);
});

test("an agent that asks for a film which is written anew at that moment hears that it has another id", async () => {
  const at = studio();
  const film = await at.film("red");
  await at.save([film]);
  let heardAt = 0;
  const { needs } = kitNeeds({
    editor: {
      "tavren/media": async () => {
        // Until `heardAt` the editor still lists the old film, as if it hadn't noticed the change;
        // afterwards it gives what the studio finds on opening.
        const listed = Date.now() < heardAt ? [film] : await at.open();
        return { media: listed.map((one) => ({ ...one, id: one.assetId, kind: "video" })) };
      },
    },
    pathForSig: (sig) => pathForSig(at, sig),
  });
  const path = join(at.own, film.label);
  makeFilm(path, "blue");
  await utimes(path, new Date(), new Date(Date.now() - 4500));
  // For 250 ms the old id is still listed, although the file already holds other content. The
  // expected answer is nevertheless that the id is unknown, not a path to the blue film.
  heardAt = Date.now() + 250;
  assert.deepEqual(await listedSources(needs, { assetIds: [film.assetId] }, ctx), [
    { assetId: film.assetId, error: "unknown_id", fix: FIX.unknown_id },
  ]);
  const [next] = await at.open();
  const [found] = await listedSources(needs, { assetIds: [next?.assetId] }, ctx);
  assert.equal(found?.path, await realpath(path));
});

test("files are found by links and relative names", async () => {
  await using home = await mkdtempDisposable(join(tmpdir(), "sources-"));
  // The temporary folder may itself be reached through a link, so expected paths are built from
  // its real place.
  const folder = await realpath(home.path);
  await writeFile(join(folder, "take.mp4"), "");
  await writeFile(join(folder, "notes.txt"), "");
  await symlink("take.mp4", join(folder, "newest"));
  // Five names give three rows: both spellings of "newest" become one after trimming, and the
  // empty one is dropped. The link leads to the real file, with the name asked for kept in
  // `given`. A folder counts as not found.
  const paths = [" newest", "newest ", "notes.txt", ".", ""];
  const at = { ...ctx, workspace: folder };
  assert.deepEqual(await listedSources(needs, { paths }, at), [
    { path: join(folder, "take.mp4"), given: "newest", label: "take.mp4", kind: "video" },
    { path: "notes.txt", error: "not_media", fix: FIX.not_media },
    { path: ".", error: "not_found", fix: FIX.not_found },
  ]);
});

/**
 * The pairs look alike but differ in characters: the first has its letters and accents taken apart
 * on disk, the others have no-break spaces where an agent types plain ones.
 */
const macNames: [written: string, onDisk: string][] = [
  ["여행 café/가을.mp4", "여행 café/가을.mp4".normalize("NFD")],
  ["Recordings/Screen 9.30.12 AM.mov", "Recordings/Screen 9.30.12\u202fAM.mov"],
  ["Vídeos/Grabación 9.30 a. m..mov", "Vídeos/Grabación 9.30\u202fa.\u00a0m..mov"],
];
for (const [written, onDisk] of macNames) {
  test(`a file that a Mac has named is found as an agent writes it: ${written}`, async () => {
    await using home = await mkdtempDisposable(join(tmpdir(), "sources-"));
    const there = join(await realpath(home.path), onDisk);
    await mkdir(dirname(there));
    await writeFile(there, "");
    // The workspace is passed unresolved, yet the path that comes back must be the real one with
    // the spelling on disk.
    const at = { ...ctx, workspace: home.path };
    const { path } = await oneSource(needs, { path: written }, at);
    assert.equal(path, there);
  });
}

test("a clip stands for its source, also by its sound", async () => {
  const clip = {
    id: "c1",
    assetId: "a1",
    frames: [30, 90],
    source: [1, 3],
    soundClipId: "c1s",
  };
  const asset = { assetId: "a1", sig: "sig-1", path: "/films/take.mp4", label: "Take 1" };
  const source = { ...asset, kind: "video", clip };
  // The id of the sound leads to the clip it belongs to, and the blank path counts as not given,
  // so exactly one source is named.
  assert.deepEqual(await oneSource(needs, { clipId: "c1s", path: " " }, ctx), source);
  // This clip is on the timeline, but it is a graphic, so it is refused like an id that doesn't
  // exist.
  await assert.rejects(clipFacts(needs.editors, ctx, "g1"), /^Error: unknown_clip: /);
});

/**
 * Naming nothing and naming two things fail alike, before it matters whether either exists.
 */
const refused: [object, RegExp][] = [
  [{}, /^Error: source_needed: pass exactly one/],
  [{ clipId: "c1", assetId: "a1" }, /^Error: source_needed/],
  [{ assetId: "a9" }, /^Error: unknown_id: Take asset ids/],
  [{ path: "gone.mp4" }, /^Error: not_found: Pass the path/],
];
for (const [args, fault] of refused) {
  test(`a source named as ${JSON.stringify(args)} is refused`, () =>
    assert.rejects(oneSource(needs, args, ctx), fault));
}
