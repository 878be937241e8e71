/*
 * Turns the loosely typed arguments of a generation call into a mode, command flags and a list of
 * references for one model. `plan` first settles the mode from the arguments alone, then holds it
 * against the model's modes, prompt length and reference limits, and only then picks shape,
 * resolution and length. What can't be made comes back as a refusal or a shape mismatch, not as an
 * exception. Resolution and length are fitted to what the model offers instead. Speech and music
 * have short planners of their own that share the flag and length helpers.
 */
import { asList, asText } from "../../agents/runtimes/loosely.ts";
import type { DreaminaKind, DreaminaModel } from "../../core/answers/dreamina.ts";
import { isRecord } from "../../core/payloads/fields.ts";
import { ratioOfSize, ratioValue, sameShape } from "../shapes.ts";
import type { DreaminaPlan } from "./operations.ts";
import { referenceFault, textOfMode } from "./reference-faults.ts";

const DEFAULT_SECONDS = 5;
const MUSIC_SECONDS = 60;
/**
 * Takes "1000x1012", "1000 * 1012" and "1000 × 1012" alike.
 */
const SIZE = /^\s*(\d+)\s*[xX×*]\s*(\d+)\s*$/;

type Args = Record<string, unknown>;

/** A reference as the call names it. Where it is isn't known yet. */
export type PlannedReference = { field: string; ref: string; kind: DreaminaKind };
/** `ratio` is the shape that was asked for. */
export type MediaPlan = DreaminaPlan & { refs: PlannedReference[]; ratio?: string };
export type PlanRefusal = { refusal: { error: string; fix: string } };
/** The model makes other shapes than the one asked for. */
export type ShapeMismatch = { shape: { asked: string; can: string[] } };
type Asked = Pick<MediaPlan, "mode" | "refs">;

/**
 * Adds the closing sentence itself, so `fix` must not end with it. The refusals in `plan` that use
 * `within` are built by hand because that text already has it.
 */
const refuse = (error: string, fix: string): PlanRefusal => ({
  refusal: { error, fix: `${fix} Nothing was charged.` },
});

/** How a model would make what a call asks for, or why it can't. */
export function plan(
  kind: "image" | "video",
  args: Args,
  model: DreaminaModel,
  maker = "Jimeng",
): MediaPlan | PlanRefusal | ShapeMismatch {
  const account = `${model.name} on the creator's ${maker} account`;
  const tool = `generate_${kind}`;
  const asked = kind === "image" ? askedPicture(args, account) : askedVideo(args, account, maker);
  if ("refusal" in asked) return asked;
  const { mode, refs } = asked;

  const within =
    "or tell the creator they can pick another model in the model panel. Nothing was charged.";
  // A model that lists no modes is not held to any.
  if (model.modes.length > 0 && !model.modes.includes(mode)) {
    const makes = model.modes.map(textOfMode).join("; ");
    const fix = `${account} does not make ${textOfMode(mode)}; it makes ${makes}. Call ${tool} again with only what it takes, ${within}`;
    return { refusal: { error: "mode_unsupported", fix } };
  }
  // Counted after trimming, so "  12345 " has a length of 5.
  const { length } = asText(args.prompt).trim();
  const { textMax } = model;
  if (textMax && length > textMax) {
    return refuse(
      "prompt_too_long",
      `${account} takes a prompt of at most ${textMax} characters; this one has ${length}. Shorten it and call ${tool} again.`,
    );
  }
  // Without limits for this mode the references go through unchecked.
  const limits = model.references?.[mode];
  const fault = limits && referenceFault(account, mode, limits, refs);
  if (fault) {
    const fix = `${fault} Call ${tool} again within that, ${within}`;
    return { refusal: { error: "references_unsupported", fix } };
  }

  // A first frame has a shape of its own.
  const shape = mode === "first_last_frame" ? null : shapeOf(kind, args);
  // Entries that don't read as a ratio can't be compared, so they neither match nor appear in a
  // mismatch.
  const can = model.ratios.filter((ratio) => ratioValue(ratio) !== null);
  // The model's own spelling of the matching shape is used. If it lists no readable shapes, the
  // asked one is passed on as it is. Null means that no shape was asked for, undefined that none
  // fits.
  const ratio = shape && (can.length > 0 ? fittingRatio(can, shape.ratio) : shape.ratio);
  if (shape && !ratio) return { shape: { asked: shape.ratio, can } };
  const resolution =
    kind === "image" ? imageResolution(model, shape?.longEdge) : videoResolution(model, args);
  const duration = kind === "video" ? seconds(model, args.durationSec) : null;
  // Settings that came out null or undefined leave their flag out. The count is the fewest the
  // model makes, and at least 1.
  const flags = [
    ...["--model", model.id],
    ...flag("--ratio", ratio),
    ...flag("--resolution", resolution),
    ...flag("--duration", duration),
    ...flag("--count", Math.max(1, model.counts?.min ?? 1)),
  ];
  return { mode, flags, refs, ...(ratio && { ratio }) };
}

