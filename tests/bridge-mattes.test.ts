/*
 * Sends pixels from an editor page through the scan handlers to a model lane, and checks the
 * mattes that come back. Two small graphs are written to a temporary folder, and one lane serves
 * both the models and the frames side of the handlers. Setup goes from graphs to lane to handlers
 * to page, and the teardown stops the lane before it removes the folder.
 */
import "./own-home.ts"; // first: the browser's profile lies there
import assert from "node:assert/strict";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import type { DesktopInfo } from "../src/core/desktop-info.ts";
import { IPC } from "../src/core/ipc-table.ts";
import { UI_ORIGIN } from "../src/core/origins.ts";
import { registerScanHandlers } from "../src/core/scan-handlers.ts";
import { VisionHelper } from "../src/models/vision-helper.ts";
import { answerNow } from "../src/platform/browser/ipc.ts";
import type { Page } from "../src/platform/browser/pages.ts";
import { openEditorWindow } from "./editor-window.ts";
import { startLane } from "./lanes.ts";
import { writePersonGraph } from "./person-graph.ts";
import { writeSubjectGraph } from "./subject-graph.ts";

const temp = await mkdtempDisposable(join(tmpdir(), "tavren-mattes-"));
const personModel = join(temp.path, "person.onnx");
const subjectModel = join(temp.path, "subject.onnx");
// Both graphs are written in full before the lane that is given their paths is started.
await writePersonGraph(personModel);
await writeSubjectGraph(subjectModel);
const lane = startLane({ personModel, subjectModel });

let page: Page;
before(async () => {
  registerScanHandlers({
    models: lane,
    frames: lane,
    vision: new VisionHelper(null),
    // Neither lookup finds a film, and none is needed, for the test passes its pixels along with
    // the call.
    findBySig: async () => null,
    findByAddress: async () => null,
    notes: { shots: async () => {}, sound: async () => {} },
  });
  const info: Partial<DesktopInfo> = {
    uiOrigin: UI_ORIGIN,
    platform: "win32",
    person: "vision",
    videoQuality: [],
  };
  answerNow(IPC.getInfo, () => info);
  ({ page } = await openEditorWindow());
});
after(async () => {
  // The lane goes first, so that no process still has a model file open when the folder is
  // deleted.
  await lane.shutdown();
  await temp[Symbol.asyncDispose]();
});

// The stripe of a pixel is its column divided by 640, rounded down, which is also the colour
// channel that is set: column 960 gives 1, so green. Each matte is then read on row 500 at columns
// 320, 960 and 1600, the middles of the three stripes. A null matte is passed on as null.
test("a page cuts a frame's people and its subject out with the models of this computer", async () => {
  // Red, green and blue stripes: a person, a subject, and nothing that either model knows.
  const found = await page.run(`(async () => {
    const [width, height] = [1920, 1080];
    const stripes = new Uint8Array(width * height * 4);
    for (let at = 0; at < stripes.length; at += 4) {
      stripes[at + Math.floor(((at / 4) % width) / 640)] = 255;
    }
    const at = (matte) => matte && [matte.length, ...[320, 960, 1600].map((x) => matte[500 * width + x])];
    const blue = new Uint8Array(64 * 64 * 4).map((_, at) => (at % 4 === 2 ? 255 : 0));
    return {
      people: at(await tavrenDesktop.personMatte(stripes, width, height)),
      subject: at(await tavrenDesktop.subjectCutout(stripes, width, height)),
      nothing: await tavrenDesktop.subjectCutout(blue, 64, 64),
    };
  })()`);
  const points = 1920 * 1080;
  // The first number shows that a matte has one value for each pixel, 2,073,600 here, and not
  // four.
  assert.deepEqual(found, {
    people: [points, 255, 0, 0],
    subject: [points, 0, 255, 0],
    nothing: null,
  });
});
