/*
 * Tests exports whose picture is drawn by hidden windows, from the editor's page through the
 * bridge to the finished film. A small script is served in place of the real part page: it takes
 * its part by token, sends frames, and goes wrong at the frame that the document names. The
 * editor's side runs as one injected function that gives back its outcome. The tests share one
 * editor window, one film path and one scratch folder, so each waits at its end until windows,
 * encoders and leftovers are gone.
 */
import assert from "node:assert/strict";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, before, test } from "node:test";
import { streamsOf } from "../../../tests/counting-frames.ts";
import { openEditorWindow } from "../../../tests/editor-window.ts";
import { home } from "../../../tests/own-home.ts";
import { programsFor, until } from "../../../tests/processes.ts";
import { workToLose } from "../../core/running-work.ts";
import type { Page } from "../../platform/browser/pages.ts";
import { defaultSession } from "../../platform/browser/session.ts";
import { allWindows } from "../../platform/browser/windows.ts";
import { replaceDialogs } from "../../platform/dialogs.ts";
import { pageBridge } from "../../shell/main-window.ts";
import { startExports } from "./start-exports.ts";

const FILM = join(home, "film.mov");
const scratch = join(home, "scratch");

/** Draws what it is told to, and does in one frame what the document says. */
const PART_PAGE = `<script type="module">
  const { exportPart, nativeExport } = tavrenDesktop;
  const token = new URLSearchParams(location.search).get("exportPart");
  try {
    const part = await exportPart.take(token);
    const { size, does, inPart, atFrame } = part.document;
    const act = async (frame) => {
      if (part.index !== inPart || frame !== atFrame) return;
      if (does === "fail") throw new Error("the picture broke");
      if (does === "leave") location.href = "/en/studio/other";
      if (does) await new Promise(() => {});
    };
    await exportPart.encoder(token, false);
    await act(-1);
    for (let range = part; range; ) {
      const id = await exportPart.open(token, size);
      for (let frame = range.startFrame; frame < range.endFrame; frame++) {
        await act(frame - range.startFrame);
        await nativeExport.frame(id, new Uint8Array(size.width * size.height * 4).fill(frame));
        exportPart.progress(token, frame + 1 - range.startFrame);
      }
      const { more } = await exportPart.finish(token);
      range = more ? await exportPart.claim(token) : null;
    }
  } catch (error) {
    exportPart.fail(token, error.message);
  }
</script>`;

const exports = startExports({
  ffmpegPath: () => "ffmpeg",
  bridge: pageBridge,
  // The arrow reads exports only when it is called, so it may name the constant that is still
  // being made here.
  releaseOwned: (ownerId) => exports.abortAllFor(ownerId),
  // Only "known" has a file, so a test can ask for a mix with a source that is found and for one
  // with a source that is not.
  findBySig: async (sig) => (sig === "known" ? { path: "/film.mp4" } : null),
  async mixExport({ totalSec }, paths, out, progress) {
    assert.deepEqual(paths, { known: "/film.mp4" });
    progress(0.5);
    // Zeros, thus silence: 48,000 samples a second, two channels, four bytes each. One second
    // makes 384,000 bytes.
    await writeFile(out, new Uint8Array(totalSec * 48_000 * 2 * 4));
  },
});

let editor: Page;
before(async () => {
  await mkdir(scratch);
  // The scratch folders of exports then lie in here, which is how encoders() and afterEach find
  // what belongs to them.
  process.env.TMPDIR = scratch;
  // The tests of exports that fail come first and check that this content is still there. The
  // later ones replace it with real films, so a new test of a failure belongs before them.
  await writeFile(FILM, "older");
  defaultSession.schemes.handle("tavren-app", ({ url }) => {
    // Only the URL of a part window carries exportPart; the editor itself gets an empty page, and
    // its work is injected by the tests.
    const page = url.includes("exportPart") ? PART_PAGE : "";
    return new Response(page, { headers: { "content-type": "text/html" } });
  });
  // The dialog gives this path whatever name is suggested, so the wav export further down lands in
  // film.mov too.
  replaceDialogs({ saveDialog: async () => FILM });
  editor = (await openEditorWindow()).page;
  editor.on("left", () => exports.abortAllFor(editor.id));
});

const encoders = () => programsFor(join(scratch, "tavren-export-"));
/**
 * The editor's window is visible, so being hidden is enough to tell the part windows apart.
 */
const partWindows = () => allWindows().filter(({ page }) => page.isHidden);

afterEach(async () => {
  // An export may still be clearing up when its page hears the outcome, so this polls instead of
  // looking once.
  await until(() => partWindows().length === 0 && encoders().length === 0);
  const left = async () => [...(await readdir(scratch)), ...(await readdir(home))];
  const isOurs = (name: string) => /^tavren-export-|\.part$/.test(name);
  await until(async () => !(await left()).some(isOurs));
  assert.deepEqual(workToLose("app"), []);
});

type Mishap = { does?: "fail" | "leave" | "hang"; inPart?: number; atFrame?: number };
type Outcome = { begun?: boolean; seen?: number[][]; error?: string };