const flag = (name: string, value: string | number | null | undefined) =>
  value === null || value === undefined ? [] : [name, String(value)];

const fittingRatio = (can: string[], asked: string) =>
  can.find((ratio) => sameShape(ratioValue(asked) ?? 0, ratio));

function askedPicture(args: Args, account: string): Asked | PlanRefusal {
  // Being present is enough for a refusal, even with the value false; transparentBackground below
  // is refused only when it is true.
  if ("animation" in args) {
    const fix = `${account} does not make an animated GIF: leave animation out.`;
    return refuse("animation_unsupported", fix);
  }
  if (args.transparentBackground === true) {
    const fix = `${account} does not make a transparent background: leave transparentBackground out.`;
    return refuse("transparent_background_unsupported", fix);
  }
  if ("sourceFrame" in args) {
    const fix = `${account} does not take sourceFrame: save that frame as an image file and pass its path in referenceImages.`;
    return refuse("source_frame_unsupported", fix);
  }
  const refs = refsOf(args, "referenceImages", "image");
  return { mode: refs.length > 0 ? "i2i" : "t2i", refs };
}

function askedVideo(args: Args, account: string, maker: string): Asked | PlanRefusal {
  if ("video" in args || "task" in args) {
    const fix = `${account} cannot change or extend an existing video: pass as modelId a Tavren model whose list_models entry has edit or extend.`;
    return refuse("video_task_unsupported", fix);
  }
  if ("sound" in args) {
    const fix = `${account} has no switch for whether the clip has its own sound: leave sound out.`;
    return refuse("sound_unsupported", fix);
  }
  const first = frameOf(args, "firstFrame");
  const last = frameOf(args, "lastFrame");
  // This must come before the checks on `first` and `last` below, which would take the word
  // "unusable" for a frame.
  if (first === "unusable" || last === "unusable") {
    const name = first === "unusable" ? "firstFrame" : "lastFrame";
    const fix = `${account} takes a frame only as a picture: pass ${name} as image (a file on this computer or an https URL) or as the assetId of a picture in the project. A frame of a video or of the timeline does not go to ${maker}: save it as a picture first.`;
    return refuse("frame_unsupported", fix);
  }
  const refs = [
    ...refsOf(args, "referenceImages", "image"),
    ...refsOf(args, "referenceVideos", "video"),
    ...refsOf(args, "referenceAudios", "audio"),
  ];
  // Tested before the mix with references, so a lone last frame is refused for the missing first
  // one even when references came along.
  if (last && !first) return refuse("last_frame_needs_first", "lastFrame needs firstFrame.");
  if (first && refs.length > 0) {
    const fix =
      "firstFrame and lastFrame do not go with reference images, videos or audios: pass the frames or the references.";
    return refuse("frames_or_references", fix);
  }
  // The first frame stays ahead of the last; the list has no other sign of which is which than
  // `field`.
  if (first) return { mode: "first_last_frame", refs: last ? [first, last] : [first] };
  return { mode: refs.length > 0 ? "m2v" : "t2v", refs };
}

/**
 * Null means that no frame was given, "unusable" that one was given but isn't a still picture. An
 * image wins over an assetId when both are there.
 */
function frameOf(args: Args, name: string): PlannedReference | "unusable" | null {
  const frame = args[name] ?? null;
  if (frame === null) return null;
  const { image, assetId, ...more } = isRecord(frame) ? frame : {};
  const [picture, asset] = [image, assetId].map((ref) => asText(ref).trim());
  if (picture) return { field: `${name}.image`, ref: picture, kind: "image" };
  // With sourceSec or frame beside it, the asset is a moment of a film and not a picture: {
  // assetId: "x", sourceSec: 2 } is unusable.
  const isPicture = asset && !("sourceSec" in more) && !("frame" in more);
  return isPicture ? { field: `${name}.assetId`, ref: asset, kind: "image" } : "unusable";
}

