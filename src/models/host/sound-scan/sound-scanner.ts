/*
 * Feeds one stream of sound to just those measures that are asked for. Peaks and loudness get the
 * separate channels, while level and speech share one mono mix, which is brought to another rate
 * for speech. Each push has to be awaited before the next, and the results are collected after the
 * last one.
 */
import type { SoundScanResult } from "../../../core/answers/scans.ts";
import { MonoMixer, monoAtRate } from "../../runtime/sound/mono.ts";
import { levelMeter } from "./level-meter.ts";
import { LongSpeechReader, SPEECH_PART_SEC } from "./long-speech.ts";
import { LoudnessMeter } from "./loudness-meter.ts";
import { peakReader } from "./peak-reader.ts";
import { SPEECH_ACTIVITY_RATE, speechActivityReader } from "./speech-activity.ts";

/** What a scan expects of the sound that it gets. */
export type SoundShape = { sampleRate: number; channels: number; frames: number };

/** Takes all wanted measures of a stream of sound at once. */
export async function soundScanner(shape: SoundShape, want: readonly string[]) {
  const owned = new AsyncDisposableStack();
  const { sampleRate, channels, frames } = shape;
  const peaks = want.includes("peaks") ? peakReader(frames, sampleRate) : null;
  const level = want.includes("level") ? levelMeter(sampleRate) : null;
  const loudness = want.includes("loudness") ? new LoudnessMeter(sampleRate, channels) : null;
  // A sound of exactly 60 s still goes to the single reader.
  const isLong = frames / sampleRate > SPEECH_PART_SEC;
  const listener = () => (isLong ? new LongSpeechReader() : speechActivityReader());
  const speech = want.includes("speech") ? owned.use(await listener()) : null;
  const mixer = new MonoMixer();
  const forSpeech = monoAtRate(sampleRate, SPEECH_ACTIVITY_RATE);

  return {
    async push(block: Float32Array[]) {
      peaks?.push(block);
      loudness?.push(block);
      if (!level && !speech) return;
      const mono = mixer.mix(block);
      level?.push(mono);
      // The long reader waits here while its threads are busy, which holds back whoever feeds the
      // scanner.
      await speech?.push(forSpeech([mono]));
    },

    async finish(): Promise<SoundScanResult> {
      // An unwanted measure is null, and spreading null adds no key. The duration follows from the
      // announced frames, not from what was pushed.
      return {
        durationSec: frames / sampleRate,
        ...(peaks && { peaks: peaks.bins }),
        ...(level && { level: level.db() }),
        ...(loudness && { loudness: finiteOrNull(loudness.integrated()) }),
        ...(speech && { speech: await speech.finish() }),
      };
    },

    /** A scan that was stopped has memory and threads to free as well. */
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  };
}

/**
 * Loudness is -Infinity where no block passes the gates.
 */
const finiteOrNull = (value: number) => (Number.isFinite(value) ? value : null);