/** What the editor's page does to export 40 frames, drawn by two windows in four ranges. */
const exportInParts = (mishap: Mishap = {}, instead = "") =>
  editor.run(`(async () => {
    window.windowsDraw = false;
    const { nativeExport } = tavrenDesktop;
    const size = { width: 64, height: 36, fps: 30 };
    const spec = { suggestedName: "Film.MOV", format: "prores", ...size };
    const { exportId } = await nativeExport.open(spec);
    window.exportId = exportId;
    const seen = [];
    let begun;
    try {
      begun = await nativeExport.partsStart(exportId, {
        projectId: "trip 1",
        document: { size, ...${JSON.stringify(mishap)} },
        render: { res: 36, fps: 30, format: "prores" },
        parts: [0, 10, 20, 30].map((startFrame) => ({ startFrame, endFrame: startFrame + 10 })),
        workers: 2,
      }, (...progress) => seen.push(progress));
      window.windowsDraw = begun;
      if (begun) await nativeExport.partsDone(exportId);
      else { ${instead} }
      await nativeExport.finish(exportId);
      return { begun, seen };
    } catch (error) {
      return { begun, error: error.message };
    }
  })()`) as Promise<Outcome>;

/**
 * The flag is set once partsStart has answered true, so what a test does next befalls windows that
 * have begun, not ones that are still loading.
 */
const windowsDraw = () => until(() => editor.run("window.windowsDraw"));

const frameCount = async () => Number((await streamsOf(FILM)).video?.nb_frames);
const isOlderFilm = async () => (await readFile(FILM, "utf8")) === "older";

/**
 * atFrame counts from the start of a range and is checked before that frame is sent: with 5, five
 * frames have gone out already. That makes begun true and the fault a late one.
 */
const mishaps: [what: string, mishap: Mishap, error: string][] = [
  ["fails", { does: "fail", inPart: 1, atFrame: 5 }, "the picture broke"],
  [
    "leaves for another project",
    { does: "leave", inPart: 0, atFrame: 5 },
    "an export window closed: the page went to /en/studio/other",
  ],
];
for (const [what, mishap, error] of mishaps) {
  test(`a window that ${what} while it draws ends the export`, async () => {
    assert.deepEqual(await exportInParts(mishap), { begun: true, error });
    assert.ok(await isOlderFilm());
  });
}

const endings: [what: string, end: () => unknown, error: string | undefined][] = [
  [
    "a window crashes",
    () => partWindows().at(-1)?.page.forceCrash(),
    "an export window closed: crashed",
  ],
  ["a window is closed", () => partWindows()[0]?.destroy(), "an export window closed: closed"],
  [
    "the creator cancels",
    () => editor.run("tavrenDesktop.nativeExport.abort(exportId)"),
    "the export was stopped",
  ],
];
for (const [what, end, error] of endings) {
  test(`while windows draw, ${what}`, async () => {
    // The hanging part never finishes, so the export can't complete before the ending below is
    // applied.
    const outcome = exportInParts({ does: "hang", inPart: 1, atFrame: 5 });
    await windowsDraw();
    await end();
    const { error: told } = await outcome;
    assert.equal(told, error);
    assert.ok(await isOlderFilm());
  });
}

test("while windows draw, the editor's page is loaded again", async () => {
  exportInParts({ does: "hang", inPart: 1, atFrame: 5 }).catch(() => {}); // nobody hears it
  await windowsDraw();
  await editor.reload();
  // The page that started the export can't report its outcome any more, so the test watches the
  // windows themselves.
  await until(() => partWindows().length === 0);
  assert.ok(await isOlderFilm());
});

// Frame -1 is acted on before the first range is opened. partsStart then answers false instead of
// failing, and the same export still takes frames from the page.
test("when a window fails before all have begun, the page draws the film itself", async () => {
  const { begun, error } = await exportInParts(
    { does: "fail", inPart: 1, atFrame: -1 },
    `for (let i = 0; i < 7; i++) await nativeExport.frame(exportId, new Uint8Array(64 * 36 * 4));`,
  );
  assert.deepEqual({ begun, error }, { begun: false, error: undefined });
  // Seven frames can only come from the page's own loop; the windows would have made 40.
  assert.equal(await frameCount(), 7);
});

test("the application mixes the sound, if it has all of it", async () => {
  // The mix with a lost source answers false without running mixExport, which would have failed on
  // its paths. The export stays open for a second mix, and 0.5 is heard once, from that one.
  const mixes = await editor.run(`(async () => {
    const { nativeExport } = tavrenDesktop;
    const spec = { suggestedName: "Sound", format: "wav", width: 64, height: 36, fps: 30 };
    const { exportId } = await nativeExport.open(spec);
    const plan = { segs: [], clips: [], tones: [] };
    const heard = [];
    const mix = (a) =>
      nativeExport.mix(exportId, { ...plan, totalSec: 1, sources: { a } }, (at) => heard.push(at));
    const mixed = [await mix("lost"), await mix("known")];
    await nativeExport.finish(exportId);
    return { mixed, heard };
  })()`);
  assert.deepEqual(mixes, { mixed: [false, true], heard: [0.5] });
  assert.equal(Number((await streamsOf(FILM)).audio?.duration), 1);
});

// Two windows share four ranges of ten frames, so the film is whole only if windows claim further
// ranges after their first.
test("windows draw range after range, and the editor sees how far they are", async () => {
  const { begun, seen = [], error } = await exportInParts();
  assert.deepEqual({ begun, error }, { begun: true, error: undefined });
  assert.equal(await frameCount(), 40);
  assert.deepEqual(seen.at(-1), [40, 40]);
  const done = seen.map(([frames = 0]) => frames);
  // Both windows report in turn, yet the total must never go back. Sorting a copy and comparing
  // shows that.
  assert.deepEqual(
    done,
    done.toSorted((a, b) => a - b),
  );
});
