/*
 * Turns a beat analysis into the answer an agent reads. Every beat is first given its place in the
 * bar, then the rows are narrowed by the call's arguments and capped. Fields such as the tempo
 * spans or the analysed length appear only when they add something.
 */
import type { BeatAnalysis } from "../../core/answers/analysis.ts";
import { numberOr } from "../media/picture-source.ts";

const MAX_BEATS = 1000;
const TOLERANCE_SEC = 1e-6;
const MISSING_SEC = 1;

type BeatRow = { at: number; downbeat?: true; beatInBar?: number };

/** What an agent reads of a sound's beats, as far as it asked for them. */
export function beatReport(analysis: BeatAnalysis, args: Record<string, unknown>) {
  const { bpm, beatsPerBar, tempo, durationSec, analysedSec, beats } = analysis;
  // Both ends are widened a little, so a beat at 0.9999995 still counts for a `from` of 1.
  const from = numberOr(args.from, 0) - TOLERANCE_SEC;
  const to = numberOr(args.to, Number.POSITIVE_INFINITY) + TOLERANCE_SEC;
  // Counting comes before filtering, so a beat keeps its number even if `from` falls in the middle
  // of a bar.
  const rows = rowsOf(analysis)
    .filter(({ at }) => at >= from && at <= to)
    .filter(({ downbeat }) => downbeat || args.downbeatsOnly !== true);
  return {
    ok: true,
    bpm,
    beatsPerBar,
    ...(tempo.length > 1 && { tempo }),
    durationSec,
    ...(durationSec - analysedSec > MISSING_SEC && { analysedSec }),
    beats: rows.slice(0, MAX_BEATS),
    ...(rows.length > MAX_BEATS && {
      beatsTotal: rows.length,
      next: "Narrow with from/to to read the rest.",
    }),
    ...(beats.length === 0 && {
      note: "No beat was found: the sound has no steady pulse (speech, ambience, silence).",
    }),
  };
}

/** Beats before the first bar have no place in one. */
function rowsOf({ beats, downbeats }: BeatAnalysis): BeatRow[] {
  const firsts = new Set(downbeats);
  let inBar = 0;
  return beats.map((at) => {
    const isFirst = firsts.has(at);
    // Zero stays zero until the first downbeat, and a zero is left out of the row. Beats every
    // half second with downbeats at 1 and 3 count 0, 0, 1, 2, 3, 4, 1.
    inBar = isFirst ? 1 : inBar && inBar + 1;
    return { at, ...(isFirst && { downbeat: true }), ...(inBar && { beatInBar: inBar }) };
  });
}
