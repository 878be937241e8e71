/*
 * Answers the requests about followed objects and boxes. `trackObjects` has the matte store follow
 * things and file them under a key; the matte, point, state and readings requests then ask the
 * store by that same key. Boxes are followed by a model of their own and don't touch the store.
 */
import type { MaskReading, ObjectTracks } from "../../../core/answers/scans.ts";
import type { MediaFile } from "../../../storage/media/read-unchanged.ts";
import { BoxModel } from "../../runtime/objects/box-model.ts";
import { ObjectModel } from "../../runtime/objects/object-model.ts";
import type { Host, KindsOf } from "../kinds.ts";
import { type BoxJob, type FollowedBoxes, followBoxes } from "../objects/follow-boxes.ts";
import { type MatteState, MatteStore } from "../objects/matte-store.ts";
import type { TrackJob } from "../objects/plan-track.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    trackObjects: {
      asks: MediaFile & { key: string; job: TrackJob };
      answers: ObjectTracks;
    };
    followBoxes: { asks: { path: string; job: BoxJob }; answers: FollowedBoxes };
    /** What the followed things cover at a time: 256 rows of 256 cells over the picture. */
    objectMatte: { asks: { key: string; t: number }; answers: Uint8Array | null };
    objectAt: { asks: { key: string; t: number; x: number; y: number }; answers: number };
    objectState: { asks: { key: string }; answers: MatteState | null };
    objectReadings: { asks: { key: string; times: number[] }; answers: MaskReading[][] | null };
  }
}

const objectModel = ({ config }: Host) => new ObjectModel(config.objectDir, config.gpuProviders);
const boxModel = ({ config }: Host) => new BoxModel(config.boxDir, config.gpuProviders);
/**
 * The store asks the host for the object model and so gets the same instance as the check in
 * `trackObjects`. It is exported because the cut-out kind reads its mattes from this store too.
 */
export const matteStore = (host: Host) =>
  new MatteStore(host.config.mattesDir, { ...host.config, model: host.one(objectModel) });

export const kinds: KindsOf<
  "trackObjects" | "followBoxes" | "objectMatte" | "objectAt" | "objectState" | "objectReadings"
> = (host) => {
  const objects = host.one(objectModel);
  const boxes = host.one(boxModel);
  const mattes = host.one(matteStore);
  return {
    // `key` and `job` are taken out, and what remains in `film` are the fields that describe the
    // media file.
    trackObjects({ key, job, ...film }, { progress, signal }) {
      // Only the following needs this check. The lookups below go to the store without it, whether
      // or not the model is installed.
      if (!objects.available) throw new Error("the object model is not installed");
      return mattes.track(key, film, job, progress, signal);
    },
    followBoxes({ path, job }, { progress, signal }) {
      if (!boxes.available) throw new Error("the box tracker is not installed");
      return followBoxes({ ...host.config, model: boxes }, path, job, progress, signal);
    },
    // The matte and the readings can be null, so a caller has to allow for a key or time without
    // an answer.
    objectMatte: ({ key, t }) => mattes.frame(key, t),
    objectAt: ({ key, t, x, y }) => mattes.objectAt(key, t, x, y),
    objectState: ({ key }) => mattes.state(key),
    objectReadings: ({ key, times }) => mattes.readings(key, times),
  };
};
