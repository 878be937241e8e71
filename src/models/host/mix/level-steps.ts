import { fadeShape, SPLICE_FADE_SEC } from "../../../studio/clip-gain.ts";
import type { MixSegment } from "./mix-plan.ts";
import { MIX_RATE } from "./pcm-source.ts";

/** Less than half a frame, and less than a hair of a level. */
const APART_SEC = 0.015;
const ALIKE = 1e-6;

/**
 * Music makes room for a voice as pieces of different levels. A piece that goes on from another one begins at
 * that one's level, and has its own a moment later: else there would be a click.
 */
export function withoutSteps(segs: MixSegment[]): MixSegment[] {
  const placeOf = (key: string, sec: number) => `${key} ${Math.round(sec * MIX_RATE)}`;
  const byEnd = new Map(segs.map((seg) => [placeOf(seg.key, seg.timelineEnd), seg]));
  return segs.map((seg) => {
    const former = byEnd.get(placeOf(seg.key, seg.timelineStart));
    if (!former || Math.abs(former.srcEnd - seg.srcStart) > APART_SEC) return seg;
    const step = levelAt(former, former.timelineEnd - former.timelineStart) / levelAt(seg, 0) - 1;
    // What begins or ends in silence is meant to.
    if (!Number.isFinite(step) || step === -1 || Math.abs(step) < ALIKE) return seg;
    const ownAt = seg.fadeAt ?? (() => 1);
    const fadeAt = (sec: number) =>
      ownAt(sec) * (1 + step * (1 - fadeShape(sec / SPLICE_FADE_SEC)));
    return { ...seg, fadeAt };
  });
}

const levelAt = ({ gain, fadeAt }: MixSegment, sec: number) => gain * (fadeAt?.(sec) ?? 1);
