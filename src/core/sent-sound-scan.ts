import type { SoundScanResult, SpeechFrame } from "./answers/scans.ts";

const FIELDS = 4;

/**
 * What was found in a sound, on its way to who asked. An hour has 360,000 frames of speech: as records
 * they would hold up each process that passes them on for seconds.
 */
export type SentSoundScan = Omit<SoundScanResult, "speech"> & {
  speech?: { durationSec: number; frames: Float64Array };
};

export function packScan({ speech, ...found }: SoundScanResult): SentSoundScan {
  if (!speech) return found;
  const frames = new Float64Array(FIELDS * speech.frames.length);
  let at = 0;
  for (const { fromSec, toSec, voiceProbability, rms } of speech.frames) {
    frames[at++] = fromSec;
    frames[at++] = toSec;
    frames[at++] = voiceProbability;
    frames[at++] = rms;
  }
  return { ...found, speech: { durationSec: speech.durationSec, frames } };
}

export function unpackScan({ speech, ...found }: SentSoundScan): SoundScanResult {
  if (!speech) return found;
  const { durationSec, frames: packed } = speech;
  const number = (at: number) => packed[at] as number;
  const frames: SpeechFrame[] = [];
  for (let at = 0; at < packed.length; at += FIELDS) {
    frames.push({
      fromSec: number(at),
      toSec: number(at + 1),
      voiceProbability: number(at + 2),
      rms: number(at + 3),
    });
  }
  return { ...found, speech: { durationSec, frames } };
}
