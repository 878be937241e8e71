/*
 * Answers what a portrait needs of single pictures and of whole films. Single frames go to the
 * model by way of `tracks.first`. For a film, `portraitSource` ties a key to a path, and
 * `portraitAt` then asks by that key for a time.
 */
import type { PortraitReading } from "../../runtime/portrait/look.ts";
import { PortraitModel } from "../../runtime/portrait/portrait-model.ts";
import type { Host, KindsOf } from "../kinds.ts";
import { type PortraitAt, PortraitTracks } from "../portrait/portrait-tracks.ts";
import { faceModel } from "./faces.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    portrait: {
      asks: { rgba: Uint8Array; width: number; height: number; face: boolean };
      answers: PortraitReading | null;
    };
    portraitSource: { asks: { key: string; path: string }; answers: true };
    portraitAt: { asks: { key: string; t: number }; answers: PortraitAt };
  }
}

/**
 * The host is asked for the model through this very function here and in `portrait-file.ts`.
 */
export const portraitModel = (host: Host) => {
  const { depthModel: depth, personModel: parts, gpuProviders } = host.config;
  return new PortraitModel({ depth, parts }, host.one(faceModel), gpuProviders);
};

export const kinds: KindsOf<"portrait" | "portraitSource" | "portraitAt"> = (host) => {
  const model = host.one(portraitModel);
  const { portraitDir, ffmpeg, ffprobe } = host.config;
  const read: PortraitModel["read"] = (...frame) => model.read(...frame);
  const tracks = new PortraitTracks(portraitDir, () => ({ ffmpeg, ffprobe, read }));
  return {
    portrait: ({ rgba, width, height, face }) =>
      tracks.first(() => read(rgba, width, height, face)),
    portraitSource({ key, path }) {
      tracks.source(key, path);
      return true;
    },
    // Without the models the answer is `unknown`, whereas `portraitFile` throws.
    portraitAt: ({ key, t }) => (model.available ? tracks.at(key, t) : { unknown: true }),
  };
};
