/*
 * Checks what a page sees of its lanes through the ports as workers come and go. A person model is
 * added and taken away again, with a refresh after each change, and the page's answers must follow
 * without an error. Then a request that ends its worker must fail in the page instead of waiting
 * forever.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { before, test } from "node:test";
import { openEditorWindow } from "../../tests/editor-window.ts";
import { startLane } from "../../tests/lanes.ts";
import { writePersonGraph } from "../../tests/person-graph.ts";
import { until } from "../../tests/processes.ts";
import { IPC } from "../core/ipc-table.ts";
import { SITE_ORIGIN, UI_ORIGIN } from "../core/origins.ts";
import { answerNow } from "../platform/browser/ipc.ts";
import { registerLanePorts } from "./lane-ports.ts";

const host = new URL("./fixtures/lane-host.ts", import.meta.url);

// The answer stands before any window is opened, so that a page can ask for it from the start.
before(() => {
  const origins = { uiOrigin: UI_ORIGIN, siteOrigin: SITE_ORIGIN };
  answerNow(IPC.getInfo, () => ({
    ...origins,
    person: "app",
    denoise: true,
    faces: true,
    videoQuality: [],
    modelStore: null,
  }));
});

test("a page's requests outlive a worker that is replaced, and end with one that crashes", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-ports-"));
  const personModel = join(temp.path, "person.onnx");
  await using models = startLane({}, { name: "models", host });
  await using frames = startLane({ personModel }, { name: "frames" });
  const exits: string[] = [];
  frames.onExit((how) => exits.push(how));
  registerLanePorts({ models, frames });
  const { page } = await openEditorWindow();
  // The picture has 200 × 100 pixels of four bytes each, and its matte one value per pixel:
  // 20,000.
  const picture = "new Uint8Array(200 * 100 * 4), 200, 100";
  const lengthOfMatte = () =>
    page.run(`tavrenDesktop.personMatte(${picture}).then((found) => found && found.length)`);

  assert.equal(await lengthOfMatte(), null);
  await writePersonGraph(personModel);
  frames.refresh(); // the worker leaves, and the page's next request may still go to it
  assert.equal(await lengthOfMatte(), 20_000);
  // The first worker has to be gone before the model is removed, so that each refresh accounts for
  // one exit.
  await until(() => exits.length === 1);
  await rm(personModel);
  frames.refresh();
  assert.equal(await lengthOfMatte(), null);
  await until(() => exits.length === 2);
  // Replaced workers count as idle, for which registerLanePorts tells the page that it may ask
  // again.
  assert.deepEqual(exits, ["idle", "idle"]);

  const fatal = page.run(`tavrenDesktop.faceModels.segment(${picture})`);
  await assert.rejects(fatal, /the model process ended/);
  // This request is answered with a refusal, so its message differs from that of a process that
  // ended.
  const refused = "tavrenDesktop.denoise(new Float32Array(1), new Float32Array(1), 10)";
  await assert.rejects(page.run(refused), /not a request this process takes/);
});
