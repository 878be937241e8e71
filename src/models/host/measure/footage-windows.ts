type Segment = { start: number; end: number };
/** A short part of a film, in seconds, and where its pictures are taken. */
export type FootageWindow = Segment & { frames: number[] };

const MAX_SEMANTIC_SPAN_SEC = 12;
const FOOTAGE_SHOT_SEC = 5;
const MIN_SPAN_SEC = 0.4;
const FRAME_AT = [0.15, 0.5, 0.85];

/** Chooses the windows that show a film best: each lies within one shot. */
export function footageWindows(
  cuts: readonly number[],
  durationSec: number,
  most: number,
): FootageWindow[] {
  const segments = capSegments(analysisSegmentsFromCuts(cuts, durationSec), most);
  return segments.map((segment) => {
    const length = Math.min(FOOTAGE_SHOT_SEC, segment.end - segment.start);
    const start = segment.start + (segment.end - segment.start - length) / 2;
    const frames = FRAME_AT.map((share) => start + length * share);
    return { start, end: start + length, frames };
  });
}

/** A film's shots; long ones are divided evenly. */
export function analysisSegmentsFromCuts(cuts: readonly number[], durationSec: number): Segment[] {
  const inner = cuts.filter((cut) => cut > 0.3 && cut < durationSec - 0.1).sort((a, b) => a - b);
  const segments: Segment[] = [];
  let start = 0;
  for (const end of [...inner, durationSec]) {
    const span = end - start;
    const pieces = span > MIN_SPAN_SEC ? Math.ceil(span / MAX_SEMANTIC_SPAN_SEC) : 0;
    for (let k = 0; k < pieces; k++) {
      const at = (piece: number) => start + (span * piece) / pieces;
      segments.push({ start: at(k), end: at(k + 1) });
    }
    start = end;
  }
  return segments.length > 0 ? segments : [{ start: 0, end: durationSec }];
}

/** Not more than `most` of them, spread over the whole film. */
export function capSegments(segments: Segment[], most: number): Segment[] {
  if (segments.length <= most) return segments;
  const step = segments.length / most;
  return Array.from({ length: most }, (_, at) => segments[Math.floor(at * step)] as Segment);
}
