import type { FrameEmbeddings } from "../../core/answers/scans.ts";
import { roundedTo, thousandths } from "../../models/runtime/rounded.ts";

/** How well each frame of a source fits what is looked for. */
export type Scored<T> = { source: T; times: Float32Array; scores: Float64Array };
export type Hit<T> = {
  source: T;
  /** In seconds. */
  t: number;
  score: number;
  /** How far it stands out from all other frames, from 0 to 1. Missing where there are too few. */
  strength?: number;
};

/** Two hits in one source are at least so far apart. */
const HIT_SPREAD_SEC = 3;
/** A hit so many standard deviations above the rest has no strength, and so many more make it full. */
const FROM_Z = 2;
const SPAN_Z = 2.5;
const LEAST_REST = 3;
const LEAST_DEVIATION = 1e-9;
const hundredths = roundedTo(2);

export function scoresOf({ dim, times, vectors }: FrameEmbeddings, query: Float32Array) {
  const scores = new Float64Array(times.length);
  for (let frame = 0, at = 0; frame < scores.length; frame++) {
    let sum = 0;
    for (let part = 0; part < dim; part++)
      sum += (vectors[at++] as number) * (query[part] as number);
    scores[frame] = sum;
  }
  return scores;
}

/** The best moments of all sources, the best one first. */
export function rankHits<T>(ready: Scored<T>[], top: number): Hit<T>[] {
  const spread = spreadOf(ready);
  return ready
    .flatMap((scored) => candidates(scored, top))
    .sort((a, b) => b.score - a.score)
    .slice(0, top)
    .map(({ of, t, score }) => {
      const strength = strengthOf(t, score, of, spread);
      return {
        source: of.source,
        t: hundredths(t) + 0,
        score: thousandths(score) + 0,
        ...(strength !== null && { strength }),
      };
    });
}

function candidates<T>(of: Scored<T>, top: number) {
  const { times, scores } = of;
  const order = Array.from(scores.keys()).sort(
    (a, b) => (scores[b] as number) - (scores[a] as number),
  );
  const taken: { of: Scored<T>; t: number; score: number }[] = [];
  for (const frame of order) {
    if (taken.length === top) break;
    const t = times[frame] as number;
    if (taken.some((other) => Math.abs(other.t - t) < HIT_SPREAD_SEC)) continue;
    taken.push({ of, t, score: scores[frame] as number });
  }
  return taken;
}

type Spread = { count: number; mean: number; squares: number; ready: Scored<unknown>[] };

function spreadOf(ready: Scored<unknown>[]): Spread {
  const count = ready.reduce((sum, { scores }) => sum + scores.length, 0);
  let sum = 0;
  for (const { scores } of ready) for (const score of scores) sum += score;
  const mean = count === 0 ? 0 : sum / count;
  let squares = 0;
  for (const { scores } of ready) for (const score of scores) squares += (score - mean) ** 2;
  return { count, mean, squares, ready };
}

/** Against all frames but those around the hit, which show the same. */
function strengthOf(
  t: number,
  score: number,
  of: Scored<unknown>,
  { count, mean, squares, ready }: Spread,
): number | null {
  const isNear = (time: number) => Math.abs(time - t) < HIT_SPREAD_SEC;
  let [near, nearSum, nearSquares] = [0, 0, 0];
  for (const [frame, time] of of.times.entries()) {
    if (!isNear(time)) continue;
    const off = (of.scores[frame] as number) - mean;
    near++;
    nearSum += off;
    nearSquares += off ** 2;
  }
  const rest = count - near;
  if (rest < LEAST_REST) return null;
  const off = nearSum / rest;
  let restMean = mean - off;
  let variance = (squares - nearSquares) / rest - off ** 2;
  if (variance <= 1e-12 * Math.max(squares / rest, (squares - nearSquares) / rest, off ** 2)) {
    // Too little is left of the difference to go by.
    const others = ready.flatMap((one) =>
      [...one.scores].filter((_, frame) => one !== of || !isNear(one.times[frame] as number)),
    );
    restMean = others.reduce((sum, one) => sum + one, 0) / rest;
    variance = others.reduce((sum, one) => sum + (one - restMean) ** 2, 0) / rest;
  }
  const deviation = Math.sqrt(Math.max(0, variance));
  const isEven = deviation < LEAST_DEVIATION; // all is the same, but for how it is rounded
  const strength = ((score - restMean) / (isEven ? 1 : deviation) - FROM_Z) / SPAN_Z;
  return hundredths(Math.min(1, Math.max(0, strength)));
}
