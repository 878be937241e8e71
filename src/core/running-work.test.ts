/*
 * Walks through one sequence of started and ended work and checks which kinds would be lost by
 * leaving a page, a window or the application. The steps build on state kept by the imported
 * module, so their order matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  APP_WORK_OWNER,
  workEnded,
  workEndedFor,
  workForAgents,
  workStarted,
  workToLose,
} from "./running-work.ts";

test("the creator is asked about what leaving would lose, and about nothing else", () => {
  const [page, helper] = [1, 2];
  workStarted(page, "agent:1", "agent");
  workStarted(page, "media:1", "media");
  workStarted(page, "media:2", "media");
  workStarted(APP_WORK_OWNER, "1", "job");
  workForAgents(helper);
  workStarted(helper, "1", "export");

  // Two media jobs give one entry, and the agent's work survives leaving the page.
  assert.deepEqual(workToLose({ page }), ["media"]);
  assert.deepEqual(workToLose({ page: APP_WORK_OWNER }), []);
  // Closing the window also counts the helper's export.
  assert.deepEqual(workToLose({ window: page }), ["export", "media", "job", "agent"]);

  workEnded(page, "media:1");
  // The second media job is still running.
  assert.deepEqual(workToLose({ page }), ["media"]);
  workEndedFor(page, "page");
  workEndedFor(helper, "window");
  workStarted(helper, "2", "voice"); // no longer a helper's
  assert.deepEqual(workToLose({ window: page }), ["job", "agent"]);
  workEndedFor(page, "window");
  // The window took its agent work with it; the application's own job remains.
  assert.deepEqual(workToLose("app"), ["voice", "job"]);
});
