import type { NativeExportMix } from "../../../core/payloads/exports.ts";

export type MaskRange = NonNullable<NativeExportMix["plan"]["clips"][number]["masks"]>[number];

/**
 * Says what happens to the sound at a time of its source; whatever that is called, it silences it
 * there. Words may come in any order, and lie over each other where several people speak. A mix asks for
 * one time after the other, so each time begins where the last one ended.
 */
export function maskedAudioAt(words: MaskRange[]): (sourceSec: number) => string | undefined {
  const ranges = words.filter(({ audio }) => audio).sort((a, b) => a.start - b.start);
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
