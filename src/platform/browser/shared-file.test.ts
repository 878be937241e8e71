/*
 * Runs a hidden page against the real browser and checks what reaches the application when the
 * page sends numbers and 2 MiB arrays in quick succession. The page's calls end in the `echo`
 * handler, which notes each value in `heard`, and the tests compare that list with `INTENDED`.
 * Both tests share the default session and the variables `policy` and `heard`, so they rely on
 * running one after the other.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { fileURLToPath } from "node:url";
import { until } from "../../../tests/processes.ts";
import { registerSchemes } from "../addresses.ts";
import { createBridge, handle } from "./ipc.ts";
import { defaultSession } from "./session.ts";
import { Window } from "./windows.ts";

const ORIGIN = "sharing://page";
/** The names of the page's storage files that hold arrays by now. */
const FILES = `(async () => {
  const names = [];
  const root = await navigator.storage.getDirectory();
  const folder = await root.getDirectoryHandle(".application").catch(() => null);
  for await (const file of folder?.values() ?? []) {
    if ((await file.getFile()).size >= 2 ** 20) names.push(file.name);
  }
  return names;
})()`;

/**
 * Read at each request, so a test has to set it before it opens its page.
 */
let policy = "";
let heard: unknown[] = [];
before(() => {
  registerSchemes([{ scheme: "sharing" }]);
  defaultSession.schemes.handle("sharing", () => {
    const headers = { "content-type": "text/html", "content-security-policy": policy };
    return new Response("", { headers });
  });
  handle("echo", (_caller, value) => {
    if (!(value instanceof Uint8Array)) return heard.push(value);
    const [first = 0] = value;
    // The page refills one array for later calls, so a mixture of two fills shows here. An empty
    // array gets 0 as its first byte and still counts as damaged, as the lengths differ.
    const isWhole = Buffer.alloc(2 * 2 ** 20, first).equals(value);
    return heard.push(isWhole ? `array ${first}` : "damaged");
  });
});
after(() => defaultSession.close());

async function openPage() {
  const file = fileURLToPath(new URL("../../../bench/pages/echo-bridge.ts", import.meta.url));
  const bridge = createBridge(defaultSession, ORIGIN, file);
  const { page } = new Window({ hidden: true, width: 800, height: 600, bridge });
  await page.loadURL(`${ORIGIN}/`);
  return page;
}

/** Calls without waiting, from an array that the page fills anew each time. */
const CALLS = `(async () => {
  const bytes = new Uint8Array(2 * 2 ** 20);
  const calls = [];
  for (let i = 0; i < 15; i++) calls.push(studio.echo(i % 3 ? i : bytes.fill(i)));
  await Promise.all(calls);
})()`;
/**
 * Every third call carries an array: "array 0", 1, 2, "array 3", 4 and so on up to 14.
 */
const INTENDED = Array.from({ length: 15 }, (_, i) => (i % 3 ? i : `array ${i}`));

test("large arrays arrive whole and in their order, soon through a file", async () => {
  const page = await openPage();
  const filesAfterCalls = async () => {
    heard = [];
    await page.run(CALLS);
    assert.deepEqual(heard, INTENDED);
    return (await page.run(FILES)) as string[];
  };
  const first = await until(async () => (await filesAfterCalls())[0]);

  // What a document has left goes when a later one needs such a file.
  await until(async () => {
    // Each try loads a new document, whose calls may need a file again.
    await page.loadURL(`${ORIGIN}/again`);
    return !(await filesAfterCalls()).includes(first);
  });
  await page.destroy();
});

test("a page that may have no workers sends them all the same", async () => {
  policy = "worker-src 'none'";
  const page = await openPage();
  for (let round = 0; round < 2; round++) {
    heard = [];
    await page.run(CALLS);
    assert.deepEqual(heard, INTENDED);
  }
  await page.destroy();
});
