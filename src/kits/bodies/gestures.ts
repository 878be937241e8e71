/*
 * Finds gestures in smoothed frames and returns them as one list sorted by start. findGestures
 * follows each pairing of slot and side through all frames, reads a shape per frame and lets held
 * turn equal values into spans. Raised hands go through held as well, but claps are single moments
 * found from the distance between the wrists. Times stay those of the frames until span rounds
 * them and adds the last frame's step.
 */
import { breather } from "../../models/runtime/breather.ts";
import { thousandths } from "../../models/runtime/rounded.ts";
import {
  between,
  distance,
  handPoint,
  LEFT_SHOULDER,
  LEFT_WRIST,
  type Point,
  palmOf,
  posePoint,
  RIGHT_SHOULDER,
  RIGHT_WRIST,
  type Side,
} from "./body-points.ts";
import { type HandGesture, type HandShape, handShape } from "./hand-shape.ts";
import { type SmoothFrame, shoulderWidth } from "./smooth-bodies.ts";

export type GestureEvent = {
  gesture: HandGesture | "fingers" | "clap" | "hand_raised";
  hand?: Side;
  /** How many fingers are up. */
  count?: number;
  /** In seconds of the source. */
  from: number;
  to: number;
  direction?: string;
  at?: Point;
};
/**
 * `to` is the time of the last row with the value, not yet the end of that row's step.
 */
export type Held<T> = { from: number; to: number; value: T };

type Smooth = { frames: SmoothFrame[]; step: number; width: number; height: number };

const MIN_HOLD_SEC = 0.4;
const MAX_GAP_SEC = 0.2;
const INDEX_TIP = 8;
const NOSE = 0;
/** Hands that clap are a blur. */
const CLAP_VISIBLE = 0.3;
/**
 * How far to look back and ahead for wrists that are apart: 7 frames at a step of 0.05.
 */
const CLAP_REACH_SEC = 0.35;
/** In widths of the shoulders: how near wrists come, and how far apart they were and will be. */
const CLAP_GAP = 0.5;
const CLAP_DEPTH = 0.2;

/** What people show with their hands, in the order in which it begins. */
export async function findGestures({ frames, step, width, height }: Smooth) {
  const breathe = breather();
  const events: GestureEvent[] = [];
  const found = frames.flatMap(({ hands }) => hands);
  // Keyed by both, because a slot can change its side from one run to the next. The map keeps one
  // entry for each pair.
  for (const { slot, side } of new Map(
    found.map((one) => [`${one.slot} ${one.side}`, one]),
  ).values()) {
    const rows: { t: number; hand: Float32Array | null; shape: HandShape | null }[] = [];
    for (const { t, hands } of frames) {
      const hand = hands.find((one) => one.slot === slot && one.side === side)?.points ?? null;
      rows.push({ t, hand, shape: hand && handShape(hand, width, height) });
      await breathe();
    }
    const shown = rows.map(({ t, shape }) => ({ t, value: shape?.gesture ?? null }));
    for (const { from, to, value: gesture } of held(shown, step)) {
      // The place and direction come from the first row at or after the middle that shows the
      // gesture. The last row of the span does, so one is found; the tiny amount taken off absorbs
      // rounding.
      const middle = (from + to) / 2 - 1e-6;
      const row = rows.find(({ t, shape }) => t >= middle && shape?.gesture === gesture);
      const hand = row?.hand as Float32Array;
      const direction = row?.shape?.direction;
      events.push({
        gesture,
        hand: side,
        ...span(from, to, step),
        ...(direction && { direction }),
        at: rounded(gesture === "pointing" ? handPoint(hand, INDEX_TIP) : palmOf(hand)),
      });
    }
    // Held apart from the gestures, so one hand can give both "pointing" and "fingers". A count of
    // 0 makes no event, but it does end the span before it.
    const counts = rows.map(({ t, shape }) => ({ t, value: shape?.count ?? null }));
    for (const { from, to, value: count } of held(counts, step)) {
      if (count > 0)
        events.push({ gesture: "fingers", hand: side, count, ...span(from, to, step) });
    }
  }
  events.push(...findClaps(frames, step), ...raisedHands(frames, step));
  // Events that begin together are ordered by name, which keeps the result stable: "clap" comes
  // before "fingers".
  return events.sort(
    (a, b) => a.from - b.from || (a.gesture < b.gesture ? -1 : Number(a.gesture > b.gesture)),
  );
}

