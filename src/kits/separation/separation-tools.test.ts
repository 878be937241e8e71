/*
 * Calls separate_voice and separate_stems on a two-second song, with small written models, a
 * started lane and an editor made of plain functions. The lane, the store and both services are
 * set up once and shared by the tests, while project() gives each test its own folder and
 * timeline. That timeline is one live array: the tools see a test's edits to at.clips at their
 * next get_state, and the test sees what the tools add there.
 */
import assert from "node:assert/strict";
import { mkdir, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { after, test } from "node:test";
import { callTool, kitNeeds, landingIn } from "../../../tests/kit-needs.ts";
import { startLane } from "../../../tests/lanes.ts";
import { mediaFolder } from "../../../tests/made-media.ts";
import { until } from "../../../tests/processes.ts";
import { writeSeparationGraph } from "../../../tests/sound-graphs.ts";
import { STEMS } from "../../core/stems.ts";
import { separationsBy } from "../../models/separations/start-separations.ts";
import { scratchFolder } from "../../platform/files/scratch-folder.ts";
import { contentSigForFile } from "../../storage/media/content-signature.ts";
import { MediaStore } from "../../storage/media/media-keep.ts";
import { separationKit } from "./separation-tools.ts";

const media = await mediaFolder();
const graphs = { separationModel: media.path("voice.onnx"), stemsModel: media.path("stems.onnx") };
await writeSeparationGraph(graphs.separationModel, [46]);
await writeSeparationGraph(graphs.stemsModel, [20, 40, 60, 80, 200, 2048]);
const lane = startLane(graphs);
const store = new MediaStore(media.path("keep"));
const { voices, stems } = separationsBy(lane, store);
// The lane stops first, because its model files lie in the folder that is deleted next.
after(async () => {
  await lane.shutdown();
  await media[Symbol.asyncDispose]();
});

/**
 * Two sine tones, 220 Hz and a quieter 3000 Hz, lasting 2 s: exactly the stretch that the clip's
 * source [0, 2] covers.
 */
const song = [
  "-f",
  "lavfi",
  "-i",
  "aevalsrc='0.4*sin(2*PI*220*t)+0.2*sin(2*PI*3000*t)':d=2:s=44100",
];
const path = await media.make("Night ride.wav", ...song);
const sig = await contentSigForFile(path);

/** A timeline on which the song plays, with its own sound on a clip beside. */
function timeline() {
  // 60 frames show 2 s of source, so normal speed here is 30 frames a second. The clip's sound has
  // its own id, c1s, which stands only inside the clip's audio and not as an entry of the track.
  const talk = { id: "c1", kind: "narrative", assetId: "a1", frames: [30, 90], source: [0, 2] };
  const tracks = [{ clips: [{ ...talk, audio: { clipId: "c1s" } }] as Record<string, unknown>[] }];
  const added: object[] = [];
  const muted: unknown[] = [];
  const editor = {
    "tavren/media": () => ({
      media: [{ id: "a1", contentSig: sig, label: "Night ride", kind: "audio" }],
    }),
    get_state: () => ({ ok: true, data: { tracks } }),
    add_clips({ clips }: Record<string, unknown>) {
      const [{ assetId, startFrame, durationFrames }] = clips as [Record<string, number>];
      added.push(...(clips as object[]));
      // The number counts the entries in added, and an undo on the timeline doesn't lower it, so
      // new2 proves a second placement.
      const id = `new${added.length}`;
      const frames = [startFrame, Number(startFrame) + Number(durationFrames)];
      tracks[0]?.clips.push({ id, kind: "audio", assetId, frames });
      return { ok: true, data: { clipIds: [id] } };
    },
    set_clip_properties({ items }: Record<string, unknown>) {
      muted.push(...(items as object[]));
      return { ok: true };
    },
  };
  return {
    editor: editor as Record<string, (args: Record<string, unknown>) => unknown>,
    clips: tracks[0]?.clips ?? [],
    added,
    muted,
  };
}

/**
 * Each test needs a name of its own, since mkdir rejects when the folder is already there.
 */
async function project(name: string, { hasFolder = true } = {}) {
  const folder = media.path(name);
  await mkdir(folder);
  const line = timeline();
  const { needs } = kitNeeds({
    editor: line.editor,
    separations: { voices, stems },
    registerMedia: async (paths) => paths.map((one) => ({ path: one, contentSig: sig }) as never),
    pathForSig: async () => path,
    scratch: (kit, kind) => scratchFolder(kit, kind, media.path("")),
    ...landingIn(folder),
    ...(!hasFolder && { projectFolder: async () => null }),
  });
  const tools = separationKit(needs);
  const call = async (tool: string, args: object) => (await callTool(tools, tool, args)).receipt;
  return {
    ...line,
    jobs: needs.jobs,
    call,
    files: () => readdir(join(folder, "generated")),
    folder,
  };
}

test("a dub's background goes where its clip lies now, and again when that was undone", async () => {
  const at = await project("dub");
  const asked = { clipId: "c1s", place: true };
  const running = await at.call("separate_voice", { ...asked, waitSec: 0 });
  assert.match(running.next, /^Still separating; .* wait_jobs/);
  // The clip changes after the job was started, so the placement has to use its present frames,
  // speed and volume: startFrame 60 rather than 30, and -9 dB.
  const turnedDown = { audio: { clipId: "c1s", volumeDb: -9 } };
  Object.assign(at.clips[0] ?? {}, { frames: [60, 150], speed: 2, ...turnedDown }); // the creator moves it
  const made = await at.call("separate_voice", asked);
  assert.deepEqual(made.placed, { backgroundClipIds: ["new1"], mutedClipId: "c1s" });
  assert.match(made.next, /^The background plays under the clip/);
  const assetId = "asset Night ride-background.wav";
  const span = { startFrame: 60, durationFrames: 90, source: [0, 2], speed: 2 };
  // The clip starts at second 0 of its source, and no fade in is expected. A start at second 1
  // with nothing before it expects 1, as the first of the edges below shows.
  const fades = { in: 0, out: 1 };
  assert.deepEqual(at.added, [{ assetId, role: "music", ...span, volumeDb: -9, fades }]);
  assert.deepEqual(at.muted, [{ clipId: "c1s", mute: true }]);
  // An equal receipt, still naming new1, shows that a repeated call adds no second background.
  assert.deepEqual(await at.call("separate_voice", asked), made);

  at.clips.pop(); // the creator undoes it
  const again = await at.call("separate_voice", asked);
  assert.deepEqual(again.placed.backgroundClipIds, ["new2"]);
  // A deleted result is written again under its old name, as the list of files below shows, while
  // the background that already lies there stays new2.
  await rm(made.voice.path);
  assert.equal((await at.call("separate_voice", asked)).placed.backgroundClipIds[0], "new2");
  assert.deepEqual(await at.files(), ["Night ride-background.wav", "Night ride-voice.wav"]);
});

const sooner = { kind: "narrative", assetId: "a1", frames: [0, 30], source: [0, 1] };
const later = { kind: "narrative", assetId: "a1", frames: [90, 120], source: [3, 4] };
/**
 * The clip under test shows source 1 to 3 on frames 30 to 90. Neighbours that touch it in both
 * frames and source (ending at 30 and 1, starting at 90 and 3) carry the sound on, so no fade is
 * wanted. A neighbour whose source ends at 0.8 leaves a jump of 0.2 s, and the fade of 1 returns.
 * Fades that the clip has itself win, whether they stand in its audio or, for an audio clip, on
 * the clip.
 */
const edges: [neighbours: object[], own: object, fades: object][] = [
  [[], {}, { in: 1, out: 1 }],
  [[sooner, later], {}, { in: 0, out: 0 }],
  [[{ ...sooner, source: [0, 0.8] }], {}, { in: 1, out: 1 }],
  [[sooner], { audio: { clipId: "c1s", fades: { out: 45 } } }, { in: 0, out: 45 }],
  [[], { kind: "audio", fades: { in: 10 } }, { in: 10, out: 1 }],
];
test("a background fades as its clip does, and doesn't pop where a film is cut", async () => {
  const at = await project("cut");
  for (const [neighbours, own, fades] of edges) {
    const clip = { ...sooner, id: "c1", frames: [30, 90], source: [1, 3], ...own };
    // The array is refilled in place because the editor holds the same one. This also drops the
    // background of the round before, so each round places afresh.
    at.clips.splice(0, Number.POSITIVE_INFINITY, ...neighbours.map((one) => ({ ...one })), clip);
    await at.call("separate_voice", { clipId: "c1", place: true });
    // Object() turns a missing entry into an empty object, so a placement that never came fails
    // the comparison instead of throwing a TypeError.
    assert.deepEqual(Object(at.added.pop()).fades, fades);
  }
});

test("who asks again just as it ends hasn't it placed twice", async () => {
  const at = await project("impatient");
  const asked = { clipId: "c1", keep: ["drums"], place: true };
  await at.call("separate_stems", { ...asked, waitSec: 0 });
  const { get_state: look } = at.editor;
  let looks = 0;
  // The second look is copied first and handed over only once the job has ended, so its reader
  // gets a timeline that may already be out of date. Without the copy, the live tracks would show
  // a clip added meanwhile and the race would vanish.
  at.editor.get_state = async (args) => {
    const seen = structuredClone(look?.(args));
    if (++looks === 2) await until(() => at.jobs.unfinished().length === 0);
    return seen;
  };
  const made = await at.call("separate_stems", asked);
  assert.deepEqual([made.placed.backgroundClipIds, at.added.length], [["new1"], 1]);
});

test("the files land alone when their clip has gone meanwhile", async () => {
  const at = await project("gone");
  await at.call("separate_stems", { clipId: "c1", keep: "bass", place: true, waitSec: 0 });
  // Emptying the track while the job runs leaves nothing to place under. The file must still land,
  // and a later call can place it once the clip is back.
  const [talk = {}] = at.clips.splice(0);
  await until(() => at.jobs.unfinished().length === 0);
  assert.deepEqual([await at.files(), at.added], [["Night ride-bass.wav"], []]);

  at.clips.push(talk); // the creator brings it back
  const again = await at.call("separate_stems", { clipId: "c1", keep: "bass", place: true });
  assert.deepEqual(again.placed.backgroundClipIds, ["new1"]);
});

test("a song comes as six stems, or as a mix of some, from one separation", async () => {
  const at = await project("song", { hasFolder: false });
  const all = await at.call("separate_stems", { path, keep: null }); // as some agents leave things out
  assert.deepEqual(Object.keys(all.stems), [...STEMS]);
  // Given out of order on purpose: the receipt lists the stems in the order of STEMS, and the file
  // is named after the two left out.
  const keep = ["piano", "other", "guitar", "bass"];
  const mix = await at.call("separate_stems", { path, keep });
  assert.deepEqual(mix.kept, ["bass", "other", "guitar", "piano"]);
  assert.ok((await at.files()).includes("Night ride-no-drums-vocals.wav"));
  assert.deepEqual((await readdir(media.path(""))).includes("separation"), false);
});

/**
 * Each pattern pins the start or the end of a message. The empty keep ends at "piano", with no
 * "(not …)" after it, because no name in it was unknown.
 */
const refused: [tool: string, args: object, fault: RegExp][] = [
  ["separate_voice", {}, /^Error: source_needed/],
  ["separate_voice", { path: "gone.wav" }, /^Error: not_found: pass the path of a file/],
  [
    "separate_voice",
    { assetId: "a1", place: true },
    /^Error: place_needs_clip: place works with clipId, the clip the b/,
  ],
  ["separate_stems", { clipId: "c1", place: true }, /^Error: place_needs_clip: .* and keep/],
  ["separate_stems", { path, keep: ["bass", "flute"] }, /piano \(not flute\)$/],
  ["separate_stems", { path, keep: [] }, /^Error: unknown_stem: .* piano$/],
];
test("what can't be separated so is refused", async () => {
  const at = await project("refused");
  for (const [tool, args, fault] of refused) await assert.rejects(at.call(tool, args), fault);
  // The same arguments without cancel are refused for want of a clip, but cancelling gets an
  // answer.
  const { status } = await at.call("separate_voice", { assetId: "a1", place: true, cancel: true });
  assert.equal(status, "not_running");
});
