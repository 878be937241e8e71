/*
 * Drives the scan handlers from an editor window through to a lane whose host is a test script. A
 * film is named by one letter, which makes both its signature and its path in the temporary
 * folder. The tests share the page, the lane and the logs `measured` and `noted`, so they depend
 * on their order and empty a log before they count in it. The last one deletes the vision program,
 * so a test that needs it can't come after.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { openEditorWindow } from "../../tests/editor-window.ts";
import { startLane } from "../../tests/lanes.ts";
import { until } from "../../tests/processes.ts";
import { installVisionProgram } from "../../tests/vision-program.ts";
import { VisionHelper } from "../models/vision-helper.ts";
import { answerNow } from "../platform/browser/ipc.ts";
import type { Page } from "../platform/browser/pages.ts";
import type { DesktopInfo } from "./desktop-info.ts";
import { IPC } from "./ipc-table.ts";
import { UI_ORIGIN } from "./origins.ts";
import { registerScanHandlers } from "./scan-handlers.ts";

const temp = await mkdtempDisposable(join(tmpdir(), "tavren-scans-"));
const lane = startLane({}, { host: new URL("../../tests/scan-host.ts", import.meta.url) });
const program = installVisionProgram(temp.path);
const vision = new VisionHelper(program);
/**
 * Film "a" gets "tavren2:", 32 times "a" and ":3"; `findBySig` below reads the letter back from
 * behind the first colon.
 */
const sigOf = (film: string) => `tavren2:${film.repeat(32)}:3`;
const pathOf = (film: string) => join(temp.path, film);
/** What became of each measurement that the lane was asked for. */
const measured: { end?: "stopped" | "done" }[] = [];
/**
 * Bound to the lane and kept, since the next line replaces the method and the wrapper still has to
 * reach the first one.
 */
const measure = lane.measure.bind(lane);
lane.measure = (path, request, signal) => {
  const entry: (typeof measured)[number] = {};
  // Noted before the work starts, so that a test can wait for the number of asks; `end` follows
  // when the work settles, whether it succeeds or fails.
  measured.push(entry);
  return measure(path, request, signal).finally(() => {
    entry.end = signal?.aborted ? "stopped" : "done";
  });
};
const noted: [string, unknown][] = [];

let page: Page;
before(async () => {
  registerScanHandlers({
    models: lane,
    frames: lane,
    vision,
    findBySig: async (sig) => {
      // Film "f" is the one that nobody has. Any other letter gets a path, without a look at
      // whether a file is there.
      const film = /^tavren2:(.)/.exec(sig)?.[1] ?? "";
      return film === "f" ? null : { path: pathOf(film), contentSig: sig };
    },
    findByAddress: async () => null,
    notes: {
      shots: async (sig, cuts) => noted.push([sig, cuts]),
      sound: async (sig, scan) => noted.push([sig, scan]),
    },
  });
  const info: Partial<DesktopInfo> = { uiOrigin: UI_ORIGIN, person: "vision", videoQuality: [] };
  answerNow(IPC.getInfo, () => info);
  ({ page } = await openEditorWindow());
});
after(async () => {
  // The program lies in the temporary folder, so the helper and the lane end before the folder
  // goes. The last test has closed the helper already: this is a second close.
  vision.close();
  await lane.shutdown();
  await temp[Symbol.asyncDispose]();
});

/** Starts a measurement in the page, which keeps the answer under the film's name. */
const startMeasuring = (film: string, ticket: string, name = film) =>
  page.run(`void tavrenDesktop.measure.cuts("${sigOf(film)}", "${ticket}")
    .then((found) => { window.${name} = found; }, (error) => { window.${name} = error.message; })`);

test("one call stops all under its ticket, and nothing else", async () => {
  await startMeasuring("a", "first");
  await startMeasuring("b", "first");
  await startMeasuring("a", "second", "other"); // the same work: the lane does it once
  // All three asks count, though two share their work: the wrapper stands in front of the lane.
  // The cancel thus meets asks that are under way.
  await until(() => measured.length === 3);
  await page.run(`tavrenDesktop.cancelScan("first")`);
  // A stopped ask resolves with null. Had it failed, the variable would hold the error's message
  // and this wait wouldn't end.
  await page.run(
    `new Promise((done) => setInterval(() => window.a === null && window.b === null && done()))`,
  );
  assert.equal(await page.run("typeof other"), "undefined");
  // The answer for "a" is awaited only once this file is there, so the check above finds the
  // second ask still open.
  await writeFile(`${pathOf("a")}.done`, "");
  await page.run("new Promise((done) => setInterval(() => window.other && done()))");
  assert.deepEqual(await page.run("other"), [1.5, 4]);
  // One note for two asks about "a": the stopped one found null, which isn't noted. `splice(0)`
  // also empties the log.
  assert.deepEqual(noted.splice(0), [[sigOf("a"), [1.5, 4]]]);
});

test("a page that loads again stops what it had asked for, and can ask again", async () => {
  // Three entries are left from the test before; with them the length would go to 4 and the wait
  // for 1 would fail.
  measured.length = 0;
  await startMeasuring("c", "first");
  await until(() => measured.length === 1);
  // The reload may take away the page that `run` is waiting on, so a failure here means nothing.
  await page.run("location.reload()").catch(() => {});
  await until(() => measured[0]?.end !== undefined);
  assert.equal(measured[0]?.end, "stopped");
  // Written only after the stop was seen, so the first ask can't have ended by finishing.
  await writeFile(`${pathOf("c")}.done`, "");
  await until(() => page.run("typeof tavrenDesktop === 'object'").catch(() => false));
  assert.deepEqual(await page.run(`tavrenDesktop.measure.cuts("${sigOf("c")}")`), [1.5, 4]);
});

test("scans give what the lane finds, and null for what nobody has", async () => {
  noted.length = 0;
  const scan = (film: string, want: string) =>
    page.run(`tavrenDesktop.soundScan("${sigOf(film)}", new Set(${want}))`);
  // Frames are expected as records, though the handler sends them packed in one array: the page's
  // side has to unpack them.
  const found = {
    want: ["peaks", "speech"],
    level: -20,
    speech: {
      durationSec: 0.015,
      frames: [
        { fromSec: 0, toSec: 0.01, voiceProbability: 0.9, rms: 0.2 },
        { fromSec: 0.01, toSec: 0.015, voiceProbability: 0.1, rms: 0 },
      ],
    },
  };
  assert.deepEqual(await scan("a", `["speech", "peaks"]`), found);
  assert.deepEqual(noted, [[sigOf("a"), found]]);
  // Peaks alone aren't worth a note, so the count stays at 1.
  await scan("a", `["peaks"]`);
  assert.equal(noted.length, 1);
  assert.equal(await scan("f", `["peaks"]`), null);
  const photo = `{ id: "p", kind: "image", durationSec: 0 }`;
  assert.equal(await page.run(`tavrenDesktop.measure.footage("${sigOf("b")}", ${photo}, 1)`), null);
});

test("a matte is the computer's own program's, and without it a model's", async () => {
  const matte = (still: boolean) =>
    page.run(`tavrenDesktop.personMatte(new Uint8Array([5, 6, 7, 8]), 1, 1, ${still})
      .then(([alpha]) => alpha)`);
  // The four bytes are one pixel. The program answers with the first for video and the second for
  // a still, which shows that the mode reached it.
  assert.deepEqual([await matte(false), await matte(true)], [5, 6]);
  await rm(program);
  vision.close();
  await assert.rejects(matte(false), { message: "person matte unavailable" }); // nor is there a model
});
