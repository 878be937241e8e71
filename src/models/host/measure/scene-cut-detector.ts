/** The time of the first frame after a change, in seconds, and how great the change is. */
export type SceneCutCandidate = { timestamp: number; score: number };
export type HsvFrame = { h: Uint8Array; s: Uint8Array; v: Uint8Array };

const THRESHOLD = 27;
/** In a row of changes, a cut is this many times as great as those beside it. */
const RUN_SPIKE_RATIO = 1.8;
const RUN_GAP = 1.5;
const DEFAULT_MIN_SCENE_LEN_SEC = 0.5;

type Options = { minSceneLenSec?: number };

/** Finds the cuts in a film's frames, which come one by one and all in one size. */
export function sceneCutDetector({ threshold = THRESHOLD } = {}) {
  const candidates: SceneCutCandidate[] = [];
  let previous: HsvFrame | undefined;
  return {
    add(timestamp: number, rgba: Uint8Array) {
      const frame = rgbaToHsv(rgba);
      const score = previous ? hsvFrameScore(previous, frame) : 0;
      if (score > threshold) candidates.push({ timestamp, score });
      previous = frame;
    },
    cuts: (intervalSec: number, options?: Options) =>
      consolidateSceneCuts(candidates, intervalSec, options),
  };
}

/** Each value is a byte: for a hue, 0 to 255 is once around the circle. */
export function rgbaToHsv(rgba: Uint8Array): HsvFrame {
  const points = Math.floor(rgba.length / 4);
  const [h, s, v] = [new Uint8Array(points), new Uint8Array(points), new Uint8Array(points)];
  for (let at = 0; at < points; at++) {
    const r = (rgba[at * 4] as number) / 255;
    const g = (rgba[at * 4 + 1] as number) / 255;
    const b = (rgba[at * 4 + 2] as number) / 255;
    const most = Math.max(r, g, b);
    const range = most - Math.min(r, g, b);
    let hue = 0;
    if (range > 0) {
      if (most === r) hue = ((g - b) / range + 6) % 6;
      else if (most === g) hue = (b - r) / range + 2;
      else hue = (r - g) / range + 4;
    }
    h[at] = Math.round((hue / 6) * 255);
    s[at] = most === 0 ? 0 : Math.round((range / most) * 255);
    v[at] = Math.round(most * 255);
  }
  return { h, s, v };
}

/** The mean difference of two frames' values. */
export function hsvFrameScore(before: HsvFrame, after: HsvFrame): number {
  const points = after.h.length;
  let sum = 0;
  for (let at = 0; at < points; at++) {
    const turn = Math.abs((after.h[at] as number) - (before.h[at] as number));
    sum += turn > 128 ? 256 - turn : turn;
    sum += Math.abs((after.s[at] as number) - (before.s[at] as number));
    sum += Math.abs((after.v[at] as number) - (before.v[at] as number));
  }
  return points === 0 ? 0 : sum / (3 * points);
}

/** Leaves out what isn't a cut but a fade, a fast pan or a flicker, and shots that are too short. */
export function consolidateSceneCuts(
  candidates: readonly SceneCutCandidate[],
  intervalSec: number,
  { minSceneLenSec = DEFAULT_MIN_SCENE_LEN_SEC }: Options = {},
): SceneCutCandidate[] {
  const runs: SceneCutCandidate[][] = [];
  for (const candidate of candidates.toSorted((a, b) => a.timestamp - b.timestamp)) {
    const run = runs.at(-1);
    const last = run?.at(-1);
    const follows = last && candidate.timestamp - last.timestamp <= RUN_GAP * intervalSec;
    if (follows) run?.push(candidate);
    else runs.push([candidate]);
  }
  const kept: SceneCutCandidate[] = [];
  for (const cut of runs.flatMap((run) => run.filter(standsOut))) {
    const last = kept.at(-1);
    if (!last || cut.timestamp - last.timestamp >= minSceneLenSec) kept.push(cut);
  }
  return kept;
}

function standsOut({ score }: SceneCutCandidate, at: number, run: SceneCutCandidate[]): boolean {
  const beside = [run[at - 1], run[at + 1]].flatMap((neighbour) => neighbour?.score ?? []);
  const mean = beside.reduce((sum, other) => sum + other, 0) / beside.length;
  return beside.length === 0 || score >= RUN_SPIKE_RATIO * mean;
}
