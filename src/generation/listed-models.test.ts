/*
 * Feeds listedModels a made-up answer of the site together with a made-up account and picks, then
 * reads the receipt that comes out. The tests cover the entries and defaults that are added, the
 * notes on who makes what, and answers that have to pass through unchanged.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { textResult } from "../agents/tool-server/json-rpc.ts";
import { receiptOf } from "../agents/tool-server/receipts.ts";
import type { DreaminaKind, DreaminaModel } from "../core/answers/dreamina.ts";
import type { GenerationNeeds } from "./generation-needs.ts";
import { listedModels } from "./listed-models.ts";

/**
 * There are four of these, and the account's entries come after them, so the tests find the first
 * of those at index 4.
 */
const SITE_MODELS = [
  { id: "seedream", kind: "image", default: true },
  { id: "seedance", kind: "video", default: true },
  { id: "speech-2.8-hd", kind: "audio", default: true },
  { id: "speech-2.6-hd", kind: "audio" },
];
const basic = { modes: [], ratios: [], resolutions: [] };
const MODELS: Record<DreaminaKind, DreaminaModel[]> = {
  image: [
    { ...basic, id: "v5", name: "Image 5", ratios: ["1:1", "9:16"], textMax: 800, vip: true },
  ],
  video: [{ ...basic, id: "s2", name: "Video 2", durations: { min: 4, max: 12 } }],
  audio: [
    { ...basic, id: "tts", name: "Voice", audio: "speech", textMax: 300 },
    { ...basic, id: "tune", name: "Tune", audio: "music", durations: { min: 30, max: 120 } },
  ],
};

type Picks = ReturnType<GenerationNeeds["models"]>;
type More = { kind?: string; status?: "connected" | "signed-out"; vip?: boolean };

/**
 * Without vip the account has no such field at all, which means that membership is unknown, not
 * that there is none.
 */
async function list(picks: Picks, { kind, status = "connected", vip }: More = {}) {
  const dreamina = {
    state: async () => ({
      status,
      region: "global",
      account: { ...(vip !== undefined && { vip }) },
    }),
    models: async (kind: DreaminaKind) => MODELS[kind],
  } as unknown as GenerationNeeds["dreamina"];
  const answer = textResult(
    1,
    JSON.stringify({ ok: true, data: { models: SITE_MODELS, more: 1 } }),
  );
  const told = await listedModels({ models: () => picks, dreamina }, answer, { kind });
  const data = receiptOf(told)?.data as Record<string, never> & {
    models: Record<string, unknown>[];
  };
  const defaults = data.models.filter((one) => one.default).map(({ id }) => id);
  return { data, defaults, ids: data.models.map(({ id }) => id) };
}

test("a list of models has those of the creator's account, and their picks as defaults", async () => {
  const picks = { imageModelId: "dreamina:v5", speechModelId: "speech-2.6-hd" };
  const { data, defaults, ids } = await list(picks, { kind: "all" });
  assert.deepEqual(ids.slice(4), ["dreamina:v5", "dreamina:s2", "dreamina:tts", "dreamina:tune"]);
  // In the order of the list: video has no pick and keeps the site's default, while speech and
  // pictures have lost theirs to the creator's picks.
  assert.deepEqual(defaults, ["seedance", "speech-2.6-hd", "dreamina:v5"]);
  const { note, ...image } = data.models[4] ?? {};
  // The empty resolutions and the missing durations leave no field behind. membersOnly is there
  // because nothing says that the account is a member.
  assert.deepEqual(image, {
    id: "dreamina:v5",
    name: "Image 5",
    kind: "image",
    aspectRatios: ["1:1", "9:16"],
    promptMax: 800,
    membersOnly: true,
    default: true,
  });
  // The end is anchored: with membership unknown, no sentence about members may follow.
  assert.match(String(note), /pass this id as modelId; .* Tavren charges nothing\.$/);
  assert.match(String(data.models[7]?.note), /used by generate_audio only when/);
  assert.match(
    String(Object(data.madeOnOwnAccount).image),
    /^The creator set pictures .* Dreamina account with the model Image 5: .*, with aspect ratios 1:1, 9:16, prompts up to 800 characters, and/,
  );
  // Now the account is known not to be a member, and the note says so.
  const member = await list({}, { kind: "image", vip: false });
  assert.match(
    String(member.data.models[4]?.note),
    / For Dreamina members only, and their account/,
  );
});

test("an agent is told who else makes what, and which voice speaks", async () => {
  const picks = { imageModelId: "agent:codex", speechVoiceId: "elevenlabs:ada" };
  const { data, ids } = await list(picks, { status: "signed-out" });
  // Signed out, the account adds nothing to the site's four, whereas the note about the agent
  // doesn't depend on it.
  assert.equal(ids.length, 4);
  const { image, ...others } = Object(data.madeByAgent);
  assert.match(image, /^The creator set pictures to be made by the codex agent's .* GPT Image 2: /);
  assert.deepEqual(others, {});
  assert.equal("defaultSpeechVoice" in data, false); // the usual model has no such voice
  const spoken = { ...picks, speechModelId: "elevenlabs-v4" };
  assert.equal((await list(spoken)).data.defaultSpeechVoice, "elevenlabs:ada");
  // A list of video models has no use for a voice, so the same picks give none.
  assert.equal("defaultSpeechVoice" in (await list(spoken, { kind: "video" })).data, false);

  // "tune" makes music. Picked for speech as well, it gets a note for music only.
  const sounds = { speechModelId: "dreamina:tune", musicModelId: "dreamina:tune" };
  const { music, ...wrong } = Object((await list(sounds)).data.madeOnOwnAccount);
  assert.match(music, /the model Tune: generate_audio uses it, 30–120 s long, and/);
  assert.deepEqual(wrong, {});
  // Signed out, the model can't be looked up: the note falls back on its id, s2, and leaves out
  // its lengths.
  const away = await list({ videoModelId: "dreamina:s2" }, { status: "signed-out" });
  assert.match(
    Object(away.data.madeOnOwnAccount).video,
    /model s2: generate_video .* uses it, and/,
  );
});

test("what isn't a list of models is handed on as it is", async () => {
  // One text is no receipt, the other a receipt without models. Both have to come back as the very
  // same object.
  for (const text of ["the site is busy", '{"ok":true,"data":{}}']) {
    const answer = textResult(1, text);
    assert.equal(await listedModels({ models: () => ({}) }, answer, {}), answer);
  }
});
