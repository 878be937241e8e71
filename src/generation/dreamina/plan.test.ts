/*
 * Checks the planner with a table of calls, each against a model that differs from a plain one
 * only where the case needs it. Results are compared in part, so a case names just the fields it
 * is about. The last test covers the rounding of sizes and lengths directly.
 */
import assert from "node:assert/strict";
import test from "node:test";
import type { DreaminaModel } from "../../core/answers/dreamina.ts";
import { imageResolution, plan, seconds } from "./plan.ts";

/**
 * The empty `modes` rules no mode out, so a case meets that check only when it lists some.
 */
const model = (more: Partial<DreaminaModel> = {}): DreaminaModel => ({
  id: "m1",
  name: "Model",
  modes: [],
  ratios: ["16:9", "9:16", "1:1"],
  resolutions: [],
  ...more,
});
/**
 * One reference at most, so a first frame fits and a first with a last is one too many.
 */
const frames = {
  references: { first_last_frame: { min: 1, max: 1, kinds: { image: { min: 1, max: 1 } } } },
};
const both = { firstFrame: { image: " a.png " }, lastFrame: { assetId: "x" } };
const sized = { resolutions: ["1K", "2K", "4K"] };

type Case = [
  what: string,
  kind: "image" | "video",
  args: object,
  more: Partial<DreaminaModel>,
  expected: object,
];
/**
 * In the first case the long edge of 1012 is nearest to 1K, which is 1024 pixels. In the case of
 * 7.5 seconds, the steps from 5 give 5 + round(0.5) × 5 = 10, and the least count of 2 replaces
 * the usual 1.
 */
const cases: Case[] = [
  [
    "a size in pixels",
    "image",
    { size: "1000 × 1012" },
    sized,
    {
      mode: "t2i",
      ratio: "1:1",
      flags: "--model m1 --ratio 1:1 --resolution 1K --count 1".split(" "),
    },
  ],
  [
    "a shape written widely",
    "video",
    { aspectRatio: " 21 : 9 " },
    { ratios: [] },
    { mode: "t2v", ratio: "21:9" },
  ],
  [
    "a shape that it doesn't make",
    "video",
    { aspectRatio: "21:9" },
    {},
    { shape: { asked: "21:9", can: ["16:9", "9:16", "1:1"] } },
  ],
  [
    "two frames, which have their own shape",
    "video",
    { ...both, aspectRatio: "16:9" },
    {},
    { mode: "first_last_frame", flags: ["--model", "m1", "--count", "1"] },
  ],
  [
    "a length between two",
    "video",
    { durationSec: 7.5 },
    { durations: { min: 5, max: 10, step: 5 }, counts: { min: 2, max: 4 } },
    { flags: "--model m1 --duration 10 --count 2".split(" ") },
  ],
  [
    "a frame of a film",
    "video",
    { firstFrame: { assetId: "x", sourceSec: 2 } },
    {},
    { refusal: { error: "frame_unsupported" } },
  ],
  [
    "a last frame that it doesn't take",
    "video",
    both,
    frames,
    {
      refusal: {
        error: "references_unsupported",
        fix: "Model on the creator's Dreamina account opens a video on a first frame but takes no last frame: leave lastFrame out. Call generate_video again within that, or tell the creator they can pick another model in the model panel. Nothing was charged.",
      },
    },
  ],
  [
    "a last frame alone",
    "video",
    { lastFrame: both.lastFrame },
    {},
    { refusal: { error: "last_frame_needs_first" } },
  ],
  [
    "a long prompt",
    "image",
    { prompt: "  12345 ", referenceImages: ["a", 7, " "] },
    { textMax: 4 },
    { refusal: { error: "prompt_too_long" } },
  ],
  [
    "references where it takes none",
    "image",
    { referenceImages: ["a"] },
    { modes: ["t2i"] },
    {
      refusal: {
        error: "mode_unsupported",
        fix: "Model on the creator's Dreamina account does not make a picture from reference images; it makes a picture from a prompt alone. Call generate_image again with only what it takes, or tell the creator they can pick another model in the model panel. Nothing was charged.",
      },
    },
  ],
];
for (const [what, kind, args, more, expected] of cases) {
  test(`the creator's account is asked for ${what}`, () => {
    const planned = plan(kind, args as Record<string, unknown>, model(more), "Dreamina");
    assert.partialDeepStrictEqual(planned, expected);
  });
}

test("what can't be made exactly comes as near to it as the model can", () => {
  // Nearness goes by proportion: 1448 lies just under the middle of 1024 and 2048, which is about
  // 1448.15, so it gives 1K. Without an edge the answer is 2K.
  const edges = [1500, 3000, 1448, undefined];
  assert.deepEqual(
    edges.map((edge) => imageResolution(model(sized), edge)),
    ["2K", "4K", "1K", "2K"],
  );
  // There is no step here, so 7.6 rounds to 8; no length gives the default of 5, and 20 is held to
  // 15.
  const durations = { min: 4, max: 15 };
  assert.deepEqual(
    [7.6, undefined, 20].map((asked) => seconds(model({ durations }), asked)),
    [8, 5, 15],
  );
});
