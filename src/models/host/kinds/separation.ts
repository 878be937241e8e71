/*
 * Splits sound into its sources, either the voice or several stems. Both kinds wrap their model in
 * a small function of the left and right channels and pass it on with the ffmpeg programs, so the
 * separating code depends on no model class. Progress and the stop signal go along unchanged.
 */
import type { Host, KindsOf } from "../kinds.ts";
import {
  type Separated,
  type SourcesJob,
  separateSources,
  separateVoice,
  type VoiceJob,
} from "../separation/separate-sources.ts";
import { SeparationModel } from "../separation/separation-model.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    separateVoice: { asks: { job: VoiceJob }; answers: Separated | null };
    separateStems: { asks: { job: SourcesJob }; answers: Separated | null };
  }
}

const STEM_COUNT = 6;

const voiceModel = ({ config }: Host) =>
  new SeparationModel(config.separationModel, config.gpuProviders);
/**
 * Differs from the voice model in its file, and in being told the number of stems and a name.
 */
const stemsModel = ({ config }: Host) =>
  new SeparationModel(config.stemsModel, config.gpuProviders, STEM_COUNT, "stem separation");

export const kinds: KindsOf<"separateVoice" | "separateStems"> = (host) => {
  const { ffmpeg, ffprobe } = host.config;
  const voice = host.one(voiceModel);
  const stems = host.one(stemsModel);
  return {
    separateVoice({ job }, { progress, signal }) {
      const voiceOf = (left: Float32Array, right: Float32Array) => voice.voice(left, right);
      return separateVoice({ ffmpeg, ffprobe, voiceOf }, job, progress, signal);
    },
    separateStems({ job }, { progress, signal }) {
      // A missing model fails the job with this message rather than with a `null` answer.
      if (!stems.available) throw new Error("the stem separation model is not installed");
      const sourcesOf = (left: Float32Array, right: Float32Array) => stems.sources(left, right);
      return separateSources({ ffmpeg, ffprobe, sourcesOf }, job, progress, signal);
    },
  };
};
