import type { BeatAnalysis, TempoSpan } from "../../../core/answers/analysis.ts";
import { roundedTo, thousandths } from "../../runtime/rounded.ts";
import type { Logits } from "./beat-model.ts";
import { BEAT_FPS } from "./log-mel.ts";

/** Frames on either side that a beat is the greatest of. */
const PEAK_REACH = 3;
const STEADY_SHARE = 0.1;
const [MIN_BAR, MAX_BAR] = [2, 12];
/** A change of tempo shows in this many beats, by more than this share. */
const WINDOW = 8;
const CHANGE_SHARE = 0.04;

const tenths = roundedTo(1);

/** Turns what the model hears in each frame into beats, bars and tempo. */
export function summarize(
  { beat, downbeat }: Logits,
  durationSec: number,
  analysedSec: number,
): BeatAnalysis {
  const beats = pickPeaks(beat).map(thousandths);
  const downbeats = snapDownbeats(beats, pickPeaks(downbeat).map(thousandths));
  const step = steady(intervalsOf(beats));
  return {
    durationSec: thousandths(durationSec),
    analysedSec: thousandths(analysedSec),
    bpm: step === null ? null : tenths(60 / step),
    beatsPerBar: barLength(beats, downbeats),
    beats,
    downbeats,
    tempo: tempoSpans(beats),
  };
}

/** The times of the peaks in seconds. Neighbouring ones count as one, in their middle. */
export function pickPeaks(logits: Float32Array): number[] {
  const groups: { mean: number; count: number }[] = [];
  for (const [frame, logit] of logits.entries()) {
    if (!(logit > 0)) continue;
    const around = logits.subarray(Math.max(0, frame - PEAK_REACH), frame + PEAK_REACH + 1);
    if (around.some((other) => other > logit)) continue;
    const group = groups.at(-1);
    if (group && frame <= group.mean + 1) {
      group.count++;
      group.mean += (frame - group.mean) / group.count;
    } else {
      groups.push({ mean: frame, count: 1 });
    }
  }
  return groups.map(({ mean }) => mean / BEAT_FPS);
}

/** A bar begins with the beat that is nearest, by that beat's very number. */
export function snapDownbeats(beats: number[], downbeats: number[]): number[] {
  const snapped = new Set<number>();
  let at = 0;
  for (const time of downbeats) {
    const gapTo = (beat: number | undefined) =>
      beat === undefined ? Number.POSITIVE_INFINITY : Math.abs(beat - time);
    while (gapTo(beats[at + 1]) < gapTo(beats[at])) at++;
    const nearest = beats[at];
    if (nearest !== undefined) snapped.add(nearest);
  }
  return [...snapped];
}

const intervalsOf = (beats: number[]) =>
  beats.slice(1).map((beat, at) => beat - (beats[at] as number));

/** The mean of the intervals that are like most others. */
export function steady(intervals: number[]): number | null {
  return steadyOf(intervals.filter(isInterval).sort((a, b) => a - b));
}

const isInterval = (interval: number) => Number.isFinite(interval) && interval > 0;

function steadyOf(sorted: number[]): number | null {
  const middle = medianOf(sorted);
  if (middle === null) return null;
  let sum = 0;
  let count = 0;
  for (const interval of sorted) {
    if (Math.abs(interval / middle - 1) > STEADY_SHARE) continue;
    sum += interval;
    count++;
  }
  return count > 0 ? sum / count : middle;
}

function medianOf(sorted: number[]): number | null {
  const [low, high] = [sorted[(sorted.length - 1) >> 1], sorted[sorted.length >> 1]];
  return low === undefined || high === undefined ? null : (low + high) / 2;
}

/** How many beats most bars have; of two that are as frequent, the greater number. */
export function barLength(beats: number[], downbeats: number[]): number | null {
  if (downbeats.length < 3) return null;
  const places = new Map(beats.map((beat, at) => [beat, at]));
  const counts = new Map<number, number>();
  for (const [at, downbeat] of downbeats.slice(1).entries()) {
    const gap = (places.get(downbeat) as number) - (places.get(downbeats[at] as number) as number);
    if (gap >= MIN_BAR && gap <= MAX_BAR) counts.set(gap, (counts.get(gap) ?? 0) + 1);
  }
  const [best] = [...counts].sort(([a, times], [b, others]) => others - times || b - a);
  return best?.[0] ?? null;
}

/** Where the tempo stays the same. Neighbouring spans share a beat. */
export function tempoSpans(beats: number[]): TempoSpan[] {
  const last = beats.length - 1;
  if (last < WINDOW) return [];
  const intervals = intervalsOf(beats);
  const spans: TempoSpan[] = [];
  const add = (from: number, to: number) => {
    const step = steady(intervals.slice(from, to));
    if (step === null) return;
    const [fromSec, toSec] = [beats[from] as number, beats[to] as number];
    spans.push({
      fromSec: thousandths(fromSec),
      toSec: thousandths(toSec),
      bpm: tenths(60 / step),
    });
  };

  let from = 0;
  /** The span's intervals but for the last few, in order of length. */
  let settled: number[] = [];
  for (let at = WINDOW; at < last; at++) {
    const cut = at - WINDOW;
    if (cut > from) insert(settled, intervals[cut - 1] as number);
    if (cut - from < WINDOW) continue;
    const step = steadyOf(settled);
    if (step === null || !isOther(intervals.slice(cut, at), step)) continue;
    add(from, cut);
    from = cut;
    settled = [];
  }
  add(from, last);
  return spans;
}

function insert(sorted: number[], interval: number) {
  if (!isInterval(interval)) return;
  let at = sorted.length;
  while (at > 0 && (sorted[at - 1] as number) > interval) at--;
  sorted.splice(at, 0, interval);
}

/** Whether the intervals are all of another tempo, and so is their middle one. */
function isOther(intervals: number[], step: number): boolean {
  if (!intervals.every(isInterval)) return false;
  const differs = (share: number) => Math.abs(share - 1) > CHANGE_SHARE;
  const shares = intervals.map((interval) => step / interval).sort((a, b) => a - b);
  return shares.every(differs) && differs(medianOf(shares) as number);
}
