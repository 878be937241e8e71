/*
 * Answers `improveVideo` by running the job with ffmpeg and a shared set of quality models.
 */
import { QualityModels } from "../../runtime/quality/quality-models.ts";
import type { Host, KindsOf } from "../kinds.ts";
import { type Improved, type ImproveJob, improveVideo } from "../quality/improve-video.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    improveVideo: { asks: { job: ImproveJob }; answers: Improved };
  }
}

/**
 * Each of the three models may be missing from the config. Undefined becomes null here, so
 * `QualityModels` is told plainly which ones it has no path for.
 */
const qualityModels = ({ config }: Host) =>
  new QualityModels(
    {
      denoise: config.videoDenoiseDir ?? null,
      upscale: config.upscaleModel ?? null,
      frames: config.framesModel ?? null,
    },
    config.gpuProviders,
  );

export const kinds: KindsOf<"improveVideo"> = (host) => {
  const { ffmpeg, ffprobe } = host.config;
  const nets = host.one(qualityModels);
  return {
    improveVideo: ({ job }, { progress, signal }) =>
      improveVideo({ ffmpeg, ffprobe, nets }, job, progress, signal),
  };
};
