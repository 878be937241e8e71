/*
 * Tests how a lane deals with models that are missing, can't run or were never configured. The
 * first test lets a real store download a small model from a local site while the lane's worker
 * runs; the others need no download and look at what the lane offers, fetches and refuses.
 */
import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { startLane } from "../../tests/lanes.ts";
import { writePersonGraph } from "../../tests/person-graph.ts";
import { until } from "../../tests/processes.ts";
import { startSite } from "../../tests/site/site.ts";
import { ModelStore } from "./store/model-store.ts";

test("a model that is missing comes while its lane works, and its removal is noticed", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-lane-"));
  const graph = join(temp.path, "person.onnx");
  await writePersonGraph(graph);
  const bytes = await readFile(graph);
  await using site = await startSite();
  site.routes["GET /person.onnx"] = () => new Response(bytes);
  const digest = createHash("sha256").update(bytes).digest("hex");
  // The pin is worked out from the very bytes that the site serves, so the download agrees with it
  // in digest and length.
  const files = { "person.onnx": [digest, bytes.length] } as const;
  const store = new ModelStore({
    root: join(temp.path, "models"),
    shipped: null,
    pins: [{ id: "portrait", name: "People", rev: "1", files, bundled: false }],
    addresses: () => [`${site.origin}/person.onnx`],
    fetch,
  });
  // Nothing is at this path yet. The lane is configured for the model but finds it missing, which
  // is the state the test begins with.
  const personModel = join(store.dir("portrait"), "person.onnx");
  await using lane = startLane({ personModel }, { supply: store });
  // Four bytes for each of 64 × 64 pixels, 16384 in all, to fit the size passed along below.
  const red = new Uint8Array(64 * 64 * 4).fill(255);

  // Starts the worker before the model is there, so that its pid can be compared with that of its
  // successor.
  const { pid } = await lane.worker();
  assert.deepEqual([lane.personAvailable, lane.ready("person")], [true, false]);
  assert.deepEqual(lane.modelsFor("person"), ["portrait"]);
  // `personMatte` doesn't wait for a missing model: it has the download started and gives null
  // meanwhile.
  assert.equal(await lane.personMatte(red, 64, 64), null);
  await until(() => lane.ready("person"));
  assert.equal((await lane.personMatte(red, 64, 64))?.[0], 255);
  // The lane saw that its set of installed features had changed and renewed its worker, hence
  // another pid.
  assert.notEqual((await lane.worker()).pid, pid);

  await store.remove("portrait");
  // `ready` reads a remembered set and not the disk, so false here means that the lane has looked
  // again since the removal. The feature stays available because the store can fetch it once more.
  assert.deepEqual([lane.ready("person"), lane.personAvailable], [false, true]);
  // Unlike `wants`, `needs` waits for the download, so the model is back when it resolves.
  assert.equal(await lane.needs("person"), true);
});

test("where the runtime can't run, no model is offered or fetched", async (t) => {
  const { arch } = process;
  // The process is shared with the other tests in this file, so its real architecture has to be
  // put back.
  t.after(() => Object.defineProperty(process, "arch", { value: arch }));
  Object.defineProperty(process, "arch", { value: "mips" });
  const fetched: string[][] = [];
  const supply = {
    // The supply claims to have everything, so a refusal can only come from the lane's own check
    // of the runtime.
    offered: () => true,
    ensure: async (ids: string[]) => void fetched.push(ids),
    start: (ids: string[]) => void fetched.push(ids),
    onInstalled() {},
  };
  await using lane = startLane({ personModel: "person.onnx", denoiseDir: "dfn3" }, { supply });
  assert.deepEqual([lane.personAvailable, lane.modelsFor("denoise")], [false, []]);
  // Both calls would reach the supply for a configured feature, one through `start` and one
  // through `ensure`. The empty list below shows that neither did.
  assert.deepEqual([lane.wants("person"), await lane.needs("denoise")], [false, false]);
  assert.deepEqual(fetched, []);
});

test("what a lane can't do is said before it is asked", async () => {
  await using lane = startLane();
  // Short questions are answered with null or false when the model can't be had, while the jobs
  // further down throw, because their caller expects a file.
  assert.equal(await lane.matte(new Uint8Array(4), 1, 1), null);
  assert.equal(await lane.portraitSource("key", "film.mp4"), false);
  const film = { path: "film.mp4" };
  const stretch = { ...film, out: "cut.webm", still: false, from: 0, to: 1, subject: false };
  // With `subject` false and `people` true, the job needs the person model. The second refusal
  // turns `people` off and names an object, which skips that check and reaches the one for
  // objects.
  const cutOut = { ...stretch, people: true, objects: null, output: "alpha" } as const;
  const refusals: [asked: Promise<unknown>, fault: RegExp][] = [
    [lane.cutOut(cutOut), /^Error: cutouts are not available on this computer$/],
    [
      lane.cutOut({ ...cutOut, people: false, objects: "0".repeat(32) }),
      /^Error: following chosen things is not available/,
    ],
    [
      lane.improveVideo({ ...film, out: "out.mp4", op: "upscale", from: 0, to: 1 }),
      /^Error: upscale is not available/,
    ],
    [
      lane.portraitFile({ ...film, out: "new.mp4", from: 0, to: 1, output: "depth" }),
      /^Error: portrait effects are not installed in this copy/,
    ],
  ];
  // They come in any order, and each has to be expected by then.
  await Promise.all(refusals.map(([asked, fault]) => assert.rejects(asked, fault)));

  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-vision-"));
  const visionHelper = join(temp.path, "vision");
  // An empty file will do, since the lane just looks whether the helper exists and this test never
  // runs it.
  await writeFile(visionHelper, "");
  const own = startLane({ visionHelper, subjectModel: join(temp.path, "lite.onnx") });
  // The subject model was not written, yet cutouts are available and nothing is left to fetch,
  // because the helper makes such mattes by itself.
  assert.deepEqual([own.cutoutAvailable, own.modelsFor("subject")], [true, []]);
});
