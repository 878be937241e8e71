import type { NativeExportMix } from "../../../core/payloads/exports.ts";
import { segmentFadeFn } from "../../../studio/clip-gain.ts";
import { maskGainAt } from "./masks.ts";

/** What an editor page sends to have the sound of a film made. */
export type MixPlan = NativeExportMix["plan"];
export type PlanSegment = MixPlan["segs"][number];
export type PlanClip = MixPlan["clips"][number];
export type Tone = MixPlan["tones"][number];

/** Sound of a source, as the mixer plays it. */
export type MixSegment = Omit<PlanSegment, "envelope" | "audioFx"> & {
  /** The gain at the seconds since the segment's start. */
  fadeAt?: (sec: number) => number;
  audioFx?: unknown;
};

type Masks = NonNullable<NonNullable<PlanSegment["envelope"]>["masks"]>;

const TONE_RAMP_SEC = 0.008;

export function mixSegsOf(segs: PlanSegment[]): MixSegment[] {
  return segs.map(({ envelope, ...segment }) => {
    const fadeAt = envelopeAt(envelope);
    return { ...segment, ...(fadeAt && { fadeAt }) };
  });
}

/** The gain of a segment's fades and masked words, or nothing where it has none. */
export function envelopeAt(envelope: PlanSegment["envelope"]): MixSegment["fadeAt"] {
  if (!envelope) return undefined;
  const { fade, masks } = envelope;
  const fadeAt = segmentFadeFn(fade, fade.lenSec, fade.headSpliced, fade.tailSpliced);
  return masks?.ranges.length ? maskedSegmentEnvelope(masks, fadeAt) : fadeAt;
}

function maskedSegmentEnvelope(
  { ranges, srcStart, srcEnd, timelineLen }: Masks,
  base: MixSegment["fadeAt"],
): (sec: number) => number {
  const rate = (srcEnd - srcStart) / Math.max(1e-6, timelineLen);
  const gainAt = maskGainAt(ranges);
  return (sec) => gainAt(srcStart + sec * rate) * (base?.(sec) ?? 1);
}

/** How loud a beep is at a time of the film, from 0 to 1. */
export function toneGainAt({ timelineStart, timelineEnd }: Tone, sec: number): number {
  const since = sec - timelineStart;
  const length = timelineEnd - timelineStart;
  if (since < 0 || since >= length) return 0;
  const ramp = Math.min(TONE_RAMP_SEC, length / 2);
  return Math.min(1, since / ramp, (length - since) / ramp);
}
