/*
 * Sends values from a real page through the bridge to a handler in this process and back, to see
 * that bytes, errors and order survive the way. The tests share one window, whose page is empty
 * and comes from a scheme made for this; their scripts run in it and call the bridge as "studio".
 */
import "../../tests/own-home.ts";
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { fileURLToPath } from "node:url";
import { registerSchemes } from "./addresses.ts";
import { createBridge, handle } from "./ipc.ts";
import type { Page } from "./pages.ts";
import { defaultSession } from "./session.ts";
import { Window } from "./windows.ts";

const ORIGIN = "calls://page";
const bridgeFile = fileURLToPath(new URL("../../bench/pages/echo-bridge.ts", import.meta.url));

let page: Page;
before(async () => {
  // Before the session is used, and the handler before the page loads from it.
  registerSchemes([{ scheme: "calls" }]);
  defaultSession.schemes.handle("calls", () => {
    return new Response("", { headers: { "content-type": "text/html" } });
  });
  handle("echo", (_caller, value) => value);
  const bridge = createBridge(defaultSession, ORIGIN, bridgeFile);
  ({ page } = new Window({ width: 400, height: 300, bridge }));
  await page.loadURL(`${ORIGIN}/`);
});
after(() => defaultSession.close());

test("large arrays that cross at the same time keep their bytes", async () => {
  // Each array is filled with its place plus one, so the four of 300,001 bytes hold 1, 2, 6 and 8:
  // an answer given to the wrong call shows although the length fits. An empty one passes as 0.
  const lengths = [300_001, 300_001, 300_002, 10, 0, 300_001, 1_000_000, 300_001];
  const script = `(async () => {
    const echoed = (length, i) => studio.echo(new Uint8Array(length).fill(i + 1));
    const lengths = ${JSON.stringify(lengths)};
    const rounds = [await Promise.all(lengths.map(echoed)), await Promise.all(lengths.map(echoed))];
    return rounds.flatMap((arrays) =>
      arrays.map((array, i) => (array.every((byte) => byte === i + 1) ? array.length : "mixed up")));
  })()`;
  assert.deepEqual(await page.run(script), [...lengths, ...lengths]);
});

test("a value that can't cross is refused, and the next call is not disturbed", async () => {
  const large = "new Uint8Array(300_000)";
  await assert.rejects(page.run(`studio.echo(${large}.fill(1), document)`), /can't be handed over/);
  // Filled with 2 and not 1, so that bytes left from the refused call would show.
  assert.equal(await page.run(`studio.echo(${large}.fill(2)).then((array) => array[0])`), 2);
  await assert.rejects(page.run("studio.tools()"), /can't be handed over/);
});

test("a small answer does not overtake a large one", async () => {
  const script = `(async () => {
    const arrived = [];
    const note = (name) => () => arrived.push(name);
    for (let round = 0; round < 20; round++) {
      const large = studio.echo(new Uint8Array(1_000_000)).then(note("large"));
      await Promise.all([large, studio.echo(1).then(note("small"))]);
    }
    return arrived.join();
  })()`;
  // Both calls start together in each round, the large one first.
  assert.equal(await page.run(script), Array(20).fill("large,small").join());
});
