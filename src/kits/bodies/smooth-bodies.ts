/*
 * Turns raw body readings into smoothed frames and gives each hand a side. smoothFrames splits
 * poses, and then each hand slot, into unbroken runs, smooths every run by itself and writes the
 * results back to the frames they came from. Within smoothRun the values are turned from frames
 * into one series each, filtered in pixels and turned back. The work awaits the shared breather
 * between its steps, so callers must await the result.
 */
import type { BodyReadings } from "../../models/bodies/bodies.ts";
import type { BodyFrame, BodyHand } from "../../models/body-scan-chunk.ts";
import { breather } from "../../models/runtime/breather.ts";
import {
  distance,
  handPoint,
  LEFT_SHOULDER,
  LEFT_WRIST,
  posePoint,
  RIGHT_SHOULDER,
  RIGHT_WRIST,
  type Side,
} from "./body-points.ts";

export type SmoothFrame = {
  t: number;
  pose: Float32Array | null;
  hands: { slot: number; side: Side; points: Float32Array }[];
};

type Size = { width: number; height: number };
type Breathe = () => Promise<void>;
/** Frames that follow each other, and what was picked from each. */
type Run<T> = { start: number; items: T[] };

/** Frequencies in Hz. What moves faster is smoothed less. */
const ONE_EURO = { minCutoff: 0.05, beta: 20, dCutoff: 1 };
const POSE_STRIDE = 3;
const HAND_STRIDE = 2;
/**
 * Both limits are in shoulder widths.
 */
const NEAR_WRIST = 0.5;
const CLEARLY_NEARER = 0.2;

/** Takes the jitter out of how people move, and says whose hand each one is. */
export async function smoothFrames({
  frames,
  step,
  width,
  height,
}: BodyReadings): Promise<SmoothFrame[]> {
  const breathe = breather();
  const size = { width, height };
  const smooth = frames.map(({ t }): SmoothFrame => ({ t, pose: null, hands: [] }));
  for (const { start, items } of runs(frames, ({ pose }) => pose)) {
    const poses = await smoothRun(items, { stride: POSE_STRIDE, step, size, breathe });
    for (const [at, pose] of poses.entries()) (smooth[start + at] as SmoothFrame).pose = pose;
  }
  for (const slot of new Set(frames.flatMap(({ hands }) => hands.map((hand) => hand.slot)))) {
    // runs takes only null for a gap, so the undefined of a failed find has to become null.
    const inSlot = ({ hands }: BodyFrame) => hands.find((hand) => hand.slot === slot) ?? null;
    for (const { start, items } of runs(frames, inSlot)) {
      const rights = items.filter((hand, at) => whoseHand(hand, frames[start + at]) === "right");
      // One side for the whole run, by majority, so that a hand doesn't flip between frames. A tie
      // goes to the right: 1 of 2 is right, 1 of 3 is left.
      const side = 2 * rights.length >= items.length ? "right" : "left";
      const points = items.map((hand) => hand.points);
      const hands = await smoothRun(points, { stride: HAND_STRIDE, step, size, breathe });
      for (const [at, points] of hands.entries())
        smooth[start + at]?.hands.push({ slot, side, points });
    }
  }
  return smooth;
}

/**
 * A null ends the open run: a, b, null, c gives [a, b] from 0 and [c] from 3. `start` is what
 * leads items back to their frames.
 */
export function runs<F, T>(frames: readonly F[], pick: (frame: F) => T | null): Run<T>[] {
  const found: Run<T>[] = [];
  let open: Run<T> | null = null;
  for (const [start, frame] of frames.entries()) {
    const item = pick(frame);
    if (item === null) {
      open = null;
      continue;
    }
    if (!open) {
      open = { start, items: [] };
      found.push(open);
    }
    open.items.push(item);
  }
  return found;
}

/** By the body's wrists where one is clearly nearer, else by what the hand looks like. */
function whoseHand({ points, right }: BodyHand, frame: BodyFrame | undefined): Side {
  const pose = frame?.pose ?? null;
  const leftWrist = posePoint(pose, LEFT_WRIST);
  const rightWrist = posePoint(pose, RIGHT_WRIST);
  if (leftWrist && rightWrist) {
    const wrist = handPoint(points, 0);
    const shoulders = shoulderWidth(pose);
    const [toLeft, toRight] = [distance(wrist, leftWrist), distance(wrist, rightWrist)];
    // With shoulders 0.2 wide, the nearer wrist must be within 0.1 and the other more than 0.04
    // farther. Crossed or touching hands fail the second test and fall back to looks, as does a
    // shoulder width of 0.
    const isNear = Math.min(toLeft, toRight) < NEAR_WRIST * shoulders;
    if (isNear && Math.abs(toLeft - toRight) > CLEARLY_NEARER * shoulders) {
      return toLeft < toRight ? "left" : "right";
    }
  }
  return right >= 0.5 ? "right" : "left";
}

