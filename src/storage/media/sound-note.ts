/*
 * Turns a sound scan into a note that holds only what was measured: an undefined value leaves no
 * key, while a null loudness is kept. Voice frames are filtered, sorted and merged into speech,
 * and the gaps between become silences. Rounding comes last, so the thresholds are held against
 * exact times.
 */
import { thousandths } from "./media-facts.ts";

const MIN_VOICE_PROBABILITY = 0.5;
const MERGE_GAP_SEC = 0.05;
const MIN_SILENCE_SEC = 0.3;

type Range = { from: number; to: number };

type VoiceFrame = { fromSec: number; toSec: number; voiceProbability: number };

/** What the models lane finds in a file's sound, as far as it was asked. */
export type SoundScan = {
  durationSec?: number;
  level?: number;
  loudness?: number | null;
  speech?: { frames?: VoiceFrame[] };
};

export type SoundNote = {
  levelDb?: number;
  loudnessLufs?: number | null;
  speech?: Range[];
  silences?: Range[];
};

export function soundOf({ level, loudness, speech, durationSec }: SoundScan): SoundNote {
  return {
    ...(level !== undefined && { levelDb: level }),
    ...(loudness !== undefined && { loudnessLufs: loudness }),
    ...(speech?.frames && speechIn(speech.frames, durationSec)),
  };
}

function speechIn(frames: VoiceFrame[], durationSec?: number) {
  const valid = frames.filter(
    ({ fromSec, toSec, voiceProbability }) =>
      [fromSec, toSec, voiceProbability].every(Number.isFinite) && toSec >= fromSec,
  );
  const speech: Range[] = [];
  for (const { fromSec, toSec, voiceProbability } of valid.toSorted(
    (a, b) => a.fromSec - b.fromSec || a.toSec - b.toSec,
  )) {
    if (voiceProbability < MIN_VOICE_PROBABILITY) continue;
    const last = speech.at(-1);
    // Frames 1 to 2 and 2.04 to 3 become one range, 1 to 3. The maximum keeps a short frame inside
    // a longer one from cutting its end.
    if (last && fromSec - last.to <= MERGE_GAP_SEC) last.to = Math.max(last.to, toSec);
    else speech.push({ from: fromSec, to: toSec });
  }

  // Without a usable duration, the latest end of a valid frame, voiced or not, ends the sound.
  const endSec = Number.isFinite(durationSec)
    ? Math.max(0, Number(durationSec))
    : valid.reduce((latest, { toSec }) => Math.max(latest, toSec), 0);
  const silences: Range[] = [];
  let cursor = 0;
  // The empty range at the end closes the last gap: speech from 1 to 2 in 5 seconds gives silences
  // 0 to 1 and 2 to 5.
  for (const { from, to } of [...speech, { from: endSec, to: endSec }]) {
    if (from - cursor >= MIN_SILENCE_SEC) silences.push({ from: cursor, to: from });
    cursor = Math.max(cursor, to);
  }
  return { speech: rounded(speech), silences: rounded(silences) };
}

function rounded(ranges: Range[]): Range[] {
  return ranges.map(({ from, to }) => ({ from: thousandths(from), to: thousandths(to) }));
}