/** The spans in which a value holds long enough. Short gaps don't count. */
export function held<T>(rows: { t: number; value: T | null }[], step: number): Held<T>[] {
  const spans: Held<T>[] = [];
  for (const { t, value } of rows) {
    if (value === null) continue;
    const open = spans.at(-1);
    if (open?.value === value && t - open.to <= MAX_GAP_SEC + step / 2) open.to = t;
    else spans.push({ from: t, to: t, value });
  }
  return spans.filter(({ from, to }) => to - from + step >= MIN_HOLD_SEC);
}

export function findClaps(frames: readonly SmoothFrame[], step: number): GestureEvent[] {
  // Wrist distance in shoulder widths, so that it doesn't depend on how large the person is in the
  // picture. Null where a wrist is unseen or the shoulders have no width.
  const gaps = frames.map(({ pose }) => {
    const left = posePoint(pose, LEFT_WRIST, CLAP_VISIBLE);
    const right = posePoint(pose, RIGHT_WRIST, CLAP_VISIBLE);
    const shoulders = shoulderWidth(pose);
    return left && right && shoulders > 0 ? distance(left, right) / shoulders : null;
  });
  const reach = Math.max(1, Math.round(CLAP_REACH_SEC / step));
  // Unknown gaps count as 0 here, so frames without wrists can't prove that the hands were apart.
  const widest = (from: number, to: number) =>
    Math.max(0, ...gaps.slice(Math.max(0, from), to).map((gap) => gap ?? 0));
  return frames.flatMap(({ t, pose }, at): GestureEvent[] => {
    const gap = gaps[at] ?? null;
    if (gap === null || gap > CLAP_GAP || at === 0 || at === frames.length - 1) return [];
    // At least as wide before, but strictly wider after: of the gaps 0.6, 0.3, 0.3, 0.7 only the
    // second 0.3 counts, so hands that rest together clap once. An unknown neighbour counts as
    // infinitely wide.
    const isNearest = (gaps[at - 1] ?? Infinity) >= gap && (gaps[at + 1] ?? Infinity) > gap;
    const wasApart = () => widest(at - reach, at) >= gap + CLAP_DEPTH;
    const willBeApart = () => widest(at + 1, at + 1 + reach) >= gap + CLAP_DEPTH;
    if (!isNearest || !wasApart() || !willBeApart()) return [];
    // A known gap means that both wrists passed the stricter threshold above, so neither is null
    // here.
    const middle = between(posePoint(pose, LEFT_WRIST, 0), posePoint(pose, RIGHT_WRIST, 0));
    return [{ gesture: "clap", ...span(t, t, step), at: rounded(middle as Point) }];
  });
}

export function raisedHands(frames: readonly SmoothFrame[], step: number): GestureEvent[] {
  const sides = [
    ["left", LEFT_WRIST, LEFT_SHOULDER],
    ["right", RIGHT_WRIST, RIGHT_SHOULDER],
  ] as const;
  return sides.flatMap(([hand, wristPoint, shoulderPoint]) => {
    const rows = frames.map(({ t, pose }) => {
      const wrist = posePoint(pose, wristPoint);
      // y grows downwards, so the wrist has to be above both nose and shoulder. A point that is
      // missing counts as 0, the top edge, and then no wrist inside the picture is raised.
      const above = [NOSE, shoulderPoint].map((point) => posePoint(pose, point, 0)?.y ?? 0);
      return { t, value: wrist && wrist.y < Math.min(...above) ? true : null };
    });
    return held(rows, step).map(({ from, to }) => ({
      gesture: "hand_raised" as const,
      hand,
      ...span(from, to, step),
    }));
  });
}

const span = (from: number, to: number, step: number) => ({
  from: thousandths(from),
  to: thousandths(to + step),
});
const rounded = ({ x, y }: Point): Point => ({ x: thousandths(x), y: thousandths(y) });
