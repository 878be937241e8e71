import assert from "node:assert/strict";
import test from "node:test";
import { toolContext } from "../../../tests/kit-needs.ts";
import { startStore } from "../../../tests/site/model-store.ts";
import type { Feature } from "../../models/features.ts";
import { modelGate } from "./model-gate.ts";

const { signal } = new AbortController();
const ctx = toolContext();

const asked: [tool: string, args: Record<string, unknown>, features: Feature[]][] = [
  ["read_footage", {}, []],
  ["read_footage", { speech: true }, ["speech"]],
  ["clean_voice", { quality: "best" }, ["enhance"]],
  ["clean_voice", { cancel: true }, []],
  ["cut_out", {}, ["person"]],
  ["cut_out", { subject: true, objects: [] }, ["subject"]],
  ["cut_out", { objects: [1], people: true }, ["object", "person"]],
  ["find_frames", {}, ["clipText", "clipImage"]],
  ["improve_video", { mode: "frame_rate" }, ["interpolate"]],
  ["toString", {}, []],
];
for (const [tool, args, features] of asked) {
  test(`${tool} ${JSON.stringify(args)} waits for the models of ${features}`, async () => {
    await using made = await startStore();
    const needed: Feature[] = [];
    const { gate } = modelGate(made.open({ downloads: false }), {
      modelsFor(feature) {
        needed.push(feature);
        return ["whisper"];
      },
    });
    assert.equal(await gate(tool, args, signal), null); // nothing can be fetched
    assert.deepEqual(needed, features);
  });
}

const models = { modelsFor: () => ["whisper"] };

test("a call goes on when its model has come, and else gets a job to wait for", async () => {
  await using made = await startStore();
  const store = made.open();
  const { gate, jobs } = modelGate(store, models);
  const held = await gate("detect_beats", { waitSec: 0 }, signal);
  const { next, ...answer } = (held as { answer: Record<string, unknown> }).answer;
  const jobId = "model_whisper";
  const about = { status: "model_downloading", jobId, progress: 0, sizeMB: 1 };
  assert.deepEqual(answer, { ok: true, ...about });
  assert.match(String(next), /^detect_beats needs a model .* \(1 MB\); .* call detect_beats again/);
  assert.equal((await jobs.read(jobId, ctx)).status, "running");
  await jobs.settled(jobId, ctx, signal);
  assert.equal((await jobs.read(jobId, ctx)).status, "succeeded");
  assert.equal(await gate("detect_beats", {}, signal), null);

  await store.remove("whisper");
  made.host.faults.push({ after: 1000, comes: "silence" }); // it is taken up again
  const { waitSec } = (await gate("detect_beats", { waitSec: 30 }, signal)) as { waitSec: number };
  assert.ok(waitSec > 0 && waitSec < 30, String(waitSec));
  for (const id of ["model_", "model_whisper.other"]) {
    assert.equal((await jobs.read(id, ctx)).status, "not_found");
  }
});

test("a call hears why its model doesn't come", async () => {
  await using made = await startStore();
  const store = made.open();
  const { gate, jobs } = modelGate(store, models);
  made.host.faults.push("wrong bytes", "wrong bytes");
  const broken = await gate("detect_beats", {}, signal);
  const { answer, isError } = broken as { answer: { error: string }; isError: boolean };
  assert.match(answer.error, /^model_unavailable: .*: the download arrived damaged twice\. Tell/);
  assert.ok(isError);

  made.host.faults.push({ after: 1000, comes: "silence" });
  const waiting = gate("detect_beats", {}, signal);
  store.stopByCreator("whisper");
  assert.match(JSON.stringify(await waiting), /: the creator stopped the download\. Tell/);
  await jobs.settled("model_whisper", ctx, signal);
  assert.deepEqual(await jobs.read("model_whisper", ctx), {
    id: "model_whisper",
    kind: "model_download",
    status: "cancelled",
    error: "The model could not be downloaded: the creator stopped the download.",
  });
});
