/*
 * Turns a media file into a beat analysis in two stages that each make up half of the progress.
 * Decoded blocks are mixed to mono and pushed into the mel frames as they arrive, so the samples
 * needn't all be held. Once finish has closed the frames, the model is asked about them and its
 * answers are summarized.
 */
import type { BeatAnalysis } from "../../../core/answers/analysis.ts";
import { MonoMixer } from "../../runtime/sound/mono.ts";
import { durationInPlace, probeSound, readSoundInPlace } from "../../runtime/sound/sound.ts";
import type { Logits } from "./beat-model.ts";
import { frameLogits } from "./frame-logits.ts";
import { BEAT_FPS, BEAT_RATE, LogMel } from "./log-mel.ts";
import { summarize } from "./summarize.ts";

/** What comes after an hour isn't analysed. */
const BEAT_MAX_SEC = 3600;
/**
 * One more than 3600 * 50, as both the start and the end of the hour have a frame.
 */
const MAX_FRAMES = Math.ceil(BEAT_MAX_SEC * BEAT_FPS) + 1;
const MIN_FRAMES = 16;

type Tools = {
  ffmpeg: string;
  ffprobe: string;
  logits(frames: Float32Array, count: number): Promise<Logits>;
};

/** Finds the beats of a file's sound. Null for a file without sound. */
export async function trackBeats(
  { ffmpeg, ffprobe, logits }: Tools,
  path: string,
  onProgress: (fraction: number) => void,
  signal: AbortSignal,
): Promise<BeatAnalysis | null> {
  const sound = await probeSound(ffprobe, path, signal);
  if (!sound) return null;
  // Without a known length a full hour is assumed, which keeps the progress from running ahead.
  const probedSec = sound.duration > 0 ? durationInPlace(sound) : BEAT_MAX_SEC;
  const expected = Math.max(1, Math.min(BEAT_MAX_SEC, probedSec) * BEAT_RATE);

  const heard = new LogMel(MAX_FRAMES);
  let pushed = 0;
  const mixer = new MonoMixer();
  const take = (block: Float32Array[]) => {
    // Later blocks are skipped without ending the read, whose own count gives the duration.
    if (heard.count >= MAX_FRAMES) return;
    const mono = mixer.mix(block);
    heard.push(mono);
    pushed += mono.length;
    onProgress(Math.min(0.5, (0.5 * pushed) / expected));
  };
  const { channels } = sound;
  const read = await readSoundInPlace(ffmpeg, path, sound, channels, take, BEAT_RATE, signal);
  if (read === 0) return null;

  const durationSec = read / BEAT_RATE;
  const { frames, count } = heard.finish();
  if (count < MIN_FRAMES) {
    const nothing = { beat: new Float32Array(0), downbeat: new Float32Array(0) };
    return summarize(nothing, durationSec, durationSec);
  }
  const found = await frameLogits(frames, count, logits, signal, (fraction) =>
    onProgress(0.5 + 0.5 * fraction),
  );
  return summarize(found, durationSec, Math.min(durationSec, BEAT_MAX_SEC));
}
