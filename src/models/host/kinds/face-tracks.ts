/*
 * Answers `scanFaces` for a film or a still, using the face model shared with the other face kinds
 * and an identity model made here.
 */
import { FaceIdentityModel } from "../../runtime/faces/face-identity.ts";
import { type FaceScan, scanFaces } from "../faces/scan-faces.ts";
import type { Host, KindsOf } from "../kinds.ts";
import { faceModel } from "./faces.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    scanFaces: { asks: { path: string; still: boolean }; answers: FaceScan | null };
  }
}

const faceIdentity = ({ config }: Host) => new FaceIdentityModel(config.faceIdModel);

export const kinds: KindsOf<"scanFaces"> = (host) => {
  const faces = host.one(faceModel);
  const identity = host.one(faceIdentity);
  return {
    scanFaces({ path, still }, { progress, signal }) {
      // Both models are needed, so one missing is enough to refuse the job before any of the film
      // is read.
      if (!faces.available || !identity.available) {
        throw new Error("the face models are not installed");
      }
      return scanFaces({ ...host.config, faces, identity }, path, still, progress, signal);
    },
  };
};
