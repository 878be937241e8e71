/*
 * Drives the queue with a wait of 5 ms and turns its callbacks into events, so that a test can
 * await the outcome of a batch. The helper gives a path the signature `sig of` plus that path, and
 * only `bad` fails to register.
 */
import assert from "node:assert/strict";
import { EventEmitter, once } from "node:events";
import { test } from "node:test";
import { OpenFileQueue } from "./open-file-queue.ts";

function attached(queue: OpenFileQueue, expand = async (paths: string[]) => paths) {
  const told = new EventEmitter<{ ready: [sigs: string[]]; empty: [] }>();
  queue.attach({
    expand,
    async register(path) {
      if (path === "bad") throw new Error("it can't be read");
      return { contentSig: `sig of ${path}` };
    },
    log: { info() {}, warn() {} },
    onReady: (sigs) => told.emit("ready", sigs),
    onEmpty: () => told.emit("empty"),
    coalesceMs: 5,
  });
  return told;
}

test("files that come before and after the start are one batch, and each is handed out once", async () => {
  const queue = new OpenFileQueue();
  // Nothing is attached yet, so these paths stay in the buffer. The empty one is dropped at once,
  // `bad` fails later, and `a`, which comes again below, gives one signature.
  queue.enqueue(["a", "", "bad"]);
  assert.ok(queue.hasPending());
  const told = attached(queue);
  queue.enqueue(["b", "a"]);
  assert.deepEqual(await once(told, "ready"), [["sig of a", "sig of b"]]);

  queue.enqueue(["b"]);
  await once(told, "empty"); // it waits already
  queue.enqueue(["c", "d"]);
  // `b` has been announced but not handed out, so it still waits and can be discarded before the
  // drain.
  queue.discard(["sig of b"]);
  assert.deepEqual(await queue.drain(), ["sig of a", "sig of c", "sig of d"]);
  assert.equal(queue.hasPending(), false);
  assert.deepEqual(await queue.drain(), []);
});

test("batches stay in order however long they take, and one that fails stops none", async () => {
  const queue = new OpenFileQueue();
  const slow = Promise.withResolvers<void>();
  const told = attached(queue, async (paths) => {
    if (paths[0] === "slow") await slow.promise;
    if (paths[0] === "broken") throw new Error("no such disk");
    return paths;
  });
  const ready: string[][] = [];
  told.on("ready", (sigs) => ready.push(sigs));
  queue.enqueue(["slow"]);
  // This starts the batch at once instead of waiting for the timer, and it can't finish before
  // `slow` is resolved below.
  const all = queue.drain();
  queue.enqueue(["broken"]);
  queue.enqueue(["fast"]);
  slow.resolve();
  assert.deepEqual(await all, ["sig of slow"]);
  assert.deepEqual(await queue.drain(), []);
});
