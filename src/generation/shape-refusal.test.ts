/*
 * Runs shapeRefusal over two tables: calls it must refuse, with the error code and a pattern for
 * the advice, and calls it must let through with null. Each row becomes a test of its own, named
 * after its tool and arguments. Rows with a modelId also lean on what video-models.ts says of that
 * model, so a change there can fail them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { shapeRefusal } from "./shape-refusal.ts";

const [image, video] = ["generate_image", "generate_video"];
const firstFrame = { image: "a.png" };
const source = { assetId: "a1" };
/**
 * Most patterns pin only the telling part of the advice. The one for happywan covers the whole
 * text, with the directions in their order and the closing sentence that shapeRefusal adds.
 */
const refused: [tool: string, args: Record<string, unknown>, error: string, fix: RegExp][] = [
  [video, { lastFrame: firstFrame }, "last_frame_needs_first", /^lastFrame needs/],
  [video, { firstFrame, referenceVideos: ["b.mp4"] }, "frames_or_references", /do not go with/],
  [video, { video: source }, "video_task_invalid", /needs task edit or extend/],
  [video, { task: "edit" }, "source_video_required", /^edit needs video/],
  [video, { video: source, task: "edit", firstFrame }, "video_task_invalid", /leave firstFrame/],
  [
    video,
    { video: source, task: "edit", modelId: "seedance" },
    "video_task_unsupported",
    /^seedance does not change an existing video: .* has edit\. Nothing/,
  ],
  [
    video,
    { video: source, task: "extend", modelId: "happywan", extend: "left" },
    "video_task_invalid",
    /^extend needs extend: after, before, both\. Nothing was charged\.$/,
  ],
  [
    video,
    { sound: false, modelId: "minimax-h3" },
    "sound_unsupported",
    /^minimax-h3 always makes its clips with their own sound; it has no/,
  ],
  [image, { animation: {}, transparentBackground: true }, "animation_or_transparent", /leave/],
  [image, { animation: {} }, "animation_unsupported", /^The default image model does not/],
  [
    image,
    { transparentBackground: true, modelId: "nano" },
    "transparent_background_unsupported",
    /^nano does not/,
  ],
];
for (const [tool, args, error, fix] of refused) {
  test(`refused: ${tool} ${JSON.stringify(args)}`, () => {
    // The optional steps let a call that wasn't refused fail on the comparison of codes, not on
    // reading a property of null.
    const answer = shapeRefusal(tool, args)?.answer as { error: string; fix: string };
    assert.equal(answer?.error, error);
    assert.match(answer.fix, fix);
  });
}

/**
 * These sit just inside the rules: an empty reference list beside frames counts as left out,
 * extend without a modelId has no model to be checked against, and lip_sync may carry a task
 * because only the two generate tools are looked at.
 */
const taken: [tool: string, args: Record<string, unknown>][] = [
  [video, { firstFrame, lastFrame: firstFrame, referenceImages: [] }],
  [video, { video: source, task: "extend" }],
  [video, { video: source, task: "extend", modelId: "happywan", extend: "both" }],
  [video, { sound: false, modelId: "seedance" }],
  [image, { animation: {}, modelId: "gpt-image-2-6" }],
  ["lip_sync", { task: "edit" }],
];
for (const [tool, args] of taken) {
  test(`taken: ${tool} ${JSON.stringify(args)}`, () =>
    assert.equal(shapeRefusal(tool, args), null));
}