/**
 * Ignores visibility, and gives 0 where a shoulder is missing, so check before dividing by it.
 */
export function shoulderWidth(pose: Float32Array | null): number {
  const [left, right] = [posePoint(pose, LEFT_SHOULDER, 0), posePoint(pose, RIGHT_SHOULDER, 0)];
  return left && right ? distance(left, right) : 0;
}

type RunOptions = { stride: number; step: number; size: Size; breathe: Breathe };

/** Smoothed copies. Of each point only its place is smoothed. */
async function smoothRun(
  items: Float32Array[],
  { stride, step, size, breathe }: RunOptions,
): Promise<Float32Array[]> {
  const scales = new Float64Array(items.length);
  // By which a value is multiplied to be in pixels: what isn't a place stays as it is.
  const pixels = Array.from(items[0] ?? [], (_, at) => [size.width, size.height][at % stride] ?? 1);
  // Each value by itself through all frames, in pixels: jumping from frame to frame takes far longer.
  const series: Float64Array[] = pixels.map(() => new Float64Array(items.length));
  for (const [frame, points] of items.entries()) {
    scales[frame] = spread(points, stride, size);
    for (let at = 0; at < points.length; at++) {
      (series[at] as Float64Array)[frame] = (points[at] as number) * (pixels[at] as number);
    }
    await breathe();
  }
  for (const [at, values] of series.entries()) {
    // The first two values of each point are x and y; a third one passes through unfiltered.
    if (at % stride < 2) series[at] = smoothSeries(values, scales, step);
    await breathe();
  }
  const smooth: Float32Array[] = [];
  for (const [frame, points] of items.entries()) {
    const found = new Float32Array(points.length);
    for (let at = 0; at < found.length; at++) {
      found[at] = ((series[at] as Float64Array)[frame] as number) / (pixels[at] as number);
    }
    smooth.push(found);
    await breathe();
  }
  return smooth;
}

/** How large what the points show is, in pixels. */
function spread(points: Float32Array, stride: number, { width, height }: Size): number {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (let at = 0; at < points.length; at += stride) {
    const [x, y] = [points[at] as number, points[at + 1] as number];
    left = Math.min(left, x);
    right = Math.max(right, x);
    top = Math.min(top, y);
    bottom = Math.max(bottom, y);
  }
  // The mean of width and height, but at least one pixel, because speeds are divided by it.
  return Math.max(1, ((right - left) * width + (bottom - top) * height) / 2);
}

/** Filtered both ways, so that nothing comes late. */
export function smoothSeries(values: Float64Array, scales: Float64Array, step: number) {
  if (values.length < 3) return values;
  const forwards = oneEuro(values, scales, step);
  const backwards = oneEuro(values.toReversed(), scales.toReversed(), step).reverse();
  return forwards.map((value, at) => (value + (backwards[at] as number)) / 2);
}

function oneEuro(values: Float64Array, scales: Float64Array, step: number): Float64Array {
  // The share of the way to a new value that is taken in one step. At 1/30, a cutoff of 0.05 gives
  // about 0.01 and holds still things still; at a speed of 1 the cutoff is 20.05, and the share is
  // about 0.81.
  const smoothing = (cutoff: number) => 1 / (1 + 1 / (2 * Math.PI * cutoff * step));
  const { minCutoff, beta, dCutoff } = ONE_EURO;
  const speedSmoothing = smoothing(dCutoff);
  const found = new Float64Array(values.length);
  let before = values[0] as number;
  let speed = 0;
  found[0] = before;
  for (let at = 1; at < values.length; at++) {
    const way = (values[at] as number) - before;
    // Speed is in sizes of the body or hand per second, so near and distant people are smoothed
    // alike. It is measured from the filtered value and is itself smoothed, so that a single jump
    // of noise doesn't open the filter.
    speed += speedSmoothing * (way / Math.max(1e-6, scales[at] as number) / step - speed);
    before += smoothing(minCutoff + beta * Math.abs(speed)) * way;
    found[at] = before;
  }
  return found;
}
