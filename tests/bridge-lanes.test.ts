import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { fileURLToPath } from "node:url";
import type { DesktopInfo } from "../src/core/desktop-info.ts";
import { handle } from "../src/core/handle.ts";
import { IPC } from "../src/core/ipc-table.ts";
import { UI_ORIGIN } from "../src/core/origins.ts";
import { answerNow, openPort, send } from "../src/platform/ipc.ts";
import type { Page } from "../src/platform/pages.ts";
import { forkWorker, type WorkerProcess } from "../src/platform/worker-process.ts";
import { openEditorWindow } from "./editor-window.ts";

const WORKER = fileURLToPath(new URL("./page-lane.ts", import.meta.url));

let page: Page;
let worker: WorkerProcess | undefined;
let starts = 0;
function lane(): WorkerProcess {
  if (worker) return worker;
  const started = forkWorker(WORKER, [String(++starts)], { serviceName: "lane" });
  started.once("exit", (code) => {
    worker = undefined;
    send(page, IPC.modelsLost, { lane: "frames", again: code === 0 });
  });
  worker = started;
  return started;
}
before(async () => {
  handle(IPC.modelsConnect, async ({ sender }, { lane: name }) => {
    send(sender, IPC.modelsPort, { lane: name }, await openPort(sender, lane()));
    return true;
  });
  const info: Partial<DesktopInfo> = { uiOrigin: UI_ORIGIN, person: "app", videoQuality: [] };
  answerNow(IPC.getInfo, () => info);
  ({ page } = await openEditorWindow());
});
after(() => worker?.kill());

const matte = (first: number) =>
  page.run(`tavrenDesktop.personMatte(new Uint8Array([${first}, 0, 0, 9]), 1, 1).then(([a]) => a)`);

test("a page asks a lane again that left idle, and hears of one that crashed", async () => {
  assert.deepEqual(await Promise.all([matte(1), matte(0)]), [9, 9]);
  assert.equal(starts, 2);
  await assert.rejects(matte(2), { message: "the model process ended" });
  assert.equal(await matte(1), 9);
  assert.equal(starts, 3);
});
