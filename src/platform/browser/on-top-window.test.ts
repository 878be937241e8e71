/*
 * Opens one on-top window and follows it from the browser's side, by its target, from its placing
 * until its hidden page is destroyed.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { until } from "../../../tests/processes.ts";
import { registerSchemes } from "../addresses.ts";
import { browserPids } from "./browser.ts";
import { openOnTop } from "./on-top-window.ts";
import { defaultSession } from "./session.ts";

before(() => registerSchemes([{ scheme: "app" }]));
after(() => defaultSession.close());

const openedBy = "documentPictureInPicture.window";

test("a window above all others stays where it was put, and goes with its page", async () => {
  const window = await openOnTop(({ x, y, width }) => ({
    x: x + width - 320,
    y: y + 16,
    width: 300,
    height: 60,
  }));
  const { root } = (await defaultSession.start()).browser;
  const listed = async () => (await root.call("Target.getTargets")).targetInfos;
  // Its opener tells it apart from other targets: the hidden page asked for it from its own
  // script.
  const [opened] = (await listed()).filter(({ openerId }) => openerId === window.page.targetId);
  assert.ok(opened);
  const { targetId } = opened;
  const { bounds } = await root.call("Browser.getWindowForTarget", { targetId });
  // A work area that begins at y = 0 gives 0 + 16.
  assert.equal(bounds.top, 16);
  await wait(1200); // other windows that pages open are closed by then
  assert.equal(await window.page.run(`${openedBy}.closed`), false);

  await window.destroy();
  await until(async () => !(await listed()).some((one) => one.targetId === targetId));
  // The browser goes on running: only the window and its page have gone.
  assert.equal(browserPids().size, 1);
});
