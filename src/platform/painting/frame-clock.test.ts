/*
 * Checks, with a fake connection and program instead of a browser, that a clock whose frames never
 * hold a picture closes its program once and rejects.
 */
import assert from "node:assert/strict";
import { syncBuiltinESMExports } from "node:module";
import { test } from "node:test";
import timers from "node:timers/promises";
import type { DebuggerConnection } from "../browser/debugger-pipe.ts";
import { FrameClock, PageStuck } from "./frame-clock.ts";

test("a browser that draws a page again and again without a picture of it is given up", async (t) => {
  t.mock.method(timers, "setTimeout", async () => {});
  // The clock imports its wait by name, which follows the mock only after this. Else 2000 empty
  // frames of 16 ms would take 32 seconds.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  const page = { call: async () => ({ hasDamage: false }) } as unknown as DebuggerConnection;
  const close = t.mock.fn(async () => {});
  const clock = new FrameClock(page, { isTold: true, workedSeconds: async () => 0, close });
  await assert.rejects(clock.picture(), PageStuck);
  assert.equal(close.mock.callCount(), 1);
});
