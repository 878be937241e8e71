/*
 * Reads a file's sound block by block, brings it to mono at 48 kHz and writes a mix of the voice
 * as it was and the cleaned one. Blocks go through the resampler into the pass, which cuts them
 * into parts, asks wetOf for each part's cleaned sound and hands both to emit for mixing and
 * writing. The cleaned sound comes from the model or, if an earlier job left a file of the right
 * length, from that file.
 */
import { open } from "node:fs/promises";
import { giveBack } from "../../runtime/give-back.ts";
import { monoResampler } from "../../runtime/sound/mono-resampler.ts";
import { durationInPlace, probeSound, readSoundInPlace } from "../../runtime/sound/sound.ts";
import {
  pcm16,
  pcm16ToFloat,
  readWavMono,
  WavWriter,
  wavMonoSamples,
} from "../../runtime/sound/wav-writer.ts";
import { blendPcm } from "./blend.ts";
import { type DenoiseModel, DFN3 } from "./denoise-model.ts";
import { ThreadedEnhancer } from "./threaded-enhancer.ts";
import type { Graphs } from "./voice-enhancer.ts";
import { cleanVoicePass } from "./voice-pass.ts";

export const DENOISE_RATE = 48_000;
const MONO = { channels: 1, sampleRate: DENOISE_RATE };
const MODEL_PARTS = {
  limit: DFN3.chunkSeconds * DENOISE_RATE,
  overlap: (DFN3.overlapMs / 1000) * DENOISE_RATE,
};
/**
 * Samples read from a file have no seams to hide, so these parts need no overlap.
 */
const KEPT_PARTS = { limit: 4 * DENOISE_RATE, overlap: 0 };
/**
 * 1 is kept for the end, after the length has been checked.
 */
const MAX_RUNNING_PROGRESS = 0.99;

export type VoiceCleanJob = {
  path: string;
  /** From 0, the voice as it was, to 1. */
  strength: number;
  /** The voice as an earlier job cleaned it. */
  wet: string | null;
  /** Where the fully cleaned voice goes. */
  wetOut: string | null;
  mixOut: string;
};
/**
 * wetMade is true only if this job wrote the whole cleaned voice to wetOut.
 */
export type CleanedVoice = { samples: number; wetMade: boolean };

type Tools = { ffmpeg: string; ffprobe: string; model: DenoiseModel };

/** Takes the noise from a file's sound. Null for a file without sound. */
export async function cleanVoice(
  { ffmpeg, ffprobe, model }: Tools,
  { path, strength, wet, wetOut, mixOut }: VoiceCleanJob,
  onProgress: (fraction: number) => void,
  signal: AbortSignal,
): Promise<CleanedVoice | null> {
  if (!model.available) throw new Error("the denoise model is not on this computer");
  const graphs: Graphs = async (...features) => {
    // Checked before each run, so a cancelled job stops before the next part.
    signal.throwIfAborted();
    const cleaning = await model.run(...features);
    if (!cleaning) throw new Error("the denoise model could not run");
    return cleaning;
  };

  // Whatever is put in here is closed on every way out, errors included, the last one first.
  await using files = new AsyncDisposableStack();
  const startEnhancer = () => files.use(new ThreadedEnhancer(graphs));
  // Its thread takes as long to start as the sound takes to be probed.
  let enhancer = wet === null ? startEnhancer() : null;
  const sound = await probeSound(ffprobe, path, signal);
  if (!sound) return null;
  // Written this way round, the test also catches NaN.
  if (!(sound.duration > 0)) throw new Error("the length of the sound is unknown");
  const total = Math.max(1, Math.round(durationInPlace(sound) * DENOISE_RATE));
  // abandon is called after a success too, so it has to leave a finished file in place.
  const create = async (file: string) =>
    files.adopt(await WavWriter.open(file, MONO, total), (writer) => writer.abandon());
  const earlier = wet === null ? null : files.use(await open(wet));
  // A file of another length can't be matched to this sound sample by sample, so it is ignored.
  const kept = earlier && (await wavMonoSamples(earlier)) === total ? earlier : null;
  const mixFile = await create(mixOut);
  // With a kept voice no writer is opened: wetOut may be the very file being read.
  let wetFile = kept || wetOut === null ? null : await create(wetOut);
  // Reached without an enhancer when wet was given but didn't fit.
  if (!kept) enhancer ??= startEnhancer();

  /** Gives the voice as its file has it, so that a mix made later from that is the same. */
  async function keep(cleaned: Float32Array) {
    const stored = pcm16(cleaned);
    // The kept voice is an extra. If writing it fails, the mix goes on and wetMade turns out
    // false.
    await wetFile?.write(stored).catch(() => {
      wetFile = null; // the voice is cleaned anew next time
    });
    return pcm16ToFloat(stored);
  }
  const pass = cleanVoicePass({
    total,
    ...(kept ? KEPT_PARTS : MODEL_PARTS),
    wetOf: async (dry, from) =>
      kept ? readWavMono(kept, from, dry.length) : (enhancer as ThreadedEnhancer).enhance(dry),
    async emit(cleaned, dry) {
      const asKept = kept ? cleaned : await keep(cleaned);
      await mixFile.write(pcm16(blendPcm(dry, asKept, strength)));
    },
    progress: (fraction) => onProgress(Math.min(MAX_RUNNING_PROGRESS, fraction)),
  });

  const mono = monoResampler(sound.sampleRate, DENOISE_RATE);
  const take = async (block: Float32Array[]) => {
    const samples = mono.push(block);
    // The samples are given back once push is done, so the pass must not hold on to the block
    // after that.
    await pass.push(samples);
    giveBack(samples);
  };
  const { channels, sampleRate } = sound;
  const read = await readSoundInPlace(ffmpeg, path, sound, channels, take, sampleRate, signal);
  if (read === 0) return null;
  // The resampler may still hold the last samples, so they have to come before finish.
  await pass.push(mono.flush());
  await pass.finish();
  // Both writers were opened for total samples, so a mix of another length is an error.
  if (mixFile.written !== total) {
    throw new Error(`the cleaned voice came out ${mixFile.written} samples long, not ${total}`);
  }
  onProgress(1);
  return { samples: total, wetMade: wetFile?.written === total };
}
