/*
 * Answers `scanBody` by running the job with the worker's shared body model and passing on its
 * progress and signal.
 */
import type { BodyScanChunk } from "../../body-scan-chunk.ts";
import { BodyModel } from "../../runtime/bodies/body-model.ts";
import { type BodyJob, scanBody } from "../bodies/scan-body.ts";
import type { Host, KindsOf } from "../kinds.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    scanBody: { asks: { path: string; job: BodyJob }; answers: BodyScanChunk | null };
  }
}

const bodyModel = ({ config }: Host) => new BodyModel(config.bodyDir);

export const kinds: KindsOf<"scanBody"> = (host) => {
  const body = host.one(bodyModel);
  return {
    scanBody({ path, job }, { progress, signal }) {
      // A missing model is an error and not a null, so the caller can tell it from a scan that
      // answered null.
      if (!body.available) throw new Error("the hand and body models are not installed");
      return scanBody({ ...host.config, body }, path, job, progress, signal);
    },
  };
};
