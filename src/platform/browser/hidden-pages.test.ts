/*
 * Runs hidden pages in the default session's real browser and checks that they work like visible
 * ones, yet stay silent and don't affect when the application ends. The tests share that one
 * browser and the list `ended`, and most leave hidden windows open until the `after` hook closes
 * the session. So their order counts: the first needs a browser without pages, and the third a
 * list that is still empty.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { until } from "../../../tests/processes.ts";
import { registerSchemes } from "../addresses.ts";
import { app } from "../app.ts";
import { createBridge, handle } from "./ipc.ts";
import { defaultSession } from "./session.ts";
import { Window } from "./windows.ts";

const ORIGIN = "hidden://pages";

const ended: string[] = [];
before(() => {
  registerSchemes([{ scheme: "hidden" }]);
  defaultSession.schemes.handle("hidden", () => {
    return new Response("<title>Hidden</title>", { headers: { "content-type": "text/html" } });
  });
  handle("echo", (_caller, value) => value);
  app.on("all-windows-closed", () => ended.push("windows"));
  app.on("will-quit", (event) => {
    ended.push("application");
    // The quit is held because a hidden page is still asked for an answer after it, and another
    // test follows.
    event.hold();
  });
});
after(() => defaultSession.close());

async function openHidden(): Promise<Window> {
  const file = fileURLToPath(new URL("../../../bench/pages/echo-bridge.ts", import.meta.url));
  const bridge = createBridge(defaultSession, ORIGIN, file);
  const window = new Window({ hidden: true, width: 1440, height: 900, bridge });
  await window.page.loadURL(`${ORIGIN}/`);
  return window;
}

async function browserPages() {
  const { root } = (await defaultSession.start()).browser;
  const { targetInfos } = await root.call("Target.getTargets", { filter: [{ type: "page" }] });
  return targetInfos;
}

test("the browser alone opens no window", async () => {
  await defaultSession.start();
  await wait(500); // as long as a window takes
  assert.deepEqual(await browserPages(), []);
});

test("a hidden page works at full speed and unheard, and no question stops it", async () => {
  const { page } = await openHidden();
  assert.equal(await page.run("studio.echo(42)"), 42);
  const answers = "[alert('1'), confirm('2'), prompt('3'), innerWidth, document.hasFocus()]";
  // The boxes answer as if dismissed, and the undefined of `alert` arrives as null.
  assert.deepEqual(await page.run(answers), [null, false, null, 1440, true]);

  const framesMs = await page.run(`new Promise((resolve) => {
    const start = performance.now();
    let left = 30;
    const next = () => (left-- ? requestAnimationFrame(next) : resolve(performance.now() - start));
    next();
  })`);
  // At one frame a second, 30 would take about 30,000 ms, and at 60 a second about 500, so the
  // limit tells the two apart even on a slow computer.
  assert.ok((framesMs as number) < 10_000, `30 frames took ${framesMs} ms`); // one a second when slowed

  const sound = await page.run(`(async () => {
    const context = new AudioContext();
    const heard = new Audio();
    heard.play().catch(() => {});
    const taken = new Audio();
    context.createMediaElementSource(taken);
    taken.play().catch(() => {});
    return [context.sinkId.type, heard.muted, taken.muted];
  })()`);
  // `taken` stays unmuted, since its sound flows into the context, which itself has no output
  // device.
  assert.deepEqual(sound, ["none", true, false]);
});

test("hidden pages neither keep the application open nor are asked when it quits", async () => {
  const hidden = await openHidden();
  const seen = new Window({ width: 800, height: 600 });
  await seen.page.loadURL(`${ORIGIN}/`);
  // Were this window asked at the quit, it would refuse.
  hidden.mayClose = () => false;
  await (await openHidden()).destroy();
  assert.equal(ended.length, 0);
  await seen.destroy();
  await until(() => ended.includes("windows"));
  app.quit();
  await until(() => ended.includes("application"));
  assert.equal(await hidden.page.run("1 + 1"), 2);
});

test("a closed carrier takes its pages along, and the next page gets another", async () => {
  const { page } = await openHidden();
  const { root } = (await defaultSession.start()).browser;
  // The pages are closed in the browser itself, without a word to their windows, so the
  // application has to notice the loss on its own.
  for (const { targetId } of await browserPages()) root.call("Target.closeTarget", { targetId });
  await until(() => page.isDestroyed);
  const next = await openHidden();
  assert.equal(await next.page.run("studio.echo(4)"), 4);
});
