/*
 * Starts six endless pieces of work on the page of one editor window, three under each of two
 * tickets, then ends them by ticket, by reload and by destroying the window. Each ending is noted
 * as a text in one shared list, which is drained after every step, so the steps build on each
 * other and can't be reordered.
 */
import "../../tests/own-home.ts"; // first: the browser's profile lies there
import assert from "node:assert/strict";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { openEditorWindow } from "../../tests/editor-window.ts";
import { until } from "../../tests/processes.ts";
import { stopPageAsk, stopPageWork, whilePageAsks, whilePageWorks } from "./page-asks.ts";
import { workToLose } from "./running-work.ts";

test("long work ends with the document that asked for it, but a voice is cleaned on", async () => {
  const window = await openEditorWindow();
  const { page } = window;
  const ended: string[] = [];
  const endless = (signal: AbortSignal) => wait(600_000, undefined, { signal });
  const note = (name: string, work: Promise<unknown>) =>
    work.then(
      (answer) => ended.push(`${name}: ${answer}`),
      () => ended.push(`${name} failed`),
    );
  for (const ticket of ["1", "2"]) {
    note(`scan ${ticket}`, whilePageAsks(page, ticket, endless));
    note(`film ${ticket}`, whilePageWorks(page, "improvement", ticket, endless));
    note(`voice ${ticket}`, whilePageWorks(page, "voice", ticket, endless));
  }
  // Work is registered before the first await inside whilePageWorks, so this can be asked at once.
  // Two improvements run, yet their kind is listed once.
  assert.deepEqual(workToLose({ page: page.id }), ["improvement"]);
  const endings = async (count: number) => {
    await until(() => ended.length === count);
    return ended.splice(0).sort();
  };

  // Work ids carry their kind, as in "improvement:1", so the bare ticket "1" reaches the scan
  // alone.
  stopPageAsk(page.id, "1");
  assert.deepEqual(await endings(1), ["scan 1: null"]);
  stopPageWork(page.id, "voice", "1");
  stopPageWork(page.id, "improvement", "1");
  assert.deepEqual(await endings(2), ["film 1 failed", "voice 1 failed"]);

  await page.reload();
  assert.deepEqual(await endings(2), ["film 2 failed", "scan 2: null"]);
  assert.deepEqual(workToLose("app"), ["voice"]);
  window.destroy();
  assert.deepEqual(await endings(1), ["voice 2 failed"]);
  assert.deepEqual(workToLose("app"), []);
});
