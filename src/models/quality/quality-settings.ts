/*
 * Turns a loosely typed wish into checked numbers for one mode, and names the copy by them. A
 * wrong value throws an error whose message starts with a short code, while a value that may be
 * left out stays out of the result. The caller has to fill in such a gap before it asks for a name
 * that shows the value.
 */
import { MAX_FPS, NOISE_RANGE, SLOWDOWN_RANGE, UPSCALE_SIZES } from "../runtime/quality/limits.ts";
import { madeName } from "./made-name.ts";

/**
 * The type below is made from this list, so a new mode doesn't compile until it has an operation
 * too.
 */
export const QUALITY_MODES = ["denoise", "upscale", "slow_motion", "frame_rate"] as const;
export type QualityMode = (typeof QUALITY_MODES)[number];

/** What the lane does for each. */
export const OP_OF = {
  denoise: "denoise",
  upscale: "upscale",
  slow_motion: "frames",
  frame_rate: "frames",
} as const satisfies Record<QualityMode, string>;

export type QualitySettings = { noise?: number; size?: number; slowdown?: number; fps?: number };

const USUAL_SLOWDOWN = 2;
/**
 * Holds for slow motion only and stands in for the lower end of the shared range; a change of
 * frame rate passes a slowdown of 1.
 */
const LEAST_SLOWDOWN = 1.5;
/** Rates are rounded: one that is higher by less is the same. */
const SAME_FPS = 0.01;

/** What a creator or an agent asks of a mode, checked and filled up; `fps` is the source's rate. */
export function qualitySettings(
  mode: QualityMode,
  asked: Record<string, unknown>,
  fps: number,
): QualitySettings {
  // Text, NaN and infinity count as not given, so they lead to a default or to "needed" errors,
  // not to range errors.
  const given = (name: string) => {
    const value = asked[name];
    return typeof value === "number" && Number.isFinite(value) ? value : undefined;
  };
  const isWithin = (value: number, least: number, most: number) => value >= least && value <= most;
  if (mode === "denoise") {
    const [least, most] = NOISE_RANGE;
    const strength = given("strength");
    if (strength === undefined) return {};
    // Checked before rounding: with a range of 5–55, 55.4 is refused although it would round to
    // 55.
    if (!isWithin(strength, least, most)) {
      throw new Error(`bad_strength: strength is ${least}–${most}`);
    }
    return { noise: Math.round(strength) };
  }
  if (mode === "upscale") {
    const size = given("size");
    if (size === undefined) return {};
    if (!UPSCALE_SIZES.some((one) => one === size)) {
      throw new Error(
        `bad_size: size is one of ${UPSCALE_SIZES.join(", ")}, the shorter side of the result`,
      );
    }
    return { size };
  }
  const rate = given("fps");
  if (rate !== undefined && !isWithin(rate, 1, MAX_FPS)) {
    throw new Error(`bad_fps: fps is 1–${MAX_FPS}`);
  }
  if (mode === "frame_rate") {
    if (rate === undefined) {
      throw new Error(
        "fps_needed: frame_rate needs fps, the new frame rate (30, 50 or 60 usually)",
      );
    }
    // For a source of 29.97, a wish for 29.975 is refused and 30 passes.
    if (rate <= fps + SAME_FPS) {
      throw new Error(
        `not_faster: the video already has ${fps} frames a second; frame_rate makes more of them`,
      );
    }
    return { slowdown: 1, fps: rate };
  }
  const [, most] = SLOWDOWN_RANGE;
  const slowdown = given("slowdown") ?? USUAL_SLOWDOWN;
  if (!isWithin(slowdown, LEAST_SLOWDOWN, most)) {
    throw new Error(`bad_slowdown: slowdown is ${LEAST_SLOWDOWN}–${most} (2 = half speed)`);
  }
  return rate === undefined ? { slowdown } : { slowdown, fps: rate };
}

/** The name of a better copy, such as "Beach Day-slow 2x.mp4". */
export function qualityName(
  label: string,
  mode: QualityMode,
  { size, slowdown, fps }: QualitySettings,
): string {
  // All four texts are built before one is picked. A value missing for another mode does no harm,
  // but one missing for this mode would show as "undefined" in the name.
  const how = {
    denoise: "denoised",
    upscale: `${size}p`,
    slow_motion: `slow ${slowdown}x`,
    frame_rate: `${fps}fps`,
  }[mode];
  return madeName(label, `-${how}.mp4`);
}
