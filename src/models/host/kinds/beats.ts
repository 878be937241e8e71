/*
 * Answers `trackBeats` by handing the film's path, the ffmpeg programs and the shared beat model
 * to the tracker.
 */
import type { BeatAnalysis } from "../../../core/answers/analysis.ts";
import { BeatModel } from "../beats/beat-model.ts";
import { trackBeats } from "../beats/track-beats.ts";
import type { Host, KindsOf } from "../kinds.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    trackBeats: { asks: { path: string }; answers: BeatAnalysis | null };
  }
}

/**
 * `host.one` goes by the function itself, so this has to stay one constant; a new arrow at each
 * call would make a new model.
 */
const beatModel = ({ config }: Host) => new BeatModel(config.beatModel, config.gpuProviders);

export const kinds: KindsOf<"trackBeats"> = (host) => {
  const { ffmpeg, ffprobe } = host.config;
  const model = host.one(beatModel);
  return {
    trackBeats({ path }, { progress, signal }) {
      // Checked on request and not while the kinds are set up, so a missing model fails this job
      // alone.
      if (!model.available) throw new Error("the beat model is not installed");
      // The wrapper calls `logits` on the model, which keeps its `this`; the bare method would
      // lose it.
      const logits = (frames: Float32Array, count: number) => model.logits(frames, count);
      return trackBeats({ ffmpeg, ffprobe, logits }, path, progress, signal);
    },
  };
};
