/** Pieces of a sound that go on in each other, as where only the picture is cut, or the level changes. */
import { fadeShape, SPLICE_FADE_SEC } from "../../../studio/clip-gain.ts";
import { needsStretch } from "../../runtime/stretch/stretch.ts";
import type { MixSegment } from "./mix-plan.ts";
import { MIX_RATE } from "./pcm-source.ts";

/** Less than half a frame. */
const APART_SEC = 0.015;
/** What times lose where they are rounded to thousandths. */
const ROUNDED = 0.002;

const placeOf = ({ key }: MixSegment, sec: number) => `${key} ${Math.round(sec * MIX_RATE)}`;
const levelAt = ({ gain, fadeAt }: MixSegment, sec: number) => gain * (fadeAt?.(sec) ?? 1);
const lengthOf = ({ timelineStart, timelineEnd }: MixSegment) => timelineEnd - timelineStart;

/**
 * Music makes room for a voice as pieces of different levels. A piece that goes on from another one begins at
 * that one's level, and has its own a moment later: else there would be a click.
 */
export function withoutSteps(segs: MixSegment[]): MixSegment[] {
  const byEnd = new Map(segs.map((seg) => [placeOf(seg, seg.timelineEnd), seg]));
  return segs.map((seg) => {
    const former = byEnd.get(placeOf(seg, seg.timelineStart));
    if (!former || Math.abs(former.srcEnd - seg.srcStart) > APART_SEC) return seg;
    const step = former.gain / seg.gain - 1;
    const ownAt = seg.fadeAt ?? (() => 1);
    const isFadedOut = (former.fadeAt?.(lengthOf(former)) ?? 1) < 0.5;
    if (step === 0 || isFadedOut) return seg;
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
    const isOne = former && isStretchedLike(wholeOf(former), seg);
    if (isOne) byEnd.delete(start); // another one may begin there, too
    const take = isOne ? former : [];
    take.push(seg);
    takes.add(take);
    byEnd.set(placeOf(seg, seg.timelineEnd), take);
  }
  return Array.from(takes, joined);
}

const wholeOf = (pieces: MixSegment[]): MixSegment => {
  const [first, last] = [pieces[0], pieces.at(-1)] as [MixSegment, MixSegment];
  return { ...last, srcStart: first.srcStart, timelineStart: first.timelineStart };
};

/** How fast a piece is can only be told as well as it is long. */
function isStretchedLike(former: MixSegment, seg: MixSegment): boolean {
  const rateOf = (one: MixSegment) => (one.srcEnd - one.srcStart) / lengthOf(one);
  const shorterSec = Math.min(lengthOf(former), lengthOf(seg));
  const soundOf = ({ audioFx, preservePitch }: MixSegment) =>
    JSON.stringify([audioFx, preservePitch]);
  return (
    needsStretch(rateOf(seg)) &&
    seg.preservePitch !== false &&
    Math.abs(former.srcEnd - seg.srcStart) < ROUNDED &&
    Math.abs(rateOf(former) - rateOf(seg)) * shorterSec < ROUNDED &&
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
