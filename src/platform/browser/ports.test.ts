/*
 * Joins a browser page and a forked worker process by one port and checks what passes between
 * them. The set-up loads an empty document, then opens the port and sends it to the page. The
 * tests share that one port, and the last ends it with a reload, so a test that needs it must
 * stand before that one.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { once } from "node:events";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { registerSchemes } from "../addresses.ts";
import { forkWorker, type WorkerProcess } from "../worker-process.ts";
import { createBridge, openPort, send } from "./ipc.ts";
import type { Page } from "./pages.ts";
import { defaultSession } from "./session.ts";
import { Window } from "./windows.ts";

const ORIGIN = "ports://page";
const here = import.meta.dirname;
const bridgeFile = join(here, "../../../bench/pages/port-bridge.ts");

let page: Page;
let worker: WorkerProcess;
before(async () => {
  registerSchemes([{ scheme: "ports" }]);
  defaultSession.schemes.handle("ports", () => {
    return new Response("", { headers: { "content-type": "text/html" } });
  });
  const bridge = createBridge(defaultSession, ORIGIN, bridgeFile);
  worker = forkWorker(join(here, "fixtures/port-worker.ts"), [], { serviceName: "test" });
  ({ page } = new Window({ width: 400, height: 300, bridge }));
  await page.loadURL(`${ORIGIN}/`);
  send(page, "port", null, await openPort(page, worker));
});
after(async () => {
  await worker.kill();
  await defaultSession.close();
});

test("a frame reaches the worker and comes back whole", async () => {
  // An index wraps at 256 in a byte array, so byte 257 holds 1. The strict comparison below tells
  // null from undefined and takes NaN as equal to NaN.
  const script = `(async () => {
    const rgba = new Uint8Array(1920 * 1080 * 4).map((_, at) => at);
    const back = await studio.ask({ rgba, none: null, points: new Float32Array([0.5, NaN]) });
    const isSame = back.rgba.every((byte, at) => byte === rgba[at]);
    return [isSame, back.none, back.points instanceof Float32Array, back.points[1]];
  })()`;
  assert.deepEqual(await page.run(script), [true, null, true, null]);
});

test("the worker answers while this thread is stuck", async () => {
  const answers = page.run(`(async () => {
    const times = [];
    for (const end = Date.now() + 1500; Date.now() < end; ) times.push(await studio.ask(Date.now()));
    return times;
  })()`);
  await page.run("1"); // the page has begun
  const start = Date.now();
  // Nothing wakes this wait, so the thread's event loop stands still for the full second. The page
  // goes on asking for 1500 ms, which outlasts it.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1000);
  const meanwhile = ((await answers) as number[]).filter(
    (time) => time > start + 200 && time < start + 1000,
  );
  assert.ok(meanwhile.length > 2, `${meanwhile.length} answers`);
});

test("a port ends with the page's document", async () => {
  // Listens before the reload, or the message could come while nobody waits.
  const closed = once(worker, "message");
  await page.reload();
  assert.deepEqual(await closed, ["closed"]);
});
