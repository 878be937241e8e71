/*
 * Exercises the model store against a test host whose `faults` queue decides how coming requests
 * go and whose `begun` list keeps the byte offset at which they started. Each test gets its own
 * folder and host from `startStore`; opening a second store on the same folder stands for a
 * restart, since the state is then read from disk. The tests follow a package through download,
 * resumption, cancelling, deletion, pruning and shipping.
 */
import assert from "node:assert/strict";
import { existsSync, readdirSync } from "node:fs";
import { cp, mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import test from "node:test";
import { until } from "../../../tests/processes.ts";
import type { Fault } from "../../../tests/site/model-host.ts";
import { GRAPH, startStore, WORDS } from "../../../tests/site/model-store.ts";
import { smallDisk } from "../../../tests/small-disk.ts";

const PART = 100_000;
const ways: [what: string, ...faults: Fault[]][] = [
  ["comes at once"],
  ["breaks off twice", { after: PART, comes: "break" }, { after: PART, comes: "break" }],
  ["falls silent", { after: PART, comes: "silence" }],
  ["can't be resumed", { after: PART, comes: "silence" }, "no ranges"],
  ["goes on elsewhere", { after: PART, comes: "silence" }, "another part"],
  ["has wrong bytes once", "wrong bytes"],
  ["is refused for a moment", 503, 429],
];
for (const [what, ...faults] of ways) {
  test(`a download that ${what} ends with the whole package`, async () => {
    await using made = await startStore();
    const store = made.open();
    made.host.faults.push(null, ...faults); // the first and smaller file has none
    const installed: string[] = [];
    store.onInstalled((id) => installed.push(id));
    await store.ensure(["whisper"]);
    // Two files make two requests, and a fault costs one more: breaking off twice gives 2 + 2 = 4.
    // "can't be resumed" has two faults but needs only 3 requests, because the answer without
    // ranges still carries the whole file.
    assert.equal(made.host.begun.length, 2 + faults.length - Number(what.includes("resumed")));
    assert.deepEqual(installed, ["whisper"]);
    // Strict equality also sees keys that hold undefined, so `received` and `failure` must be
    // really gone from the row.
    assert.deepEqual(made.row(store), { id: "whisper", bytes: 305_000, state: "installed" });
    const file = store.file("whisper/graph.onnx", "2");
    assert.ok(file && (await readFile(file)).equals(GRAPH));
    assert.equal(store.file("whisper/graph.onnx", "1"), null);
    const entries = readdirSync(store.dir("whisper")).sort();
    assert.deepEqual(entries, ["b16", "graph.onnx", "receipt.json"]);
    assert.equal(made.row(made.open())?.state, "installed");
  });
}

/**
 * The number counts requests for the second file: wrong bytes are fetched once more, a 403 is
 * final, and a 500 is tried five times in all.
 */
const ends: [failure: string, faults: Fault[], requests: number][] = [
  ["damaged", ["wrong bytes", "wrong bytes"], 2],
  ["unavailable", [403], 1],
  ["unavailable", [500, 500, 500, 500, 500], 5],
];
for (const [failure, faults, requests] of ends) {
  test(`a download ends as ${failure} after ${requests} requests`, async () => {
    await using made = await startStore();
    const store = made.open();
    made.host.faults.push(null, ...faults);
    const fault = { name: "ModelUnavailable", id: "whisper", failure };
    await assert.rejects(store.ensure(["whisper"]), fault);
    assert.equal(made.host.begun.length, 1 + requests);
    assert.equal(made.row(store)?.failure, failure);
    await store.ensure(["whisper"]); // asked again, only the second file is fetched
    // One for the first file, the failed ones, and one more now that the faults are used up: with
    // the 403 that is 1 + 1 + 1 = 3.
    assert.equal(made.host.begun.length, 2 + requests);
  });
}

test("a download goes on where a killed studio left it", async () => {
  await using made = await startStore();
  const staging = join(made.root, "whisper", "2.partial");
  await mkdir(join(staging, "b16"), { recursive: true });
  await writeFile(join(staging, "b16", "words.json"), WORDS);
  await writeFile(join(staging, "graph.onnx.part"), GRAPH.subarray(0, PART));
  const store = made.open();
  await store.ensure(["whisper"]);
  // The finished words.json is kept, so the single request is for the graph, from byte 100,000 on.
  assert.deepEqual(made.host.begun, [PART]);

  await rm(store.dir("whisper"), { recursive: true });
  await mkdir(staging, { recursive: true });
  await writeFile(join(staging, "graph.onnx.part"), GRAPH); // whole, but not yet in its place
  await made.open().ensure(["whisper"]);
  // The second entry is words.json from its start; a part file that is already whole is put in
  // place without a request.
  assert.deepEqual(made.host.begun, [PART, 0]);
});

test("who stops, leaves or deletes finds the package as it was left", async () => {
  await using made = await startStore();
  const store = made.open();
  made.host.faults.push(null, { after: PART, comes: "silence" });
  const leaving = new AbortController();
  const left = store.ensure(["whisper"], leaving.signal);
  const waiting = store.ensure(["whisper"]);
  const stopped = assert.rejects(
    waiting,
    /^ModelUnavailable: the download of whisper was stopped$/,
  );
  await until(() => (made.row(store)?.received ?? 0) > PART);
  leaving.abort(new Error("gone"));
  await assert.rejects(left, /gone/);
  // A caller's signal ends just its own waiting; the download is shared with `waiting` and goes
  // on.
  assert.equal(made.row(store)?.state, "downloading");
  store.stopByCreator("whisper");
  await stopped;
  assert.deepEqual([made.row(store)?.state, made.row(store)?.failure], ["missing", "cancelled"]);
  const refusesPatient = () =>
    assert.rejects(
      store.ensure(["whisper"], undefined, { waiting: true }),
      /the creator stopped the download of whisper/,
    );
  await refusesPatient();

  // Stopped and started again at once, the new download has to wait for the end of the old one.
  made.host.faults.push({ after: 10, comes: "silence" });
  store.start(["whisper"]);
  await until(() => made.host.faults.length === 0);
  store.stopByCreator("whisper");
  // Order matters: the first call still finds the stopped job and its mark and is refused, while
  // the plain `ensure` clears the mark by beginning a new job. Swapped, the patient one would join
  // the new download.
  await Promise.all([refusesPatient(), store.ensure(["whisper"])]);
  assert.equal(made.row(store)?.state, "installed");

  const told: string[] = [];
  store.onInstalled((id) => told.push(id));
  const removed = store.remove("whisper");
  // `remove` marks the row as missing before its first await, so this call doesn't take the
  // package for ready and queues a new download behind the deletion.
  const again = store.ensure(["whisper"]);
  assert.equal(await removed, true);
  await again;
  assert.ok(store.ready(["whisper"]));
  await store.remove("whisper");
  // Deleted, installed again, deleted again: the listeners hear of removals too.
  assert.deepEqual(told, ["whisper", "whisper", "whisper"]);
  assert.ok(!existsSync(join(made.root, "whisper")));
});

test("a package that can't be checked or fetched isn't offered", async () => {
  await using made = await startStore();
  const store = made.open();
  assert.deepEqual(
    [store.offered(["whisper"]), store.offered(["whisper", "unknown"])],
    [true, false],
  );
  // The first has a pin without digests and the second no pin; `start` passes over both silently,
  // where `ensure` rejects.
  store.start(["unknown", "nobody's"]);
  assert.equal(store.list()[1]?.state, "missing");
  await assert.rejects(store.ensure(["unknown"]), { failure: "unavailable" });
  await assert.rejects(store.ensure(["nobody's"]), /^Error: no model package nobody's$/);
  const offline = made.open({ downloads: false });
  assert.equal(offline.offered(["whisper"]), false);
  await assert.rejects(offline.ensure(["whisper"]), /not on this computer and downloads are off$/);
});

test("a full disk ends the download, before it begins where that can be told", async (t) => {
  await using made = await startStore();
  // 305,000 bytes of package and 67,108,864 in reserve make 67,413,864: one byte less is refused
  // before any request, exactly that much is enough.
  const leastFree = 305_000 + 64 * 1024 * 1024;
  const tight = made.open({ freeBytes: async () => leastFree - 1 });
  await assert.rejects(tight.ensure(["whisper"]), /whisper needs 305000 bytes and the disk has/);
  assert.deepEqual(made.host.begun, []);
  await made.open({ freeBytes: async () => leastFree }).ensure(["whisper"]);

  await using disk = await smallDisk(200);
  if (!disk) return t.skip("no disk can be mounted here");
  // With the free space unknown the download begins, and the failure comes from writing.
  const store = made.open({ root: disk.path, freeBytes: async () => null });
  await assert.rejects(store.ensure(["whisper"]), { failure: "disk" });
  assert.equal(made.row(store)?.failure, "disk");
});

test("of packages, only what this version uses stays, whatever else has come to lie there", async () => {
  await using made = await startStore();
  await made.open().ensure(["whisper"]);
  const at = (...path: string[]) => join(made.root, ...path);
  await cp(at("whisper", "2"), at("whisper", "1"), { recursive: true });
  await mkdir(at("whisper", "2.partial"));
  await cp(at("whisper", "2"), at("old model", "7"), { recursive: true });
  await writeFile(at("old model", ".DS_Store"), "");
  // The older revision and the unused package count; the stray file neither counts nor keeps its
  // folder, and the partial download of the revision in use stays.
  assert.equal(await made.open().prune(), 2);
  assert.deepEqual(readdirSync(made.root), ["whisper"]);
  assert.deepEqual(readdirSync(at("whisper")).sort(), ["2", "2.partial"]);
});

test("a shipped package is never fetched or deleted", async () => {
  await using made = await startStore();
  await made.open().ensure(["whisper"]);
  const shipped = join(made.temp, "shipped");
  await cp(join(made.root, "whisper", "2"), join(shipped, "whisper"), { recursive: true });
  const files = { "whisper/graph.onnx": "2", "whisper/b16/words.json": "2" };
  await writeFile(join(shipped, "manifest.json"), JSON.stringify({ files }));
  const store = made.open({ shipped });
  assert.equal(made.row(store)?.state, "shipped");
  assert.equal(store.dir("whisper"), join(shipped, "whisper"));
  assert.equal(await store.remove("whisper"), false);
  // The downloaded copy goes, since the shipped one takes its place.
  assert.equal(await store.prune(), 1);

  // One file of another revision is enough for the package not to count as shipped, and the
  // downloaded copy was just pruned.
  files["whisper/graph.onnx"] = "1";
  await writeFile(join(shipped, "manifest.json"), JSON.stringify({ files }));
  assert.equal(made.row(made.open({ shipped }))?.state, "missing");
});
