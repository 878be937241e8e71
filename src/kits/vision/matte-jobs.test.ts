/*
 * Reads one matte job through its whole life, from running to gone, with a lane that gives the
 * next prepared state at each question.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { toolContext } from "../../../tests/kit-needs.ts";
import { matteJobs } from "./matte-jobs.ts";

test("the following of things in the editor can be waited for", async () => {
  const states = [
    { count: 3, done: 1, finished: false },
    { count: 3, done: 3, finished: true },
    { count: 0, done: 0, finished: true }, // only on the disk
    null,
  ];
  const ctx = toolContext();
  const jobs = matteJobs({
    objectState: async (key) => (key === "abc" ? (states.shift() ?? null) : null),
  });
  const rows = [];
  while (states.length > 0) rows.push(await jobs.read("matte_abc", ctx));
  // One of three done is shown as 0.33, and a finished matte counts as succeeded even with a count
  // of 0.
  assert.deepEqual(
    rows.map(({ status, progress }) => [status, progress]),
    [
      ["running", 0.33],
      ["succeeded", undefined],
      ["succeeded", undefined],
      ["failed", undefined],
    ],
  );
  // The states are used up, so the lane answers null, and waiting must end on that too.
  await jobs.settled("matte_abc", ctx, AbortSignal.timeout(10_000));
});
