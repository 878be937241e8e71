/*
 * Turns a page's model requests into messages for one of two lanes, or into calls to the main
 * process. Some first consult the model packages: those that use wantModels answer at once with a
 * placeholder when it says no, while those that use whenModels wait before they ask. The members
 * use their arguments and the enclosing parameters, never `this`, so they can be taken out and
 * passed on singly, as main.ts does.
 */
import { IPC } from "../core/ipc-table.ts";
import type { Sent } from "../core/payloads/payloads.ts";
import { given, invoke } from "./invoke.ts";
import type { createLanes } from "./lanes.ts";
import { type ModelPackages, modelFeatures } from "./packages.ts";

type Lane = ReturnType<typeof createLanes>;
type Stream = Sent<typeof IPC.visionMatte>["stream"];
type TrackJob = Sent<typeof IPC.objectsTrack>["job"];

/** What models say about single frames, texts and stretches of sound while the page works on them. */
export const liveModels = (askModel: Lane, packages: ModelPackages) => ({
  /** The frames lane's own mattes of people. */
  async personMatte(rgba: Uint8Array, width: number, height: number) {
    // Null means that there is no matte for now; the caller isn't kept waiting for a package.
    if (!packages.wantModels(modelFeatures.person)) return null;
    return askModel("frames", { kind: "person", rgba, width, height });
  },

  async portrait(rgba: Uint8Array, width: number, height: number, face: boolean) {
    // As with personMatte, a frame gets null and doesn't wait when the models aren't to be had.
    if (!packages.wantModels(modelFeatures.portrait)) return null;
    return askModel("frames", { kind: "portrait", rgba, width, height, face });
  },

  portraitTrack: {
    // Goes to the main process, unlike `at`, which asks the frames lane.
    source: (source: string, sig?: string) =>
      invoke(IPC.portraitSource, { source, ...given({ sig }) }),
    async at(key: string, t: number) {
      // Answers with an object and not null, so a caller has to look for `unknown` before it uses
      // the result.
      if (!packages.wantModels(modelFeatures.portrait)) return { unknown: true };
      return askModel("frames", { kind: "portraitAt", key, t });
    },
  },

  objectMatte: {
    track: (sig: string, job: TrackJob, ticket?: string) =>
      invoke(IPC.objectsTrack, { sig, job, ...given({ ticket }) }),
    // No package is consulted here or in `at`; the request goes straight to the models lane.
    frame: (key: string, t: number) => askModel("models", { kind: "objectMatte", key, t }),
    at: (key: string, t: number, x: number, y: number) =>
      askModel("models", { kind: "objectAt", key, t, x, y }),
  },

  async denoise(erb: Float32Array, spec: Float32Array, frames: number) {
    // If this wait is rejected, the lane is never asked and the caller gets the error.
    await packages.whenModels(modelFeatures.denoise);
    return askModel("models", { kind: "denoise", erb, spec, frames });
  },

  async frameSearchText(tokens: Int32Array) {
    // Text and image search wait for the same feature, so either can be called first.
    await packages.whenModels(modelFeatures["frame-search"]);
    return askModel("models", { kind: "clipText", tokens });
  },

  async frameSearchImage(pixels: Uint8Array, size: number) {
    await packages.whenModels(modelFeatures["frame-search"]);
    return askModel("models", { kind: "clipImage", pixels, size });
  },

  faceModels: {
    // The face requests consult no packages, and both thresholds are passed on unchanged.
    detect: (
      rgba: Uint8Array,
      width: number,
      height: number,
      detector: "short" | "full",
      minScore: number,
      minSuppression: number,
    ) =>
      askModel("models", {
        kind: "faceDetect",
        rgba,
        width,
        height,
        detector,
        minScore,
        minSuppression,
      }),
    mesh: (rgba: Uint8Array, width: number, height: number) =>
      askModel("models", { kind: "faceMesh", rgba, width, height }),
    segment: (rgba: Uint8Array, width: number, height: number) =>
      askModel("models", { kind: "personSegment", rgba, width, height }),
  },
});

/** Mattes that the computer's own vision program makes, or a model in its place. */
export const visionMattes = {
  // Only a `still` of exactly true selects "photo"; when it is left out, the mode is "video". A
  // missing stream is not sent.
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
  // Shares its channel with personMatte above; the mode alone tells the two apart.
  subjectCutout: (rgba: Uint8Array, width: number, height: number) =>
    invoke(IPC.visionMatte, { rgba, width, height, mode: "subject" }),
};
