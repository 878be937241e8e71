/*
 * Turns a scan's voice frames into the facts an agent is told about speech. packFrames flattens
 * the frames into one array of numbers, which speechFacts then walks twice: first to join voiced
 * frames into spans, then to add up the time and loudness inside them. Both walks rely on frames
 * in the order of their times. Long scans are worked through in portions, with a pause for other
 * work between them.
 */
import type { SpeechFrame } from "../../core/answers/scans.ts";
import { breather } from "../../models/runtime/breather.ts";
import { roundedTo } from "../../models/runtime/rounded.ts";
import { MAX_LISTED } from "./levels.ts";

const VOICED = 0.5;
const AUDIBLE_DB = -55;
const BRIDGE_SEC = 0.3;
const SHORTEST_SPEECH_SEC = 0.2;
const FLOOR_DB = -90;
/**
 * Absorbs floating-point error: 0.8 - 0.5 comes out slightly above 0.3 and would otherwise break a
 * span at a pause of exactly 0.3 s.
 */
const TOLERANCE_SEC = 1e-6;
const FRAMES_AT_ONCE = 10_000;

type Span = [from: number, to: number];
/** Frames in the order of their times, as a scan gives them. Each has four numbers: an hour has 360,000. */
export type PackedFrames = Float64Array;

const hundredths = roundedTo(2);

export async function packFrames(frames: SpeechFrame[]): Promise<PackedFrames> {
  const breathe = breather();
  const packed = new Float64Array(4 * frames.length);
  let at = 0;
  for (const { fromSec, toSec, voiceProbability, rms } of frames) {
    if (at % (4 * FRAMES_AT_ONCE) === 0) await breathe();
    // Written as a negation so that a time of NaN is dropped along with empty and reversed frames.
    if (!(toSec > fromSec)) continue;
    packed[at++] = fromSec;
    packed[at++] = toSec;
    packed[at++] = voiceProbability;
    packed[at++] = dbOf(rms);
  }
  // Dropped frames leave unused room at the end, which must not be read as frames at 0 s.
  return packed.subarray(0, at);
}

/** Of full scale. */
export function dbOf(rms: number): number {
  // An rms of 0.1 is -20 dB. Zero would give minus infinity, so silence is held at the floor.
  return rms > 0 ? Math.max(FLOOR_DB, 20 * Math.log10(rms)) : FLOOR_DB;
}

export function quantile(values: Iterable<number>, fraction: number): number | null {
  const rising = Float64Array.from(values).sort();
  // For 130 values and 0.1 this takes index 13 of the sorted copy. With no values the index is -1,
  // which gives null.
  return rising[Math.min(rising.length - 1, Math.floor(rising.length * fraction))] ?? null;
}

/** Where somebody speaks in a stretch, how loud, and how quiet it gets between the words. */
export async function speechFacts(frames: PackedFrames, from: number, to: number) {
  const breathe = breather();
  const number = (at: number) => frames[at] as number;
  const isVoiced = (at: number) => number(at + 2) >= VOICED && number(at + 3) > AUDIBLE_DB;
  /** Visits each frame that overlaps the stretch. */
  const each = async (visit: (at: number, start: number, end: number) => void) => {
    for (let at = 0; at < frames.length; at += 4) {
      if (at % (4 * FRAMES_AT_ONCE) === 0) await breathe();
      const [start, end] = [number(at), number(at + 1)];
      if (end > from && start < to) visit(at, start, end);
    }
  };

  const voiced: Span[] = [];
  await each((at, start, end) => {
    if (!isVoiced(at)) return;
    const last = voiced.at(-1);
    const isNear = last !== undefined && start - last[1] <= BRIDGE_SEC + TOLERANCE_SEC;
    if (isNear) last[1] = Math.max(last[1], end);
    else voiced.push([start, end]);
  });
  // Length is judged before the ends are cut to the stretch, so an edge frame that sticks out
  // counts whole.
  const spans = voiced
    .filter(([start, end]) => end - start >= SHORTEST_SPEECH_SEC)
    .map(([start, end]): Span => [Math.max(from, start), Math.min(to, end)]);

  let speechSec = 0;
  let next = 0;
  const all: number[] = [];
  const voices: number[] = [];
  await each((at, begun, ended) => {
    const [start, end] = [Math.max(from, begun), Math.min(to, ended)];
    // Moves on past spans that end before this frame does. It never goes back, which works because
    // frames and spans both rise in time.
    while ((spans[next]?.[1] ?? Number.POSITIVE_INFINITY) < end - TOLERANCE_SEC) next++;
    const span = spans[next];
    if (!span || start < span[0] - TOLERANCE_SEC) return;
    speechSec += end - start;
    // Bridged pauses count here but not among the voices, so the low tenth tells how quiet it gets
    // between words.
    all.push(number(at + 3));
    if (isVoiced(at)) voices.push(number(at + 3));
  });
  const whole = (db: number | null) => (db === null ? null : Math.round(db));
  return {
    spans: spans.slice(0, MAX_LISTED).map((span) => span.map(hundredths)),
    ...(spans.length > MAX_LISTED && { spansTotal: spans.length }),
    speechSec: roundedTo(1)(speechSec),
    voiceDb: whole(quantile(voices, 0.5)),
    gapsDb: whole(quantile(all, 0.1)),
  };
}
