import { durationInPlace, probeSound, readSoundInPlace } from "../../runtime/sound/sound.ts";
import { pcm16, WavWriter } from "../../runtime/sound/wav-writer.ts";
import { DEMUCS_RATE } from "./demucs-spectra.ts";
import type { Stereo } from "./separation-model.ts";
import { SourcesSplit } from "./sources-split.ts";

const MAX_RUNNING_PROGRESS = 0.99;

type Programs = { ffmpeg: string; ffprobe: string };
type Tools = Programs & {
  sourcesOf(left: Float32Array, right: Float32Array): Promise<Stereo[]>;
};

export type SourcesJob = {
  path: string;
  /** Where each source goes, in the model's order. */
  outs: string[];
  /** Where all goes that belongs to no source. */
  restOut?: string;
};
export type VoiceJob = { path: string; voiceOut: string; backgroundOut: string };
export type Separated = { frames: number; sampleRate: number; durationSec: number };

type Progress = (fraction: number) => void;

/** Writes each source of a file's sound. Null for a file without sound. */
export async function separateSources(
  { ffmpeg, ffprobe, sourcesOf }: Tools,
  { path, outs, restOut }: SourcesJob,
  onProgress: Progress,
  signal: AbortSignal,
): Promise<Separated | null> {
  const sound = await probeSound(ffprobe, path, signal);
  if (!sound) return null;
  const expected = Math.max(1, Math.round(durationInPlace(sound) * DEMUCS_RATE));

  await using steps = new AsyncDisposableStack();
  const writers: WavWriter[] = [];
  for (const out of restOut === undefined ? outs : [...outs, restOut]) {
    // What is too long for such a file is refused now, and not after hours.
    const writer = await WavWriter.open(out, { channels: 2, sampleRate: DEMUCS_RATE }, expected);
    writers.push(steps.adopt(writer, (opened) => opened.abandon()));
  }
  let written = 0;
  const split = new SourcesSplit(
    outs.length,
    (left, right) => {
      signal.throwIfAborted();
      return sourcesOf(left, right);
    },
    async (sources, rest) => {
      const sounds = [...sources, rest];
      for (const [at, writer] of writers.entries()) {
        await writer.write(pcm16(...(sounds[at] as Stereo)));
      }
      written += rest[0].length;
      onProgress(Math.min(MAX_RUNNING_PROGRESS, written / expected));
    },
  );
  const take = (block: Float32Array[]) => split.push(block);
  const { channels } = sound;
  const read = await readSoundInPlace(ffmpeg, path, sound, channels, take, DEMUCS_RATE, signal);
  if (read === 0) return null;
  const frames = await split.finish();
  signal.throwIfAborted();
  steps.move(); // from here on the files are whole
  await Promise.all(writers.map((writer) => writer.close()));
  onProgress(1);
  return { frames, sampleRate: DEMUCS_RATE, durationSec: frames / DEMUCS_RATE };
}

/** Writes the voice of a recording, and everything else. */
export function separateVoice(
  {
    voiceOf,
    ...programs
  }: Programs & { voiceOf(left: Float32Array, right: Float32Array): Promise<Stereo> },
  { path, voiceOut, backgroundOut }: VoiceJob,
  onProgress: Progress,
  signal: AbortSignal,
): Promise<Separated | null> {
  const sourcesOf = async (left: Float32Array, right: Float32Array) => [await voiceOf(left, right)];
  const job = { path, outs: [voiceOut], restOut: backgroundOut };
  return separateSources({ ...programs, sourcesOf }, job, onProgress, signal);
}
