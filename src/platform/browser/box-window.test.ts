/*
 * Asks a question in a real window, reloads its page and clicks a button, to show that the
 * question outlives the reload and still gets its answer.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { until } from "../../../tests/processes.ts";
import { askInWindow } from "./box-window.ts";
import { defaultSession } from "./session.ts";
import { allWindows } from "./windows.ts";

after(() => defaultSession.close());

test("a question stays when its user loads the window again", async () => {
  const question = { message: "Leave?", buttons: ["Leave", "Stay"], defaultId: 1, cancelId: 1 };
  const answered = askInWindow({ type: "question", ...question });
  const page = allWindows()[0]?.page;
  assert.ok(page);
  await until(() => page.run("document.links && document.querySelectorAll('button').length === 2"));
  await (await page.ready).debugger.call("Page.reload"); // as the user's key does it
  // The delay lets `run` return its 1 before the click closes the window. The first button gives
  // 0, which a mere closing, with its `cancelId` of 1, could not.
  await page.run("setTimeout(() => document.querySelector('button').click(), 100); 1");
  assert.equal(await answered, 0);
});
