import assert from "node:assert/strict";
import { test } from "node:test";
import { waitForCreator } from "./creator-wait.ts";

test("a creator's answer counts at once, also while the page is being looked at", async () => {
  let bell = Promise.withResolvers<void>();
  let isDone = false;
  const pollPredicate = async () => {
    isDone = true;
    bell.resolve();
    bell = Promise.withResolvers();
    return false;
  };
  const resolution = await waitForCreator(
    { pollPredicate, pollIntervalMs: 60_000, timeoutMs: 60_000 },
    { answer: () => (isDone ? "creator_confirmed" : undefined), woken: () => bell.promise },
  );
  assert.equal(resolution, "creator_confirmed");
});
