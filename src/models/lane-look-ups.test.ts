/*
 * Checks that a page gets an object's mask from the worker that follows it, even after a refresh
 * has put another worker in place. One film is followed under two keys, the first before the
 * refresh and the second after it. The old worker is then killed, which must not harm a look-up
 * under the second key.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { openEditorWindow } from "../../tests/editor-window.ts";
import { filmHidingThing, pointOnThing } from "../../tests/hiding-thing.ts";
import { startLane } from "../../tests/lanes.ts";
import { writeObjectGraphs } from "../../tests/object-graphs.ts";
import { writePersonGraph } from "../../tests/person-graph.ts";
import { until } from "../../tests/processes.ts";
import type { DesktopInfo } from "../core/desktop-info.ts";
import { IPC } from "../core/ipc-table.ts";
import { UI_ORIGIN } from "../core/origins.ts";
import { answerNow } from "../platform/browser/ipc.ts";
import { registerLanePorts } from "./lane-ports.ts";

test("things are looked up where they are followed, also while the worker before is still busy", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-ports-"));
  const objectDir = await writeObjectGraphs(join(temp.path, "objects"));
  const personModel = join(temp.path, "person.onnx");
  const mattesDir = join(temp.path, "mattes");
  await using models = startLane({ objectDir, mattesDir, personModel }, { name: "models" });
  await using frames = startLane({}, { name: "frames" });
  const info: Partial<DesktopInfo> = { uiOrigin: UI_ORIGIN, objects: true, videoQuality: [] };
  answerNow(IPC.getInfo, () => info);
  registerLanePorts({ models, frames });
  const { page } = await openEditorWindow();
  // A thousand frames keep the first worker at its job while the rest of the test goes on.
  const film = filmHidingThing(join(temp.path, "long.mp4"), { frames: 1000 });
  const prompts = [{ t: 0.1, points: [pointOnThing(0.1)] }];
  const [before, now] = ["a", "b"].map((digit) => digit.repeat(32)) as [string, string];
  const follow = (key: string) => {
    // Following isn't awaited, and killing the worker may make it fail: without the catch, that
    // would be an unhandled rejection. The key's state shows that the job is known.
    models.trackObjects(film, key, { from: 0, to: 60, objects: [{ prompts }] }).catch(() => {});
    return until(() => models.objectState(key));
  };
  // A missing mask counts as 0 and so fails the comparison with 65,536.
  const lookUp = (key: string, t = 0.1) =>
    page.run(`tavrenDesktop.objectMatte.frame("${key}", ${t}).then((mask) => mask?.length ?? 0)`);

  await follow(before);
  // Taken before the refresh, this is the process that is killed at the end.
  const { pid = 0 } = await models.worker();
  assert.equal(await lookUp(before), 256 * 256);
  await writePersonGraph(personModel);
  models.refresh(); // a new worker takes over, but this one has much to do
  assert.equal(await lookUp(before), 256 * 256);
  await follow(now);
  assert.equal(await lookUp(now), 256 * 256);

  // Not awaited yet, so that the old worker is killed while this look-up is under way.
  const later = lookUp(now, 2);
  process.kill(pid, "SIGKILL");
  assert.equal(await later, 256 * 256);
});
