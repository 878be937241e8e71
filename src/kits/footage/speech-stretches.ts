/** In seconds. */
export type Span = [from: number, to: number];

/** From here on a voice is clear, and from there on there may be one. */
export const CLEAR_VOICE = 0.5;
export const ANY_VOICE = 0.15;
export const CLEAR_MIN_SEC = 1;
export const CLEAR_SHARE = 0.25;
/** So little speech never has a long noise around it recognised. */
export const PIECE_SEC = 30;

const TOUCHING_SEC = 1e-6;
const VAD_LINE = /start = (\d+(?:\.\d+)?), end = (\d+(?:\.\d+)?)/;

/** What the program for voices prints, which counts in hundredths of a second. */
export function parseVoiceSpans(output: string): Span[] {
  return output.split("\n").flatMap((line) => {
    const [, from, to] = VAD_LINE.exec(line) ?? [];
    return to === undefined ? [] : [[Number(from) / 100, Number(to) / 100] satisfies Span];
  });
}

export function overlap([a, b]: Span, [c, d]: Span): number {
  return Math.max(0, Math.min(b, d) - Math.max(a, c));
}

/** Where there may be voices and enough of them are clear. */
export function speechStretches(any: Span[], clear: Span[]): Span[] {
  const spans = any
    .filter(([from, to]) => Number.isFinite(from) && Number.isFinite(to) && to > from)
    .sort((a, b) => a[0] - b[0] || a[1] - b[1]);
  const kept: Span[] = [];
  for (const piece of spans.flatMap(piecesOf)) {
    const clearSec = clear.reduce((sum, one) => sum + overlap(piece, one), 0);
    const [from, to] = piece;
    if (clearSec < CLEAR_MIN_SEC || clearSec < CLEAR_SHARE * (to - from)) continue;
    const last = kept.at(-1);
    if (last && from - last[1] < TOUCHING_SEC) last[1] = Math.max(last[1], to);
    else kept.push(piece);
  }
  return kept;
}

function piecesOf([from, to]: Span): Span[] {
  const count = Math.max(1, Math.ceil((to - from) / PIECE_SEC));
  const length = (to - from) / count;
  return Array.from({ length: count }, (_, at) => [
    from + length * at,
    at === count - 1 ? to : from + length * (at + 1),
  ]);
}

/**
 * Has ffmpeg silence all else: the filter, and what the file says that the filter reads. One filter
 * that names every stretch would be too long for a day of talks.
 */
export function silenceOutside(stretches: Span[], file: string) {
  const times = stretches.map((span) => span.map((sec) => sec.toFixed(2)).join("-"));
  const orders = times.map((time) => `${time} [enter] volume volume 1, [leave] volume volume 0;\n`);
  // In larger blocks than these the beginning of a first word would be lost.
  return { filter: `asetnsamples=160,asendcmd=f=${file},volume=0`, orders: orders.join("") };
}
