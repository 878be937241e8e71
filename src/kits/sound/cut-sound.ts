import { roundedTo } from "../../models/runtime/rounded.ts";

/** Loudness with true peaks, and near silence of some length. */
export const SOUND_FILTERS = "ebur128=peak=true,silencedetect=noise=-45dB:d=0.6";

/** What is as quiet as this is silent. */
const SILENT_LUFS = -70;
const QUIET_LUFS = -18;
const LOUD_LUFS = -11;
const SAFE_PEAK_DB = -1;
const JUMP_LU = 8;
const LONG_SILENCE_SEC = 1.5;
const CURVE_POINTS = 90;
const TOLERANCE_SEC = 1e-6;
/** The begin of a silence, its end, or how loud it is at a time. An hour has 36,000 of them. */
const MOMENTS = /silence_start: (\S+)|silence_end: (\S+)|\bt:\s*(\S+)\s+TARGET:.*?\bS:\s*(\S+)/g;

/** The peaks of left and right up to a time. */
const SIDES = /\bTPK:\s+(\S+)\s+(\S+) dBFS/;
/** An open socket's noise and what leaks over from the other side are quieter by more than this. */
const BESIDE_DB = 40;

/** Times are in seconds. */
export type CutSound = {
  integratedLufs: number | null;
  rangeLu: number | null;
  truePeakDb: number | null;
  /** The only side that has sound, if only one has. */
  onlySide?: "left" | "right";
  silences: { from: number; to: number }[];
  /** The loudness of the last three seconds, about once a second. */
  shortTerm: [at: number, lufs: number][];
};

const tenths = roundedTo(1);
const hundredths = roundedTo(2);

function numberOf(text: string | undefined): number | null {
  const number = Number.parseFloat(text ?? "");
  return Number.isFinite(number) ? number : null;
}

/** Reads what ffmpeg prints of a sound under filters such as `SOUND_FILTERS`. */
export function parseCutSound(log: string, offset = 0): CutSound {
  const { silences, shortTerm } = readMoments(log, offset);
  const at = log.lastIndexOf("Summary:");
  const summary = at < 0 ? "" : log.slice(at);
  const told = (form: RegExp) => numberOf(form.exec(summary)?.[1]);
  const integrated = told(/Integrated loudness:\s*I:\s*(\S+) LUFS/);
  return {
    integratedLufs: integrated !== null && integrated > SILENT_LUFS ? integrated : null,
    rangeLu: told(/Loudness range:\s*LRA:\s*(\S+) LU/),
    truePeakDb: told(/True peak:\s*Peak:\s*(\S+) dBFS/),
    ...onlySideOf(log),
    silences,
    shortTerm,
  };
}

function onlySideOf(log: string): Pick<CutSound, "onlySide"> {
  const [, ...sides] = SIDES.exec(log.slice(log.lastIndexOf(" TPK:"))) ?? [];
  const [left = 0, right = 0] = sides.map((peak) => numberOf(peak) ?? Number.NEGATIVE_INFINITY);
  if (left - right > BESIDE_DB) return { onlySide: "left" };
  return right - left > BESIDE_DB ? { onlySide: "right" } : {};
}

function readMoments(log: string, offset: number): Pick<CutSound, "silences" | "shortTerm"> {
  const silences: CutSound["silences"] = [];
  const shortTerm: CutSound["shortTerm"] = [];
  let silentFrom: number | null = null;
  let lastSec: number | null = null;
  let nextSec = 1;
  const close = (to: number | null) => {
    if (silentFrom !== null && to !== null && to >= silentFrom) {
      silences.push({ from: hundredths(silentFrom + offset), to: hundredths(to + offset) });
    }
    silentFrom = null;
  };
  for (const [, start, end, time, loudness] of log.matchAll(MOMENTS)) {
    if (start) silentFrom = Math.max(0, numberOf(start) ?? 0);
    if (end) close(numberOf(end));
    const sec = numberOf(time);
    if (sec === null) continue;
    lastSec = sec;
    if (sec < nextSec - TOLERANCE_SEC) continue;
    nextSec = Math.floor(sec + TOLERANCE_SEC) + 1;
    const lufs = numberOf(loudness);
    if (lufs !== null && lufs > SILENT_LUFS) {
      shortTerm.push([hundredths(sec + offset), tenths(lufs)]);
    }
  }
  close(lastSec);
  return { silences, shortTerm };
}

const IN_SECONDS = {
  moment: (at: number) => `${at} s`,
  span: (from: number, to: number) => `${from}–${to} s`,
};

/** What somebody who listens would say of a cut's sound. `words` say when. */
export function soundNotes(
  {
    integratedLufs,
    truePeakDb,
    silences,
    shortTerm,
  }: Pick<CutSound, "integratedLufs" | "truePeakDb" | "silences" | "shortTerm">,
  words = IN_SECONDS,
): string[] {
  const notes: string[] = [];
  const usual = `(${integratedLufs} LUFS; about -14 is usual for social video)`;
  if (integratedLufs === null) notes.push("The range is silent: no sound was heard at all.");
  else if (integratedLufs < QUIET_LUFS) notes.push(`Quiet overall ${usual}.`);
  else if (integratedLufs > LOUD_LUFS) notes.push(`Loud overall ${usual}.`);
  if (truePeakDb !== null && truePeakDb > SAFE_PEAK_DB) {
    notes.push(
      `Peaks reach ${truePeakDb} dBFS: likely to distort after a platform re-encode (keep under -1).`,
    );
  }
  for (const [index, [at, lufs]] of shortTerm.entries()) {
    const before = shortTerm.slice(Math.max(0, index - 3), index);
    if (before.length < 3) continue;
    const excess = lufs - before.reduce((sum, [, one]) => sum + one, 0) / 3;
    if (excess < JUMP_LU) continue;
    const jump = `+${Math.round(excess)} LU against the seconds before`;
    notes.push(`Sudden jump in loudness at ${words.moment(at)} (${jump}).`);
  }
  const long = silences.filter(({ from, to }) => to - from >= LONG_SILENCE_SEC);
  if (long.length > 0) {
    notes.push(`Long silences: ${long.map(({ from, to }) => words.span(from, to)).join(", ")}.`);
  }
  return notes;
}

/** As many of a list's entries as there may be, spread evenly. */
export function thinCurve<Point>(points: Point[], most = CURVE_POINTS): Point[] {
  if (points.length <= most) return points;
  const step = points.length / most;
  return Array.from({ length: most }, (_, at) => points[Math.floor(at * step)] as Point);
}
