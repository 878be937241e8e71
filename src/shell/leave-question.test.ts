/*
 * Checks with mocked clocks that a yes in `confirmLeave` lasts by elapsed time, not by the time of
 * day.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { test } from "node:test";
import type { Window } from "../platform/browser/windows.ts";
import { replaceDialogs } from "../platform/dialogs.ts";
import { confirmLeave } from "./leave-question.ts";

test("a yes to leaving holds for a moment, also when the clock is set back", async (t) => {
  let [asked, clockMs, elapsedMs] = [0, 1e12, 100];
  replaceDialogs({ messageBox: async () => asked++ && 0 });
  t.mock.method(Date, "now", () => clockMs);
  t.mock.method(performance, "now", () => elapsedMs);
  const window = { page: new EventEmitter(), focus: async () => {} } as unknown as Window;
  for (const [afterMs, questions] of [
    [0, 1],
    [4000, 1],
    [6000, 2],
  ] as const) {
    // The wall clock drops an hour each round while elapsed time reads 100, 4100 and 10100: 4000
    // after the yes is within 5000, 10000 is not.
    clockMs -= 3_600_000;
    elapsedMs += afterMs;
    assert.ok(await confirmLeave(window));
    assert.equal(asked, questions);
  }
});
