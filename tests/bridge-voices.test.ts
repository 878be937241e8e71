/*
 * Takes real sound files through cleaning, separation, stems and beat detection, all asked for
 * from an editor page, and measures the files that come out. Requests go from the page over the
 * storage and separation handlers to one lane that runs small written graphs, and results come
 * back as media entries or end up in the media store. The setup writes the graphs before it starts
 * the lane, and registers the handlers before it opens the page. Both tests share the lane, the
 * storage and the project "film".
 */
import "./own-home.ts"; // first: the browser's profile lies there
import assert from "node:assert/strict";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { after, before, test } from "node:test";
import type { BeatAnalysis } from "../src/core/answers/analysis.ts";
import type { PublicMediaEntry } from "../src/core/answers/media.ts";
import type { DesktopInfo } from "../src/core/desktop-info.ts";
import { IPC } from "../src/core/ipc-table.ts";
import { UI_ORIGIN } from "../src/core/origins.ts";
import { startSeparations } from "../src/models/separations/start-separations.ts";
import { answerNow } from "../src/platform/browser/ipc.ts";
import type { Window } from "../src/platform/browser/windows.ts";
import { registerPaths, toPublic } from "../src/render/public-media.ts";
import { startBeats } from "../src/storage/start-beats.ts";
import { createStorage, type Storage } from "../src/storage/storage.ts";
import { registerStorageIpc } from "../src/storage/storage-ipc.ts";
import { openEditorWindow } from "./editor-window.ts";
import { startLane } from "./lanes.ts";
import { beginOf, levelAt, soundOf } from "./levels.ts";
import { lateVoice, mediaFolder } from "./made-media.ts";
import { home } from "./own-home.ts"; // first: the browser's profile lies there
import { writeBeatGraph, writeDenoiseGraphs, writeSeparationGraph } from "./sound-graphs.ts";

let media: Awaited<ReturnType<typeof mediaFolder>>;
let lane: ReturnType<typeof startLane>;
let storage: Storage;
let page: Window["page"];

before(async () => {
  media = await mediaFolder();
  const [separationModel, stemsModel] = [media.path("voice.onnx"), media.path("stems.onnx")];
  const [beatModel, denoiseDir] = [media.path("beats.onnx"), media.path("dfn3")];
  await writeSeparationGraph(separationModel, [200]);
  await writeSeparationGraph(stemsModel, [20, 40, 60, 80, 200, 2048]);
  await writeBeatGraph(beatModel, { beat: 300, downbeat: 300 });
  await writeDenoiseGraphs(denoiseDir);
  lane = startLane({ separationModel, stemsModel, beatModel, denoiseDir });

  storage = createStorage();
  const { projects, registry } = storage;
  registerStorageIpc(storage, { models: lane });
  startSeparations({
    lane,
    store: storage.media,
    async findBySig(sig) {
      const entry = await registry.resolveBySig(sig);
      // A signature that isn't known stays empty here instead of being made public, and the page's
      // call then ends with null.
      return entry && toPublic(entry);
    },
    register: async (path) => (await registerPaths(registry, [path]))[0] ?? null,
    projectFolder: (id) => projects.folderOf(id),
  });
  startBeats(storage, lane);
  const offers = { separation: true, stems: true, beats: true, videoQuality: [] };
  answerNow(IPC.getInfo, (): Partial<DesktopInfo> => ({ uiOrigin: UI_ORIGIN, ...offers }));
  ({ page } = await openEditorWindow());
  // Writing the project gives it a folder, and results for "film" are put in that folder.
  await page.run(`tavrenDesktop.projects.write("film", "project", '{"title":"Trip","comp":{}}')`);
});
after(async () => {
  // The lane stops before the folder with its graphs and sounds is removed.
  await lane.shutdown();
  await media[Symbol.asyncDispose]();
});

/**
 * Registers the file with the storage first, for the jobs find their sound by signature only.
 */
const sigOf = async (path: string) => (await storage.registry.register(path)).contentSig as string;
/**
 * The request is written into the script as JSON, so it can hold plain data only, and the call's
 * text refers to it by the name request.
 */
const inPage = (request: object, call: string) =>
  page.run(`((request) => ${call})(${JSON.stringify(request)})`);

