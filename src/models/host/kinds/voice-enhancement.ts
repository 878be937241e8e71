/*
 * Enhances the speech of a job: the host's ffmpeg programs and a function that gets masks from the
 * model go to `enhanceVoice`, with progress and the stop signal.
 */
import type { Host, KindsOf } from "../kinds.ts";
import { EnhanceModel } from "../voice/enhance-model.ts";
import { type EnhanceJob, enhanceVoice } from "../voice/enhance-voice.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    enhanceVoice: { asks: { job: EnhanceJob }; answers: { samples: number } | null };
  }
}

const enhanceModel = ({ config }: Host) => new EnhanceModel(config.enhanceModel);

export const kinds: KindsOf<"enhanceVoice"> = (host) => {
  const { ffmpeg, ffprobe } = host.config;
  const model = host.one(enhanceModel);
  return {
    enhanceVoice({ job }, { progress, signal }) {
      // Checked at each job, before the work begins, so that the caller is told the reason.
      if (!model.available) throw new Error("the speech enhancement model is not installed");
      const maskOf = (features: Float32Array, frames: number) => model.mask(features, frames);
      return enhanceVoice({ ffmpeg, ffprobe, maskOf }, job, progress, signal);
    },
  };
};
