/*
 * Runs two real lanes behind an editor page and follows one of them through an idle exit, a crash
 * and a fresh start. The page's one-pixel requests pass through the registered ports to the host
 * script, and the frames lane notes how its process left each time. The handlers must be in place
 * before the window opens, since the page asks for its info and lanes through them.
 */
import "./own-home.ts"; // first: the browser's profile lies there
import assert from "node:assert/strict";
import { test } from "node:test";
import type { DesktopInfo } from "../src/core/desktop-info.ts";
import { IPC } from "../src/core/ipc-table.ts";
import { UI_ORIGIN } from "../src/core/origins.ts";
import { registerLanePorts } from "../src/models/lane-ports.ts";
import { answerNow } from "../src/platform/browser/ipc.ts";
import { openEditorWindow } from "./editor-window.ts";
import { startLane } from "./lanes.ts";

test("a page asks a lane again that left idle, and hears of one that crashed", async () => {
  const host = new URL("./scan-host.ts", import.meta.url);
  await using models = startLane({}, { name: "models", host });
  await using frames = startLane({}, { name: "frames", host });
  const exits: string[] = [];
  frames.onExit((how) => exits.push(how));
  registerLanePorts({ models, frames });
  const info: Partial<DesktopInfo> = { uiOrigin: UI_ORIGIN, person: "app", videoQuality: [] };
  answerNow(IPC.getInfo, () => info);
  const { page } = await openEditorWindow();
  // The first byte of the pixel tells the cases apart, and a good answer is 9, the same as the
  // pixel's last byte.
  const matte = (first: number) =>
    page.run(`tavrenDesktop.personMatte(new Uint8Array([${first}, 0, 0, 9]), 1, 1)
      .then(([alpha]) => alpha)`);

  assert.deepEqual(await Promise.all([matte(1), matte(0)]), [9, 9]);
  await assert.rejects(matte(2), { message: "the model process ended" });
  // The crash fails only the request it met; the next one gets a new process.
  assert.equal(await matte(1), 9);
  assert.deepEqual(exits, ["idle", "ended"]);
});
