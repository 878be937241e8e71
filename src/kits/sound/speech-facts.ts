import type { SpeechFrame } from "../../core/answers/scans.ts";
import { roundedTo } from "../../models/runtime/rounded.ts";
import { MAX_LISTED } from "./levels.ts";

const VOICED = 0.5;
const AUDIBLE_DB = -55;
const BRIDGE_SEC = 0.3;
const SHORTEST_SPEECH_SEC = 0.2;
const FLOOR_DB = -90;
const TOLERANCE_SEC = 1e-6;

type Span = [from: number, to: number];

const hundredths = roundedTo(2);

/** Of full scale. */
export function dbOf(rms: number): number {
  return rms > 0 ? Math.max(FLOOR_DB, 20 * Math.log10(rms)) : FLOOR_DB;
}

export function quantile(values: number[], fraction: number): number | null {
  const rising = values.toSorted((a, b) => a - b);
  return rising[Math.min(values.length - 1, Math.floor(values.length * fraction))] ?? null;
}

/** Where somebody speaks in a stretch, how loud, and how quiet it gets between the words. */
export function speechFacts(frames: SpeechFrame[], from: number, to: number) {
  const heard = frames
    .filter(({ fromSec, toSec }) => Number.isFinite(fromSec) && Number.isFinite(toSec))
    .filter(({ fromSec, toSec }) => toSec > fromSec && toSec > from && fromSec < to)
    .sort((a, b) => a.fromSec - b.fromSec || a.toSec - b.toSec)
    .map(({ fromSec, toSec, voiceProbability, rms }) => {
      const db = dbOf(rms);
      return { fromSec, toSec, db, isVoiced: voiceProbability >= VOICED && db > AUDIBLE_DB };
    });
  const clipped = (start: number, end: number): Span => [Math.max(from, start), Math.min(to, end)];
  const spans = spansOf(heard.filter(({ isVoiced }) => isVoiced))
    .filter(([start, end]) => end - start >= SHORTEST_SPEECH_SEC)
    .map(([start, end]) => clipped(start, end));

  let speechSec = 0;
  const all: number[] = [];
  const voices: number[] = [];
  let next = 0;
  for (const { fromSec, toSec, db, isVoiced } of heard) {
    const [start, end] = clipped(fromSec, toSec);
    while ((spans[next]?.[1] ?? Number.POSITIVE_INFINITY) < end - TOLERANCE_SEC) next++;
    const span = spans[next];
    if (!span || start < span[0] - TOLERANCE_SEC) continue;
    speechSec += end - start;
    all.push(db);
    if (isVoiced) voices.push(db);
  }
  const whole = (db: number | null) => (db === null ? null : Math.round(db));
  return {
    spans: spans.slice(0, MAX_LISTED).map((span) => span.map(hundredths)),
    ...(spans.length > MAX_LISTED && { spansTotal: spans.length }),
    speechSec: roundedTo(1)(speechSec),
    voiceDb: whole(quantile(voices, 0.5)),
    gapsDb: whole(quantile(all, 0.1)),
  };
}

/** Joins frames that lie close to each other. */
function spansOf(frames: { fromSec: number; toSec: number }[]): Span[] {
  const spans: Span[] = [];
  for (const { fromSec, toSec } of frames) {
    const last = spans.at(-1);
    if (last && fromSec - last[1] <= BRIDGE_SEC + TOLERANCE_SEC) last[1] = Math.max(last[1], toSec);
    else spans.push([fromSec, toSec]);
  }
  return spans;
}
