/*
 * Answers the requests behind the search for frames: a vector for a picture, a vector for a text's
 * tokens, and the index of a whole film or still. The image model is shared between single
 * pictures and indexing, so both give vectors of the same kind.
 */
import type { FrameEmbeddings } from "../../../core/answers/scans.ts";
import { ClipImageModel } from "../../runtime/clip-image-model.ts";
import { ClipTextModel } from "../../runtime/clip-text-model.ts";
import { indexStill, indexVideo } from "../frame-search/index-frames.ts";
import type { Host, KindsOf } from "../kinds.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    clipImage: { asks: { pixels: Uint8Array; size: number }; answers: Float32Array | null };
    clipText: { asks: { tokens: Int32Array }; answers: Float32Array | null };
    indexFrames: {
      /** One frame for every `step` seconds, or fewer if they would be more than `maxFrames`. */
      asks: { path: string; step: number; maxFrames?: number; still?: boolean };
      answers: FrameEmbeddings | null;
    };
  }
}

const clipImageModel = ({ config }: Host) =>
  new ClipImageModel(config.clipImage, config.clipConfig, config.gpuProviders);
const clipTextModel = ({ config }: Host) => new ClipTextModel(config.clipText);

export const kinds: KindsOf<"clipImage" | "clipText" | "indexFrames"> = (host) => {
  const clip = host.one(clipImageModel);
  const words = host.one(clipTextModel);
  const tools = { ...host.config, clip };
  return {
    clipImage: ({ pixels, size }) => clip.embed(pixels, size),
    clipText: ({ tokens }) => words.embed(tokens),
    // A still has one frame, so `step` and `maxFrames` are ignored for it. It isn't given the
    // signal either and runs to its end once started.
    indexFrames: ({ path, step, maxFrames, still }, { signal }) =>
      still ? indexStill(tools, path) : indexVideo(tools, path, step, maxFrames, signal),
  };
};