test("a late mono sound goes through every job from a page, in time and as loud as it was", async () => {
  const sig = await sigOf(await media.make("Take.mkv", ...lateVoice()));
  // The effective level of values spread evenly between -0.4 and 0.4 is 0.4 / √3, about 0.231,
  // which makes -12.7 dB.
  const wordDb = 20 * Math.log10(0.4 / Math.sqrt(3));
  const check = async (path: string) => {
    const file = await soundOf(path);
    // One channel means a file at 48,000 samples a second, more than one a file at 44,100. The
    // expected 6.75 seconds are then 324,000 or 297,675 samples, and the length has to match
    // exactly.
    const rate = file.length === 1 ? 48_000 : 44_100;
    const [sound] = file;
    assert.ok(sound && sound.length === 6.75 * rate, `${path}: ${sound?.length}`);
    // The start may be off by 20 milliseconds and the level by half a decibel, so a job that
    // shifts or weakens the sound fails here.
    assert.ok(Math.abs(beginOf(sound, rate) - 1.75) < 0.02, `${path} begins at another time`);
    assert.ok(Math.abs(levelAt(sound, rate, 3.3, 3.7) - wordDb) < 0.5, `${path} is not as loud`);
  };

  const clean = { sig, strength: 1, ticket: "a", wetKey: "wet", mixKey: "mix" };
  assert.equal(await inPage(clean, "tavrenDesktop.voice.clean(request)"), "done");
  // The cleaning answers only "done"; its file is found in the store under the mixKey of the
  // request.
  await check((await storage.media.find("mix"))?.path as string);

  const part = { sig, projectId: "film", label: "Take.mkv", ticket: "b" };
  type Parted = { voice: PublicMediaEntry; background: PublicMediaEntry };
  const separate = "tavrenDesktop.voice.separate(request)";
  const { voice, background } = (await inPage(part, separate)) as Parted;
  const generated = join(String(await storage.projects.folderOf("film")), "generated");
  assert.deepEqual(
    [voice.path, background.path],
    [join(generated, "Take-voice.wav"), join(generated, "Take-background.wav")],
  );
  const [[low], [high]] = [await soundOf(voice.path), await soundOf(background.path)];
  // Within the word, the voice file has to be quieter than the background file.
  assert.ok(low && high && levelAt(low, 44_100, 3.3, 3.7) < levelAt(high, 44_100, 3.3, 3.7));

  // All six stems are kept, in a mixed-up order. The file's name must still list them in the fixed
  // order, and their sum must be as loud as the whole sound was.
  const keep = ["piano", "drums", "other", "vocals", "guitar", "bass"];
  const stems = "tavrenDesktop.voice.separateStems(request)";
  const mix = (await inPage({ ...part, keep }, stems)) as PublicMediaEntry;
  assert.equal(mix.name, "Take-drums-bass-other-vocals-guitar-piano.wav");
  await check(mix.path);
  const again = await inPage({ ...part, keep }, stems);
  // The same handle shows that a repeated request gets the entry that is already there.
  assert.equal((again as PublicMediaEntry).handle, mix.handle);
  const bass = (await inPage({ ...part, keep: ["bass"] }, stems)) as PublicMediaEntry;
  assert.deepEqual([bass.name, bass.mime], ["Take-bass.wav", "audio/wav"]);

  // A project that has no folder yet gets the kept files themselves.
  const loose = (await inPage({ ...part, projectId: "new" }, separate)) as Parted;
  assert.deepEqual([loose.voice.name, loose.voice.mime], ["voice.wav", "audio/wav"]);
  // The four are the voice, the background, the mix of all stems and the bass. Neither the
  // repeated mix nor the separation for the project without a folder has added one.
  assert.equal((await readdir(generated)).length, 4);

  const beats = (await inPage({ sig }, "tavrenDesktop.beats.detect(request.sig)")) as BeatAnalysis;
  // The length is that of the whole file, with the time before the sound begins.
  assert.equal(beats.durationSec, 6.75);
  assert.ok(beats.beats.every((at) => (at - 0.75) % 1.5 > 0.95 || (at - 0.75) % 1.5 < 0.05));
});

test("a page hears how a separation ends: stopped, without sound, or with its worker", async () => {
  // Forty seconds of noise keep a separation at work long enough to be stopped or killed midway.
  const noise = ["-f", "lavfi", "-i", "anoisesrc=r=44100:d=40:a=0.4:seed=5"];
  const sig = await sigOf(await media.make("long.wav", ...noise));
  const mute = await sigOf(await media.make("mute.mp4", "-f", "lavfi", "-i", "color=s=32x32:d=1"));
  const ask = { sig, projectId: "film", label: "long", ticket: "a" };
  const separate = "tavrenDesktop.voice.separate(request)";
  // A film without sound has an answer of its own, while an unknown signature, a stop and a lost
  // worker all end in null.
  assert.equal(await inPage({ ...ask, sig: mute }, separate), "no-sound");
  const unknown = `tavren2:${"0".repeat(32)}:5`;
  assert.equal(await inPage({ ...ask, sig: unknown }, separate), null);

  // One page's wish to stop ends it for all who wait.
  const both = `Promise.all(["a", "b"].map((ticket) =>
    tavrenDesktop.voice.separate({ ...request, ticket }, () => {
      tavrenDesktop.voice.cancelSeparate("b");
    })))`;
  // Both tickets ask for the same sound. Whichever hears progress first cancels "b", and "a" has
  // to end with it.
  assert.deepEqual(await inPage(ask, both), [null, null]);

  const begun = `new Promise((resolve) => {
    window.ended = tavrenDesktop.voice.separate(request, resolve);
  })`;
  // This returns at the first progress, so the worker is surely busy when it is killed. The call's
  // own promise is kept on the window for later.
  await inPage(ask, begun);
  await (await lane.worker()).kill();
  assert.equal(await page.run("window.ended"), null);
  const keep = await readdir(join(home, "Tavren", "media"));
  // A killed worker can't tidy up after itself, yet no half-written file may stay in the store.
  assert.deepEqual(
    keep.filter((name) => name.endsWith(".part")),
    [],
  );
  // The same request now succeeds, so the lane has a new worker and neither the stop nor the kill
  // is remembered as the result.
  const { voice } = (await inPage(ask, separate)) as { voice: PublicMediaEntry };
  assert.equal(voice.name, "long-voice.wav");
});
