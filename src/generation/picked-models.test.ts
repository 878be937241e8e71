/*
 * Checks how the creator's picks fill in a call that names no model: pickedModel for pictures and
 * videos, tavrenSpeechModel for speech. The needs are small stubs cast to the full type, holding
 * just what these functions read. A null result means that the call stays as it was.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { GenerationNeeds } from "./generation-needs.ts";
import { pickedModel, tavrenSpeechModel } from "./picked-models.ts";

type Args = Record<string, unknown>;

/**
 * The address ends with the kind, so asking for video models fails. That stands for a site out of
 * reach, and no pick can be confirmed.
 */
const site = async (url: string) => {
  if (url.endsWith("video")) throw new Error("offline");
  return Response.json({ models: [{ id: "seedream", kind: "image" }, { id: "seedance" }] });
};
/**
 * undefined stands for a null result, through the `?.` below. "gone" isn't in the site's list,
 * "agent:codex" isn't the site's model, and lip_sync takes no picture pick.
 */
const pictures: [tool: string, pick: string, args: Args, modelId: unknown][] = [
  ["generate_image", "seedream", {}, "seedream"],
  ["generate_image", "seedream", { modelId: "other" }, undefined],
  ["generate_image", "gone", {}, undefined],
  ["generate_image", "agent:codex", {}, undefined],
  ["generate_video", "seedance", {}, undefined],
  ["lip_sync", "seedream", {}, undefined],
];
for (const [tool, pick, args, modelId] of pictures) {
  test(`${tool} ${JSON.stringify(args)} with the pick ${pick}`, async () => {
    const models = () => ({ imageModelId: pick, videoModelId: pick });
    const signal = AbortSignal.timeout(10_000);
    const needs = { models, site, origin: "http://site" } as unknown as GenerationNeeds;
    assert.equal((await pickedModel(needs, tool, args, signal))?.modelId, modelId);
  });
}

test("a site that keeps silent holds up no picture", async ({ mock }) => {
  // The list's time limit is thus already aborted when it joins the caller's signal, which itself
  // stays open.
  mock.method(AbortSignal, "timeout", () => AbortSignal.abort()); // it is over at once
  const silent = async (_url: string, { signal }: { signal: AbortSignal }) => {
    signal.throwIfAborted();
    // Without a time limit on the request, this promise would hold the call for good.
    return new Promise(() => {});
  };
  const models = () => ({ imageModelId: "seedream" });
  const needs = { models, site: silent, origin: "" } as unknown as GenerationNeeds;
  const { signal } = new AbortController();
  assert.equal(await pickedModel(needs, "generate_image", {}, signal), null);
});

/**
 * The model and the voice are judged apart. The first voice doesn't go with its model and is left
 * out. A voiceId of 7 counts as named and is kept. A model named by the call beats the pick, yet
 * still gets the picked voice "ben".
 */
const speech: [model: string, voice: string, args: Args, spoken: Args | null][] = [
  ["speech-02-hd", "elevenlabs:ada", {}, { modelId: "speech-02-hd" }],
  ["elevenlabs-v4", "elevenlabs:ada", {}, { modelId: "elevenlabs-v4", voiceId: "elevenlabs:ada" }],
  ["elevenlabs-v4", "elevenlabs:ada", { voiceId: 7 }, { modelId: "elevenlabs-v4", voiceId: 7 }],
  [
    "elevenlabs-v4",
    "ben",
    { modelId: "speech-2.8-hd" },
    { modelId: "speech-2.8-hd", voiceId: "ben" },
  ],
  ["dreamina:tts", "ben", {}, null],
  ["other", "elevenlabs:ada", {}, null],
];
for (const [speechModelId, speechVoiceId, args, spoken] of speech) {
  test(`speech ${JSON.stringify(args)} with ${speechModelId} and ${speechVoiceId}`, () => {
    const models = () => ({ speechModelId, speechVoiceId });
    assert.deepEqual(tavrenSpeechModel({ models }, args), spoken);
  });
}
