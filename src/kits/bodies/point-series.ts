/*
 * Thins smoothed frames to a chosen spacing and lists where each asked point is in them. All
 * series share one list of times, so index i means the same moment in each.
 */
import { asText } from "../../agents/runtimes/loosely.ts";
import { roundedTo } from "../../models/runtime/rounded.ts";
import { POINT_NAMES, pointOf } from "./body-points.ts";
import type { SmoothFrame } from "./smooth-bodies.ts";

export const MAX_ROWS = 3000;
export const USUAL_STEP = 0.1;
export const FOLLOW_STEP = 1 / 30;
/** Times are rounded, and still count as reached. */
const HAIR = 0.002;
const exact = roundedTo(4);

/** Where named points are, a row for every so many seconds. */
export function pointSeries(frames: SmoothFrame[], asked: unknown[], every: number) {
  // Unknown names are dropped without an error.
  const names = asked.map(asText).filter((name) => POINT_NAMES.includes(name));
  const spacing = Math.max(FOLLOW_STEP, every);
  const rows: SmoothFrame[] = [];
  let next = Number.NEGATIVE_INFINITY;
  for (const frame of frames) {
    if (rows.length === MAX_ROWS) break;
    // The next time is counted from the frame last taken, not from a fixed grid. At a spacing of
    // 1/30, a frame rounded to 0.033 would miss 0.0333 without the hair.
    if (frame.t + HAIR < next) continue;
    rows.push(frame);
    next = frame.t + spacing;
  }
  const series = names.map((name) => [
    name,
    rows.map((frame) => {
      const at = pointOf(frame, name);
      return at && [exact(at.x), exact(at.y)];
    }),
  ]);
  return {
    times: rows.map(({ t }) => t),
    ...Object.fromEntries(series),
    note: "Each point is [x, y] in 0–1 of the source picture at times[i] (source seconds), null where it is not seen.",
  };
}
