import { Fft } from "../../runtime/sound/fft.ts";
import { ENVELOPE_RATE, standardize } from "./onset-envelope.ts";

type Match = "clear" | "weak" | "none";
/** How the two clocks differ, in seconds of the reference. */
export type SoundDrift = {
  fromSec: number;
  toSec: number;
  /** How much later the recording lies at `toSec` than at `fromSec`. */
  changeSec: number;
};
/** Where a recording lies on the reference's clock. */
export type SoundOffset = {
  startsAtSec: number;
  match: Match;
  /** How good the match is, and how many times as good as the next one. */
  score: number;
  ratio: number;
  correlation: number;
  overlapSec: number;
  drift?: SoundDrift;
};
type BestLag = { lag: number; correlation: number };

/** So many values become one where the whole length is searched. */
const COARSE = 4;
const COARSE_RATE = ENVELOPE_RATE / COARSE;
const SEARCH_SEC = 1;
const REFINE_HOPS = 6;
const MIN_OVERLAP_SEC = 3;
const DRIFT_OVERLAP_SEC = 180;
const DRIFT_WINDOW_SEC = 60;
const DRIFT_WINDOW = DRIFT_WINDOW_SEC * ENVELOPE_RATE;
/** Clocks are compared at moments that lie so far apart. */
const LEAST_DRIFT_HOPS = DRIFT_OVERLAP_SEC * ENVELOPE_RATE - DRIFT_WINDOW;
/** Mere noise is never as alike as this over a whole window. */
const DISTINCT = 10 / Math.sqrt(DRIFT_WINDOW);
const DRIFT_SEARCH_HOPS = 100;
/** Clocks of cameras and recorders part by less than a second in an hour. */
const MOST_DRIFT = 1 / 3600;
/** In so many seconds two clocks part too little to blur a match. What is shared for long holds such a part. */
const PART_SEC = 600;
const EVERY_SEC = 1800;
const [CLEAR_SCORE, CLEAR_RATIO] = [12, 1.6];
const [WEAK_SCORE, WEAK_RATIO] = [8, 1.25];
const MOST_RATIO = 99;

const NO_MATCH: SoundOffset = {
  startsAtSec: 0,
  match: "none",
  score: 0,
  ratio: 0,
  correlation: 0,
  overlapSec: 0,
};

/**
 * Finds where one recording lies on the clock of another. At a lag L, its value t is heard together
 * with the reference's value t + L.
 */
export function alignEnvelopes(reference: Float32Array, other: Float32Array): SoundOffset {
  const coarse = clearestMatch(decimate(reference, COARSE), decimate(other, COARSE));
  if (!coarse) return NO_MATCH;
  const { score, ratio } = coarse;
  const fine = bestLag(reference, other, coarse.lag * COARSE, COARSE + REFINE_HOPS);
  const match = gradeOf(score, ratio);
  const lag = Math.round(fine.lag);
  const overlap = overlapOf(lag, reference.length, other.length);
  const found: SoundOffset = {
    startsAtSec: rounded(fine.lag / ENVELOPE_RATE, 3),
    match,
    score: rounded(score, 1),
    ratio: Number.isFinite(ratio) ? rounded(ratio, 2) : MOST_RATIO,
    correlation: rounded(fine.correlation, 2),
    overlapSec: rounded(overlap / ENVELOPE_RATE, 1),
  };
  if (match === "none" || overlap < DRIFT_OVERLAP_SEC * ENVELOPE_RATE) return found;

  return { ...found, ...driftOver(overlap, Math.trunc(fine.lag), reference, other) };
}

/** How the lag changes over what is shared, which is `overlap` long, and where that puts the start. */
function driftOver(overlap: number, lag: number, reference: Float32Array, other: Float32Array) {
  const first = Math.max(0, -lag);
  const last = first + overlap - DRIFT_WINDOW;
  const reach = Math.max(DRIFT_SEARCH_HOPS, Math.ceil(overlap * MOST_DRIFT));
  // Many recordings begin and end with minutes in which nobody speaks yet, or any more.
  const distinct = (start: number, step: number) => {
    for (let from = start; from >= first && from <= last; from += step) {
      const best = bestLag(reference, other, lag, reach, from, from + DRIFT_WINDOW);
      if (best.correlation >= DISTINCT) return { from, lag: best.lag };
    }
    return null;
  };
  const early = distinct(first, DRIFT_WINDOW);
  if (!early) return {};
  const startsAtSec = rounded(early.lag / ENVELOPE_RATE, 3);
  const late = distinct(last, -DRIFT_WINDOW);
  if (!late || late.from - early.from < LEAST_DRIFT_HOPS) return { startsAtSec };
  const clockAt = (from: number) => rounded((from + DRIFT_WINDOW / 2 + lag) / ENVELOPE_RATE, 1);
  const drift: SoundDrift = {
    fromSec: clockAt(early.from),
    toSec: clockAt(late.from),
    changeSec: rounded((late.lag - early.lag) / ENVELOPE_RATE, 3),
  };
  return { startsAtSec, drift };
}

function gradeOf(score: number, ratio: number): Match {
  if (score >= CLEAR_SCORE && ratio >= CLEAR_RATIO) return "clear";
  return score >= WEAK_SCORE && ratio >= WEAK_RATIO ? "weak" : "none";
}

