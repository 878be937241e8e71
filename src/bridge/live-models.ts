import { IPC } from "../core/ipc-table.ts";
import type { Sent } from "../core/payloads/payloads.ts";
import { given, invoke } from "./invoke.ts";
import type { createLanes } from "./lanes.ts";
import { FEATURES, type ModelPackages } from "./packages.ts";

type Lane = ReturnType<typeof createLanes>;
type Stream = Sent<typeof IPC.visionMatte>["stream"];
type TrackJob = Sent<typeof IPC.objectsTrack>["job"];

/** What models say about single frames, texts and stretches of sound while the page works on them. */
export const liveModels = (askLane: Lane, packages: ModelPackages) => ({
  /** The frames lane's own mattes of people. */
  async personMatte(rgba: Uint8Array, width: number, height: number) {
    if (!packages.want(FEATURES.person)) return null;
    return askLane("frames", { kind: "person", rgba, width, height });
  },

  async portrait(rgba: Uint8Array, width: number, height: number, face: boolean) {
    if (!packages.want(FEATURES.portrait)) return null;
    return askLane("frames", { kind: "portrait", rgba, width, height, face });
  },

  portraitTrack: {
    source: (source: string, sig?: string) =>
      invoke(IPC.portraitSource, { source, ...given({ sig }) }),
    async at(key: string, t: number) {
      if (!packages.want(FEATURES.portrait)) return { unknown: true };
      return askLane("frames", { kind: "portraitAt", key, t });
    },
  },

  objectMatte: {
    track: (sig: string, job: TrackJob, ticket?: string) =>
      invoke(IPC.objectsTrack, { sig, job, ...given({ ticket }) }),
    frame: (key: string, t: number) => askLane("models", { kind: "objectMatte", key, t }),
    at: (key: string, t: number, x: number, y: number) =>
      askLane("models", { kind: "objectAt", key, t, x, y }),
  },

  async denoise(erb: Float32Array, spec: Float32Array, frames: number) {
    await packages.when(FEATURES.denoise);
    return askLane("models", { kind: "denoise", erb, spec, frames });
  },

  async frameSearchText(tokens: Int32Array) {
    await packages.when(FEATURES["frame-search"]);
    return askLane("models", { kind: "clipText", tokens });
  },

  async frameSearchImage(pixels: Uint8Array, size: number) {
    await packages.when(FEATURES["frame-search"]);
    return askLane("models", { kind: "clipImage", pixels, size });
  },

  faceModels: {
    detect: (
      rgba: Uint8Array,
      width: number,
      height: number,
      detector: "short" | "full",
      minScore: number,
      minSuppression: number,
    ) =>
      askLane("models", {
        kind: "faceDetect",
        rgba,
        width,
        height,
        detector,
        minScore,
        minSuppression,
      }),
    mesh: (rgba: Uint8Array, width: number, height: number) =>
      askLane("models", { kind: "faceMesh", rgba, width, height }),
    segment: (rgba: Uint8Array, width: number, height: number) =>
      askLane("models", { kind: "personSegment", rgba, width, height }),
  },
});

/** Mattes that the computer's own vision program makes, or a model in its place. */
export const visionMattes = {
  personMatte: (
    rgba: Uint8Array,
    width: number,
    height: number,
    still?: boolean,
    stream?: Stream,
  ) =>
    invoke(IPC.visionMatte, {
      rgba,
      width,
      height,
      mode: still === true ? "photo" : "video",
      ...given({ stream }),
    }),
  subjectCutout: (rgba: Uint8Array, width: number, height: number) =>
    invoke(IPC.visionMatte, { rgba, width, height, mode: "subject" }),
};
