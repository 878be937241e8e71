import {
  dbToGain,
  type FadeCurve,
  fadeShape,
  SPLICE_FADE_SEC,
  VOLUME_DB_MAX,
  VOLUME_DB_MIN,
} from "../../../studio/clip-gain.ts";
import { type MaskRange, maskedAudioAt } from "./masks.ts";
import type { PlanClip } from "./mix-plan.ts";

type Clip = PlanClip["clip"];

const AUDIO_DEFAULT_DB = -18;
const AUDIO_FADE_MAX_SEC = 10;
const AUDIO_SPEED_MIN = 0.5;
const AUDIO_SPEED_MAX = 2;
/** A clip that is cut by less counts as whole. */
const TRIM_EPS_SEC = 0.001;
/** Their cuts are softened where the creator has set no fade. */
const SPLICED_ROLES: unknown[] = ["narration", "sfx", "audio"];
/** A clip's gain is known this often in a second, and runs straight between. */
const ENV_RATE = 100;
/** A masked word that lasts to the clip's end is masked so shortly before it, and not at it. */
const LAST_MOMENT_SEC = 1e-6;

/** How a clip's sound lies on the timeline, with what it leaves open filled in. */
export function audioClipDefaults(clip: Clip) {
  const inSec = Math.max(0, numberIn(clip.inSec) ?? 0);
  const cap = numberIn(clip.durationSec) ?? Infinity;
  const outSec = Math.max(inSec, Math.min(cap, numberIn(clip.outSec) ?? cap));
  const speed = within(numberIn(clip.speed) ?? 1, AUDIO_SPEED_MIN, AUDIO_SPEED_MAX);
  const lengthSec = (outSec - inSec) / speed;
  const isSpliced = SPLICED_ROLES.includes(clip.role);
  const isTailCut = cap < Infinity && outSec < cap - TRIM_EPS_SEC;
  const headFade = isSpliced && inSec > TRIM_EPS_SEC ? SPLICE_FADE_SEC : 0;
  const tailFade = isSpliced && isTailCut ? SPLICE_FADE_SEC : 0;
  const fade = (given: unknown, implicit: number, longest: number) =>
    Math.min(Math.max(0, numberIn(given) ?? implicit), AUDIO_FADE_MAX_SEC, Math.max(0, longest));
  const fadeInSec = fade(clip.fadeInSec, headFade, lengthSec);
  return {
    startSec: Math.max(0, numberIn(clip.startSec) ?? 0),
    volumeDb: within(numberIn(clip.volumeDb) ?? AUDIO_DEFAULT_DB, VOLUME_DB_MIN, VOLUME_DB_MAX),
    fadeInSec,
    fadeOutSec: fade(clip.fadeOutSec, tailFade, lengthSec - fadeInSec),
    speed,
    inSec,
    /** Infinity where nobody knows how long the source is. */
    outSec,
  };
}

/** Where the clip begins and ends on the timeline. */
export function audioClipWindow(clip: Clip, totalSec: number) {
  const { startSec: start, inSec, outSec, speed } = audioClipDefaults(clip);
  const end = outSec < Infinity ? start + (outSec - inSec) / speed : Math.max(start, totalSec);
  return { start, end };
}

/** The clip's gain at times of the timeline: its volume and its fades. */
export function audioClipGainAt(clip: Clip, totalSec: number): (sec: number) => number {
  const { start, end } = audioClipWindow(clip, totalSec);
  const { volumeDb, fadeInSec, fadeOutSec } = audioClipDefaults(clip);
  const full = clip.muted === true ? 0 : dbToGain(volumeDb);
  const curve = (clip.fadeCurve ?? undefined) as FadeCurve | undefined;
  return (sec) => {
    if (sec < start || sec > end) return 0;
    let gain = full;
    if (fadeInSec > 0) gain *= fadeShape((sec - start) / fadeInSec, curve);
    if (fadeOutSec > 0) gain *= fadeShape((end - sec) / fadeOutSec, curve);
    return gain;
  };
}

/** The clip's gain with its masked words silenced, a straight line between points of a grid. */
export function buildScopedEnvelope(
  clip: Clip,
  masks: MaskRange[] | undefined,
  totalSec: number,
): (sec: number) => number {
  const { startSec, inSec, outSec, speed } = audioClipDefaults(clip);
  const { start, end } = audioClipWindow(clip, totalSec);
  const gainAt = audioClipGainAt(clip, totalSec);
  const modeAt = maskedAudioAt(masks ?? []);
  const pointAt = (index: number) => {
    // Beside the clip it is as at its ends: else there would be a click where one is cut in two.
    const sec = within(index / ENV_RATE, start, end);
    const gain = gainAt(sec);
    const sourceSec = Math.min(inSec + (sec - startSec) * speed, outSec - LAST_MOMENT_SEC);
    const isMasked = gain > 0 && modeAt(sourceSec);
    return isMasked ? 0 : Math.fround(gain);
  };

  let index = Number.NaN;
  let from = 0;
  let to = 0;
  return (sec) => {
    const place = sec * ENV_RATE;
    const whole = Math.floor(place);
    if (whole !== index) {
      from = whole === index + 1 ? to : pointAt(whole);
      to = pointAt(whole + 1);
      index = whole;
    }
    return from + (to - from) * (place - whole);
  };
}

const numberIn = (value: unknown) =>
  typeof value === "number" && !Number.isNaN(value) ? value : undefined;

const within = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));
