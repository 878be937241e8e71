/*
 * Checks how a model id shows whose it is, which ids are passed on to the site, and how a model
 * list gets the creator's picks as its defaults.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { forTavren, markAgentDefaults, ownParts } from "./picks.ts";

/**
 * An empty agent name, as in "agent::x", makes the id nobody's.
 */
const values: [value: unknown, parts: object | null][] = [
  ["agent:codex", { agent: "codex" }],
  ["agent:codex:gpt-image-2", { agent: "codex", model: "gpt-image-2" }],
  ["agent::x", null],
  ["seedance", null],
  [undefined, null],
];
for (const [value, parts] of values) {
  test(`whose '${value}' is`, () => assert.deepEqual(ownParts(value), parts));
}

test("the site only hears of its own models", () => {
  const sent = ["dreamina:v5", "agent:codex", "local:qwen3-tts", "seedance", "dreamina:"].filter(
    (modelId) => "modelId" in forTavren({ modelId }),
  );
  // "dreamina:" has no model after its prefix, so it is kept like a plain id.
  assert.deepEqual(sent, ["seedance", "dreamina:"]);
});

test("the creator's picks are the defaults of a list that has them", () => {
  const models = [
    { id: "a", kind: "image", default: true },
    { id: "b", kind: "image" },
    { id: "c", kind: "video", default: true },
    { id: "d", kind: "audio", default: true },
  ];
  // "a" is an image model, so as a video pick it matches nothing and "c" stays the default. The
  // strict comparison also wants the `default` key gone from "a", not set to false.
  const picks = { imageModelId: "b", videoModelId: "a" };
  assert.deepEqual(markAgentDefaults(models, picks), [
    { id: "a", kind: "image" },
    { id: "b", kind: "image", default: true },
    { id: "c", kind: "video", default: true },
    { id: "d", kind: "audio", default: true },
  ]);
});