/** Over hours two clocks may part so far that only stretches of a recording lie at one lag. */
function clearestMatch(reference: Float32Array, other: Float32Array) {
  const whole = coarseMatch(reference, other);
  const part = PART_SEC * COARSE_RATE;
  if (!whole || gradeOf(whole.score, whole.ratio) === "clear" || other.length <= part) return whole;
  for (let from = 0; from < other.length; from += EVERY_SEC * COARSE_RATE) {
    const found = coarseMatch(reference, standardize(other.subarray(from, from + part)));
    if (found && gradeOf(found.score, found.ratio) === "clear") {
      return { ...found, lag: found.lag - from };
    }
  }
  return whole;
}

/** The best of all lags, and how many times as good it is as any that lies away from it. */
function coarseMatch(reference: Float32Array, other: Float32Array) {
  const least = Math.min(MIN_OVERLAP_SEC * COARSE_RATE, reference.length, other.length);
  if (least < 1) return null;
  const correlation = crossCorrelation(reference, other);
  const first = 1 - other.length;
  const scores = Float64Array.from({ length: reference.length - first }, (_, at) => {
    const overlap = overlapOf(first + at, reference.length, other.length);
    return overlap < least
      ? Number.NEGATIVE_INFINITY
      : correlation(first + at) / Math.sqrt(overlap);
  });
  const highest = (before: number, score: number, at: number) =>
    score > (scores[before] as number) ? at : before;
  const top = scores.reduce(highest, 0);
  const score = scores[top] as number;
  const away = SEARCH_SEC * COARSE_RATE;
  const second = scores.reduce(
    (most, one, at) => (Math.abs(at - top) > away ? Math.max(most, one) : most),
    0,
  );
  const ratio = score > 0 ? score / second : 0;
  return { lag: first + top, score, ratio };
}

/** Sums up each few values to one. */
export function decimate(values: Float32Array, by: number): Float32Array {
  const sums = new Float32Array(Math.floor(values.length / by));
  for (let at = 0; at < sums.length; at++) {
    let sum = 0;
    for (let k = 0; k < by; k++) sum += values[at * by + k] as number;
    sums[at] = sum;
  }
  return standardize(sums);
}

/** Gives for any lag the sum of the products of all values that lie together. */
export function crossCorrelation(reference: Float32Array, other: Float32Array) {
  const size = 2 ** Math.ceil(Math.log2(Math.max(2, reference.length + other.length)));
  const fft = new Fft(size);
  // Two real signals go through one transform, as the real and the imaginary part.
  const [re, im] = [new Float64Array(size), new Float64Array(size)];
  re.set(reference);
  im.set(other);
  fft.transform(re, im);
  const [productRe, productIm] = [new Float64Array(size), new Float64Array(size)];
  for (let k = 0; k < size; k++) {
    const mirror = (size - k) % size;
    const [a, b, c, d] = [re[k], im[k], re[mirror], im[mirror]] as [number, number, number, number];
    const [refRe, refIm] = [(a + c) / 2, (b - d) / 2];
    const [otherRe, otherIm] = [(b + d) / 2, (c - a) / 2];
    productRe[k] = refRe * otherRe + refIm * otherIm;
    productIm[k] = refIm * otherRe - refRe * otherIm;
  }
  fft.transform(productRe, productIm, true);
  return (lag: number) => (productRe[lag < 0 ? size + lag : lag] as number) / size;
}

/** The lag near `centre` at which the values correlate best, also between two of them. */
export function bestLag(
  reference: Float32Array,
  other: Float32Array,
  centre: number,
  reach: number,
  from = 0,
  to: number = other.length,
): BestLag {
  const found = new Map<number, number>();
  let best = centre;
  for (let lag = centre - reach; lag <= centre + reach; lag++) {
    const first = Math.max(from, -lag);
    const end = Math.min(to, reference.length - lag);
    if (end - first < 2) continue;
    const correlation = pearson(reference, other, lag, first, end);
    found.set(lag, correlation);
    if (correlation > (found.get(best) ?? Number.NEGATIVE_INFINITY)) best = lag;
  }
  const correlation = found.get(best) ?? 0;
  const [before, after] = [found.get(best - 1), found.get(best + 1)];
  if (before === undefined || after === undefined) return { lag: best, correlation };
  // The top of the parabola through the three.
  const bend = before - 2 * correlation + after;
  const shift = bend < 0 ? (before - after) / (2 * bend) : 0;
  return { lag: best + Math.min(0.5, Math.max(-0.5, shift)), correlation };
}

/** How alike the values of `other` from `from` to `to` are to those that they lie with. */
export function pearson(
  reference: Float32Array,
  other: Float32Array,
  lag: number,
  from: number = Math.max(0, -lag),
  to: number = Math.min(other.length, reference.length - lag),
): number {
  const count = to - from;
  if (count < 2) return 0;
  let [sumA, sumB, sumAB, sumAA, sumBB] = [0, 0, 0, 0, 0];
  for (let t = from; t < to; t++) {
    const a = reference[t + lag] as number;
    const b = other[t] as number;
    sumA += a;
    sumB += b;
    sumAB += a * b;
    sumAA += a * a;
    sumBB += b * b;
  }
  const spreadA = sumAA - sumA ** 2 / count;
  const spreadB = sumBB - sumB ** 2 / count;
  if (spreadA <= 0 || spreadB <= 0) return 0;
  return (sumAB - (sumA * sumB) / count) / Math.sqrt(spreadA * spreadB);
}

export function overlapOf(lag: number, reference: number, other: number): number {
  return Math.min(reference, lag + other) - Math.max(0, lag);
}

export function rounded(value: number, decimals: number): number {
  return Math.floor(value * 10 ** decimals + 0.5) / 10 ** decimals;
}