function refsOf(args: Args, field: string, kind: DreaminaKind): PlannedReference[] {
  const refs = asList(args[field]).map((ref) => asText(ref).trim());
  // Blank entries are dropped, so a list of only spaces counts as no references and doesn't change
  // the mode.
  return refs.filter(Boolean).map((ref) => ({ field, ref, kind }));
}

function shapeOf(kind: "image" | "video", args: Args) {
  const text = asText(kind === "image" ? args.size : args.aspectRatio).trim();
  // Text that isn't a size leaves both at 0, which the next check turns away.
  const [width = 0, height = 0] = (SIZE.exec(text) ?? []).slice(1).map(Number);
  if (kind === "image" && width > 0 && height > 0) {
    return { ratio: ratioOfSize(width, height), longEdge: Math.max(width, height) };
  }
  // Null means no shape to keep to, so no ratio flag is sent. A readable one loses its spaces: "
  // 21 : 9 " becomes "21:9".
  return ratioValue(text) === null ? null : { ratio: text.replaceAll(/\s/g, "") };
}

/** The pixels of "2K" and "1080p". */
function edgeOf(resolution: string): number | null {
  // "2K" gives 2 × 1024 = 2048 and "1080p" gives 1080; other names give null.
  const [, thousands, lines] = /^\s*(?:(\d+(?:\.\d+)?)\s*k|(\d+)\s*p)\s*$/i.exec(resolution) ?? [];
  return thousands ? Number(thousands) * 1024 : lines ? Number(lines) : null;
}

/** The one nearest to the size that was asked for. */
export function imageResolution({ resolutions }: DreaminaModel, longEdge?: number): string | null {
  const sized = resolutions.flatMap((name) => {
    const edge = edgeOf(name);
    // The logarithm compares by proportion, so half the size is as far off as double. For 1500,
    // 2048 (0.31) is nearer than 1024 (0.38), though in pixels 1024 is.
    return edge && longEdge ? [{ name, distance: Math.abs(Math.log(edge / longEdge)) }] : [];
  });
  const [nearest] = sized.toSorted((a, b) => a.distance - b.distance);
  const usual = resolutions.find((name) => name.toLowerCase() === "2k");
  // With no size asked for, or no readable name, nothing was ranked: then 2K if the model has it,
  // else its first resolution.
  return nearest?.name ?? usual ?? resolutions[0] ?? null;
}

function videoResolution({ resolutions }: DreaminaModel, args: Args): string | null {
  const asked = asText(args.resolution).toLowerCase();
  // A resolution that the model doesn't list gives way to its first one.
  return resolutions.find((name) => name.toLowerCase() === asked) ?? resolutions[0] ?? null;
}

/** A length that the model makes; null when it doesn't take any. */
export function seconds(
  { durations }: DreaminaModel,
  asked: unknown,
  fallback = DEFAULT_SECONDS,
): number | null {
  if (!durations) return null;
  const { min, max, step } = durations;
  // Text, zero, negative and infinite lengths count as not given and take the fallback.
  const isGiven = typeof asked === "number" && Number.isFinite(asked) && asked > 0;
  const wanted = isGiven ? asked : fallback;
  // Steps are counted from `min`, not from zero. With min 5 and step 5, a wish for 2 gives 5 +
  // round(-0.6) × 5 = 0, which the limits below bring back to 5.
  const made = step ? min + Math.round((wanted - min) / step) * step : Math.round(wanted);
  return Math.min(Math.max(made, min), max);
}

/** One take of spoken text. */
export function speechPlan({ id, modes }: DreaminaModel, voiceId?: string): DreaminaPlan {
  // The scenario is sent only to models that list it among their modes.
  const scenario = modes.includes("text-reading") ? "text-reading" : null;
  const flags = ["--model", id, ...flag("--voice-id", voiceId), ...flag("--scenario", scenario)];
  return { mode: "tts", flags };
}

export function musicPlan(
  model: DreaminaModel,
  askedSeconds: unknown,
): { plan: DreaminaPlan; seconds: number | null } {
  // The length is returned beside the flags, since it may differ from the one asked for; null
  // means the model takes none and no flag is sent.
  const length = seconds(model, askedSeconds, MUSIC_SECONDS);
  const flags = ["--model", model.id, ...flag("--duration", length)];
  return { plan: { mode: "music", flags }, seconds: length };
}
