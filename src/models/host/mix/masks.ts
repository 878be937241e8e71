import type { NativeExportMix } from "../../../core/payloads/exports.ts";

export type MaskRange = NonNullable<NativeExportMix["plan"]["clips"][number]["masks"]>[number];

/** Outside of a masked word, so that nothing of it is heard. */
const FADE_SEC = 0.005;

/**
 * Says what happens to the sound at a time of its source; whatever that is called, it silences it
 * there. Words may come in any order, and lie over each other where several people speak. A mix asks for
 * one time after the other, so each time begins where the last one ended.
 */
export function maskedAudioAt(words: MaskRange[]): (sourceSec: number) => string | undefined {
  const ranges = maskedIn(words);
  let next = 0;
  let lastSec = -Infinity;
  return (sourceSec) => {
    if (sourceSec < lastSec) next = 0;
    lastSec = sourceSec;
    while (next < ranges.length && (ranges[next] as MaskRange).end <= sourceSec) next++;
    const range = ranges[next];
    return range && range.start <= sourceSec ? range.audio : undefined;
  };
}

/** The gain around masked words, asked for like their masks: a hard edge within a voice would click. */
export function maskGainAt(words: MaskRange[]): (sourceSec: number) => number {
  const ranges = maskedIn(words);
  let next = 0;
  let lastEnd = -Infinity;
  let lastSec = -Infinity;
  return (sourceSec) => {
    if (sourceSec < lastSec) {
      next = 0;
      lastEnd = -Infinity;
    }
    lastSec = sourceSec;
    for (; (ranges[next]?.end ?? Infinity) <= sourceSec; next++) {
      lastEnd = Math.max(lastEnd, (ranges[next] as MaskRange).end);
    }
    const away = Math.min(sourceSec - lastEnd, (ranges[next]?.start ?? Infinity) - sourceSec);
    return Math.min(1, Math.max(0, away / FADE_SEC));
  };
}

const maskedIn = (words: MaskRange[]) =>
  words.filter(({ audio, start, end }) => audio && end > start).sort((a, b) => a.start - b.start);
