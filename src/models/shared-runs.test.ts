/*
 * Checks that callers with the same key share one run, that it is aborted only after the last
 * caller has left, and that a failed run is forgotten, so the key can be used again.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import test from "node:test";
import { SharedRuns } from "./shared-runs.ts";

test("who asks for the same shares a run, which ends when the last of them has left", async () => {
  const runs = new SharedRuns();
  const started: AbortSignal[] = [];
  // Ends only when it is aborted, so the test decides how long the run lasts.
  const run = async (signal: AbortSignal) => {
    started.push(signal);
    await once(signal, "abort");
    return "stopped";
  };
  const [first, second] = [new AbortController(), new AbortController()];
  const asked = [first, second].map(({ signal }) => runs.run("a", run, signal));
  const answers = Promise.allSettled(asked);
  // The run starts in a microtask, so started is still empty before this.
  await new Promise(setImmediate);
  first.abort(new Error("closed"));
  await assert.rejects(asked[0] ?? answers, /closed/);
  assert.deepEqual([started.length, started[0]?.aborted, runs.size], [1, false, 1]);
  second.abort("no error");
  // A reason that isn't an Error is replaced by a plain "aborted" one.
  await assert.rejects(asked[1] ?? answers, /^Error: aborted$/);
  assert.deepEqual([started[0]?.aborted, runs.size], [true, 0]);

  const fail = () => Promise.reject("out of memory");
  const both = await Promise.allSettled([runs.run("b", fail), runs.run("b", fail)]);
  assert.deepEqual(
    both.map((one) => "reason" in one && String(one.reason)),
    ["Error: out of memory", "Error: out of memory"],
  );
  assert.equal(await runs.run("b", async () => "again"), "again");
});
