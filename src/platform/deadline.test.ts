/*
 * Checks that a blocked thread doesn't use up a deadline, and that work which never settles fails.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { deadline } from "./deadline.ts";

test("what is due soon comes in time although the computer slept meanwhile", async () => {
  const picture = wait(10).then(() => wait(10, "a picture"));
  const inTime = deadline(picture, 2000, "too late");
  // On waking, only one step of 250 ms has passed for the deadline, so the picture still wins.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2100);
  assert.equal(await inTime, "a picture");
  await assert.rejects(
    deadline(new Promise(() => setTimeout(() => {}, 5000).unref()), 300, "too late"),
    /too late/,
  );
});
