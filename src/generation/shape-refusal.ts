/*
 * Finds arguments of generate_image and generate_video that contradict each other or that the
 * named model can't serve. Each check returns an error code with advice, or something falsy when
 * it has no objection, and the first objection becomes the receipt. Rules between arguments come
 * before those that need a model's spec, so a contradiction is reported whatever the model. Other
 * tools pass unchecked.
 */
import { asList, asText } from "../agents/runtimes/loosely.ts";
import type { Receipt } from "../agents/tool-server/tool-contract.ts";
import { connectedRefusal } from "./tavren-offer.ts";
import { imageAnimationFor, imageSupportsTransparency, videoModelSpec } from "./video-models.ts";

type Args = Record<string, unknown>;
/**
 * Falsy means no objection: undefined comes from an early return, false from a condition joined
 * with &&.
 */
type Refusal = [error: string, fix: string] | false | undefined;

/** Refuses arguments that don't go together, before they are paid for. */
export function shapeRefusal(tool: string, args: Args): Receipt | null {
  // The order decides which error is told when several apply: lastFrame alone together with task
  // edit gives last_frame_needs_first, not source_video_required.
  const refusal =
    (tool === "generate_video" &&
      (frameRefusal(args) || sourceRefusal(args) || soundRefusal(args))) ||
    (tool === "generate_image" && imageRefusal(args));
  if (!refusal) return null;
  const [error, fix] = refusal;
  return connectedRefusal(error, `${fix} Nothing was charged.`);
}

/**
 * Only undefined counts as left out; null, false and an empty text are given.
 */
const isGiven = (value: unknown) => value !== undefined;
const isFilled = (value: unknown) => asList(value).length > 0;

function frameRefusal(args: Args): Refusal {
  const { firstFrame, lastFrame, referenceImages, referenceVideos, referenceAudios } = args;
  if (!isGiven(firstFrame) && !isGiven(lastFrame)) return;
  if (!isGiven(firstFrame)) return ["last_frame_needs_first", "lastFrame needs firstFrame."];
  return (
    [referenceImages, referenceVideos, referenceAudios].some(isFilled) && [
      "frames_or_references",
      "firstFrame and lastFrame do not go with reference images, videos or audios: pass the frames or the references.",
    ]
  );
}

function sourceRefusal(args: Args): Refusal {
  const { video, task, firstFrame, lastFrame, referenceVideos, extend } = args;
  if (!isGiven(video) && !isGiven(task)) return;
  // Catches a video without a task as well as an unknown task. Past this point task is "edit" or
  // "extend", which the lookup in the model's spec below relies on.
  if (task !== "edit" && task !== "extend") {
    return ["video_task_invalid", "A video to work on needs task edit or extend."];
  }
  if (!isGiven(video)) {
    return [
      "source_video_required",
      `${task} needs video: the assetId or clipId of the video to work on (or its url).`,
    ];
  }
  // Reference images and audios aren't in this list, so they may go along with a source video.
  if (isGiven(firstFrame) || isGiven(lastFrame) || isFilled(referenceVideos)) {
    return [
      "video_task_invalid",
      `${task} takes the video as its source: leave firstFrame, lastFrame and referenceVideos out.`,
    ];
  }
  const modelId = asText(args.modelId);
  // Without a named model there is no spec to hold the task or the direction against.
  if (!modelId) return;
  const { [task]: span, directions = [] } = videoModelSpec(modelId);
  if (!span) {
    const does = task === "edit" ? "change an existing video" : "extend a video";
    return [
      "video_task_unsupported",
      `${modelId} does not ${does}: pass as modelId a model whose list_models entry has ${task}.`,
    ];
  }
  // With happywan, extend "both" passes and "left" is refused with the list "after, before, both".
  return (
    task === "extend" &&
    !directions.includes(asText(extend)) && [
      "video_task_invalid",
      `extend needs extend: ${directions.join(", ")}.`,
    ]
  );
}

function soundRefusal({ sound, modelId }: Args): Refusal {
  // Once a model is named, true and false are treated alike: either one needs a model whose sound
  // is "toggle".
  if (typeof sound !== "boolean" || !asText(modelId)) return;
  const spec = videoModelSpec(modelId);
  if (spec.sound === "toggle") return;
  // For minimax-h3 the parts join to "minimax-h3 always makes its clips with their own sound"; for
  // a model without sound, "always" falls away.
  const makes = `makes its clips ${spec.sound === "always" ? "with their own" : "without"} sound`;
  return [
    "sound_unsupported",
    `${modelId} ${spec.sound === "always" ? "always " : ""}${makes}; it has no sound switch. Leave sound out, or pass as modelId a model whose list_models entry says sound is optional.`,
  ];
}

function imageRefusal({ animation, transparentBackground, modelId }: Args): Refusal {
  if (isGiven(animation)) {
    if (transparentBackground === true) {
      return [
        "animation_or_transparent",
        "An animated GIF has no transparent background: leave transparentBackground out, or leave animation out.",
      ];
    }
    // A missing modelId is refused here too, as the default image model. Transparency below
    // differs: it is only checked against a model that is named.
    if (!imageAnimationFor(modelId)) {
      return [
        "animation_unsupported",
        `${asText(modelId) || "The default image model"} does not make an animated GIF: pass modelId gpt-image-2-6 (the model whose list_models entry has animation), or leave animation out.`,
      ];
    }
  }
  return (
    transparentBackground === true &&
    asText(modelId) !== "" &&
    !imageSupportsTransparency(modelId) && [
      "transparent_background_unsupported",
      `${modelId} does not make a transparent background: pass as modelId a model whose list_models entry has transparentBackground, or leave transparentBackground out.`,
    ]
  );
}
