/*
 * Cleans voices in two ways that use one model: `cleanVoice` works on a whole job with the ffmpeg
 * programs, while `denoise` runs the model directly on frames that the caller has prepared.
 */
import type { Host, KindsOf } from "../kinds.ts";
import { type CleanedVoice, cleanVoice, type VoiceCleanJob } from "../voice/clean-voice.ts";
import { type Cleaning, DenoiseModel } from "../voice/denoise-model.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    cleanVoice: { asks: { job: VoiceCleanJob }; answers: CleanedVoice | null };
    /** What the model says of single frames, for pages that clean sound themselves. */
    denoise: {
      asks: { erb: Float32Array; spec: Float32Array; frames: number };
      answers: Cleaning | null;
    };
  }
}

const denoiseModel = ({ config }: Host) => new DenoiseModel(config.denoiseDir);

export const kinds: KindsOf<"cleanVoice" | "denoise"> = (host) => {
  const { ffmpeg, ffprobe } = host.config;
  const model = host.one(denoiseModel);
  return {
    cleanVoice: ({ job }, { progress, signal }) =>
      cleanVoice({ ffmpeg, ffprobe, model }, job, progress, signal),
    // Neither progress nor the stop signal is used here, so a run isn't stopped by it.
    denoise: ({ erb, spec, frames }) => model.run(erb, spec, frames),
  };
};
