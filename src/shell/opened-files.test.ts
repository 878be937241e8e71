/*
 * Two batches of opened files reach leaveFor while one question is pending. They must share its
 * answer: one question, at most one departure, and all files kept or all dropped.
 */
import "../../tests/own-home.ts";
import assert from "node:assert/strict";
import { test } from "node:test";
import { openFiles } from "./arrivals.ts";
import { leaveFor } from "./opened-files.ts";

for (const mayLeave of [true, false]) {
  test(`files opened while the creator is asked get the same answer: ${mayLeave}`, async () => {
    const answer = Promise.withResolvers<boolean>();
    const batches: Promise<void>[] = [];
    const seen = { questions: 0, starts: 0 };
    const ask = () => {
      seen.questions++;
      return answer.promise;
    };
    openFiles.attach({
      expand: async (paths) => paths,
      register: async (contentSig) => ({ contentSig }),
      log: { info() {}, warn() {} },
      onReady: (sigs) => batches.push(leaveFor(sigs, ask, () => seen.starts++)),
      onEmpty: () => assert.fail("files have come"),
      coalesceMs: 0,
    });
    openFiles.enqueue(["a"]);
    openFiles.enqueue(["b"]);
    // Both batches have to be waiting in leaveFor before the answer comes. A later one would find
    // no pending question and ask again.
    while (batches.length < 2) await new Promise(setImmediate);
    answer.resolve(mayLeave);
    await Promise.all(batches);
    assert.deepEqual(seen, { questions: 1, starts: mayLeave ? 1 : 0 });
    // A yes leaves both files queued for the next page, while a no has discarded each batch.
    assert.deepEqual(await openFiles.drain(), mayLeave ? ["a", "b"] : []);
  });
}
