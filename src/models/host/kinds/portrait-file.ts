/*
 * Lets a lane make a portrait film: a job is handed to the function of the same name, along with
 * the host's ffmpeg programs and the portrait model's reader.
 */
import type { KindsOf } from "../kinds.ts";
import { type PortraitFilm, type PortraitJob, portraitFile } from "../portrait/portrait-file.ts";
import { portraitModel } from "./portrait.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    portraitFile: { asks: { job: PortraitJob }; answers: PortraitFilm };
  }
}

export const kinds: KindsOf<"portraitFile"> = (host) => {
  const { ffmpeg, ffprobe } = host.config;
  const model = host.one(portraitModel);
  return {
    portraitFile({ job }, { progress, signal }) {
      if (!model.available) throw new Error("the portrait models are not installed");
      // Bound, because `read` is called later as a bare function and would lose its `this`.
      const read = model.read.bind(model);
      return portraitFile({ ffmpeg, ffprobe, read }, job, progress, signal);
    },
  };
};
