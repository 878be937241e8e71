/*
 * Tests the transport over a page's debugger with real hidden windows and a real browser. Each
 * case leaves one call without an answer and then ends the page in some way, to see that the call
 * ends with a reason, that listeners hear of it once, and that the debugger is released only by
 * the transport that attached it.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { until } from "../../../tests/processes.ts";
import { defaultSession } from "../../platform/browser/session.ts";
import { Window } from "../../platform/browser/windows.ts";
import { createPageDebuggerCdpTransport } from "./page-transport.ts";

after(() => defaultSession.close());

async function open() {
  const { page } = new Window({ hidden: true, width: 800, height: 600 });
  await page.loadURL("data:text/html,<title>Page</title>");
  const transport = await createPageDebuggerCdpTransport(page);
  // This promise never settles, so only the end of the page can end the call. Its rejection is
  // turned into the message, which the tests then compare.
  const endless = { expression: "new Promise(() => {})", awaitPromise: true };
  const left = transport.send("Runtime.evaluate", endless).catch(({ message }) => message);
  const ends: string[] = [];
  transport.onDetached((reason) => ends.push(reason));
  return { page, transport, left, ends };
}

test("every call ends with the page's process, its page or the browser", async () => {
  const { page, transport, left, ends } = await open();
  await page.forceCrash();
  assert.match(await left, /^target_closed: renderer_gone:/);
  await assert.rejects(transport.send("Page.enable"), {
    message: "target_closed: cannot send Page.enable to detached page",
  });
  await transport.close();
  assert.equal(page.debugger.isAttached, false); // the page can be loaded and driven again
  // The crash was told; the close after it must not be told again.
  assert.equal(ends.length, 1);

  const closed = await open();
  await closed.page.destroy();
  assert.equal(await closed.left, "target_closed: page_destroyed");
  await assert.rejects(createPageDebuggerCdpTransport(closed.page), {
    message: "target_closed: page is already destroyed",
  });

  const killed = await open();
  // Comes last in this test, since the pages before it need the browser alive.
  process.kill((await defaultSession.start()).browser.pid, "SIGKILL");
  assert.match(await killed.left, /^target_closed: /);
  await until(() => killed.ends.length === 1);
});

test("who finds a debugger attached leaves it attached", async () => {
  const { page, transport } = await open();
  // The first transport attached the debugger, so closing this one must leave it in place.
  const second = await createPageDebuggerCdpTransport(page);
  await second.close();
  assert.equal(page.debugger.isAttached, true);
  assert.equal(transport.isConnected, true);
  await transport.close();
  assert.equal(page.debugger.isAttached, false);
});
