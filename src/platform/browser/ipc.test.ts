/*
 * Drives one real page through its bridge: scripts run in the page call `studio`, the handlers set
 * here answer in this process, and the results come back as the scripts' values. The tests share
 * that page, its session and the bridge, and run in order. Several take away something the calls
 * rest on, such as a thread, a process or the cookies, so the later ones also need the page to
 * have recovered. The last one destroys the page.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { subscribe } from "node:diagnostics_channel";
import { once } from "node:events";
import { after, before, test } from "node:test";
import { fileURLToPath } from "node:url";
import type { Worker } from "node:worker_threads";
import { until } from "../../../tests/processes.ts";
import { registerSchemes } from "../addresses.ts";
import { createBridge, handle } from "./ipc.ts";
import type { Page } from "./pages.ts";
import { defaultSession } from "./session.ts";
import { Window } from "./windows.ts";

const ORIGIN = "calls://page";
const bridgeFile = fileURLToPath(new URL("../../../bench/pages/echo-bridge.ts", import.meta.url));

let page: Page;
let proxyThread: Worker | undefined;
before(async () => {
  // Has to listen before anything starts a thread. The first worker is kept, and one that starts
  // later in its place does not replace it.
  subscribe("worker_threads", (message) => {
    proxyThread ??= (message as { worker: Worker }).worker;
  });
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
  const lengths = [300_001, 300_001, 300_002, 10, 0, 300_001, 1_000_000, 300_001];
  // Each array is filled with its index plus one, so arrays of equal length still differ: the
  // first holds ones, the second twos. The second round begins when the first is back.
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
  // The refused call also carries a large array, of ones. Reading 2 from the next call means that
  // it got its own bytes.
  await assert.rejects(page.run(`studio.echo(${large}.fill(1), document)`), /can't be handed over/);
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
  assert.equal(await page.run(script), Array(20).fill("large,small").join());
});

/**
 * Calls are made one after another; a rejected one counts as null and is tried again. The loop has
 * no limit of its own.
 */
const untilAnswered = `(async () => {
  for (;;) {
    const echoed = await studio.echo("there").catch(() => null);
    if (echoed) return echoed;
  }
})()`;

test("a page calls on after the proxy has ended", async () => {
  await proxyThread?.terminate();
  assert.equal(await page.run(untilAnswered), "there");
});

test("a page calls and loads on after the browser has lost its process for the network", async () => {
  const { browser } = await defaultSession.start();
  const { processInfo } = await browser.root.call("SystemInfo.getProcessInfo");
  const network = processInfo.find(({ type }) => type.includes("Network"));
  process.kill(network?.id as number, "SIGKILL");
  assert.equal(await page.run(untilAnswered), "there");
  // What it asks for while the next one starts fails.
  await until(() => page.run('fetch("/").then(({ ok }) => ok, () => false)'));
});

test("a page that is loaded again calls on after the browser has lost its cookies", async () => {
  const { browser } = await defaultSession.start();
  await browser.root.call("Storage.clearCookies");
  // Listens before the reload, or the event could pass unheard.
  const loaded = once(page, "dom-ready");
  await page.reload();
  await loaded;
  assert.equal(await page.run("studio.echo('there')"), "there");
});

test("the last calls of a document are its own, and the next one's wait for them", async () => {
  // Calls and the page's "left" go into one list, which makes their order comparable.
  const told: string[] = [];
  const note = () => told.push("left");
  page.on("left", note);
  const script = `
    addEventListener("pagehide", () => {
      for (let call = 0; call < 3; call++) studio.say("last " + call + " " + "x".repeat(20_000));
    });
    history.pushState(null, "", "/film");`;
  handle("say", ({ frame }, text) => {
    told.push(`${String(text).slice(0, 6)} ${frame?.url.slice(ORIGIN.length)}`);
  });
  await page.run(`${script} 1`);
  await page.loadURL(`${ORIGIN}/next`);
  await page.run("studio.say('first!')");
  assert.deepEqual(told, ["last 0 /film", "last 1 /film", "last 2 /film", "left", "first! /next"]);

  // Emptied in place, since the handler and the listener hold this same array.
  told.length = 0;
  await page.run(`${script} 1`);
  const left = once(page, "left");
  await page.destroy();
  await left;
  assert.deepEqual(told, ["last 0 /film", "last 1 /film", "last 2 /film", "left"]);
});
