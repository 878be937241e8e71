/** Pieces of a sound that go on in each other, as where only the picture is cut, or the level changes. */
import { fadeShape, SPLICE_FADE_SEC } from "../../../studio/clip-gain.ts";
import { needsStretch } from "../../runtime/stretch/stretch.ts";
import { audioClipDefaults } from "./clip-timing.ts";
import type { MixSegment, PlanClip } from "./mix-plan.ts";
import { MIX_RATE } from "./pcm-source.ts";

/** Less than half a frame. */
const APART_SEC = 0.015;
/** What times lose where they are rounded to thousandths. */
const ROUNDED = 0.002;
/** Less than a hair of a level. */
const ALIKE = 1e-6;

const placeOf = ({ key }: { key: string }, sec: number) => `${key} ${Math.round(sec * MIX_RATE)}`;
const levelAt = ({ gain, fadeAt }: MixSegment, sec: number) => gain * (fadeAt?.(sec) ?? 1);
const lengthOf = ({ timelineStart, timelineEnd }: MixSegment) => timelineEnd - timelineStart;

/** Clips without the short fades that cuts have, where nothing is cut out: else a voice would have a hole. */
export function withoutHoles(entries: PlanClip[]): PlanClip[] {
  const timed = entries.map((entry) => {
    const { startSec, inSec, outSec, speed } = audioClipDefaults(entry.clip);
    const key = `${entry.clip.muted === true} ${speed} ${entry.source}`;
    return { entry, key, startSec, endSec: startSec + (outSec - inSec) / speed, inSec, outSec };
  });
  const byStart = new Map(timed.map((one) => [placeOf(one, one.startSec), one.inSec]));
  const byEnd = new Map(timed.map((one) => [placeOf(one, one.endSec), one.outSec]));
  const isNear = (sec: number, other = Number.NaN) => Math.abs(sec - other) <= APART_SEC;
  return timed.map(({ entry, key, startSec, endSec, inSec, outSec }) => {
    const { fadeInSec, fadeOutSec } = entry.clip;
    const clip = {
      ...entry.clip,
      ...(isNear(inSec, byEnd.get(placeOf({ key }, startSec))) && { fadeInSec: fadeInSec ?? 0 }),
      ...(isNear(outSec, byStart.get(placeOf({ key }, endSec))) && { fadeOutSec: fadeOutSec ?? 0 }),
    };
    return { ...entry, clip };
  });
}

/**
 * Music makes room for a voice as pieces of different levels. A piece that goes on from another one begins at
 * that one's level, and has its own a moment later: else there would be a click.
 */
export function withoutSteps(segs: MixSegment[]): MixSegment[] {
  const byEnd = new Map(segs.map((seg) => [placeOf(seg, seg.timelineEnd), seg]));
  return segs.map((seg) => {
    const former = byEnd.get(placeOf(seg, seg.timelineStart));
    if (!former || Math.abs(former.srcEnd - seg.srcStart) > APART_SEC) return seg;
    const step = levelAt(former, lengthOf(former)) / levelAt(seg, 0) - 1;
    // What begins or ends in silence is meant to.
    if (!Number.isFinite(step) || step === -1 || Math.abs(step) < ALIKE) return seg;
    const ownAt = seg.fadeAt ?? (() => 1);
    const fadeAt = (sec: number) =>
      ownAt(sec) * (1 + step * (1 - fadeShape(sec / SPLICE_FADE_SEC)));
    return { ...seg, fadeAt };
  });
}

/** Makes one of pieces that keep their pitch at another speed: each stretched by itself would click. */
export function stretchedAsOne(segs: MixSegment[]): MixSegment[] {
  const byEnd = new Map<string, MixSegment[]>();
  const takes = new Set<MixSegment[]>();
  for (const seg of segs.toSorted((a, b) => a.timelineStart - b.timelineStart)) {
    const start = placeOf(seg, seg.timelineStart);
    const former = byEnd.get(start);
    const isOne = former && isStretchedLike(former.at(-1) as MixSegment, seg);
    if (isOne) byEnd.delete(start); // another one may begin there, too
    const take = isOne ? former : [];
    take.push(seg);
    takes.add(take);
    byEnd.set(placeOf(seg, seg.timelineEnd), take);
  }
  return Array.from(takes, joined);
}

function isStretchedLike(former: MixSegment, seg: MixSegment): boolean {
  const rateOf = (one: MixSegment) => (one.srcEnd - one.srcStart) / lengthOf(one);
  const soundOf = ({ audioFx, preservePitch }: MixSegment) =>
    JSON.stringify([audioFx, preservePitch]);
  return (
    needsStretch(rateOf(seg)) &&
    seg.preservePitch !== false &&
    Math.abs(former.srcEnd - seg.srcStart) < ROUNDED &&
    Math.abs(rateOf(former) - rateOf(seg)) * lengthOf(seg) < ROUNDED &&
    soundOf(former) === soundOf(seg)
  );
}

function joined(pieces: MixSegment[]): MixSegment {
  const [first, last] = [pieces[0], pieces.at(-1)] as [MixSegment, MixSegment];
  if (first === last) return first;
  const starts = pieces.map(({ timelineStart }) => timelineStart - first.timelineStart);
  let at = 0;
  const fadeAt = (sec: number) => {
    while (sec >= (starts[at + 1] ?? Number.POSITIVE_INFINITY)) at++;
    while (at > 0 && sec < (starts[at] as number)) at--;
    return levelAt(pieces[at] as MixSegment, sec - (starts[at] as number));
  };
  return { ...first, srcEnd: last.srcEnd, timelineEnd: last.timelineEnd, gain: 1, fadeAt };
}
