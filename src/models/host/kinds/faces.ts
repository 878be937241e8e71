/*
 * Answers the requests about faces, all with one shared `FaceModel`. Three of them take raw pixels
 * and go straight to the model; the other four take a path and run a scan that reads the frames
 * itself. The scans get the worker's config and the model together as their tools.
 */
import type { GeometryScan, MouthObservation, PeopleFrame } from "../../../core/answers/scans.ts";
import type { Detection } from "../../runtime/faces/detections.ts";
import { type Detector, type FaceMesh, FaceModel } from "../../runtime/faces/face-model.ts";
import type { Picture } from "../../runtime/picture-size.ts";
import { type FaceSample, readFaces } from "../faces/read-faces.ts";
import { scanGeometry } from "../faces/scan-geometry.ts";
import { scanMouths } from "../faces/scan-mouths.ts";
import { scanPeople } from "../faces/scan-people.ts";
import type { Host, KindsOf } from "../kinds.ts";

type Frame = { rgba: Uint8Array; width: number; height: number };
type AtTimes = { path: string; times: number[] };

declare module "../kinds.ts" {
  interface LaneKinds {
    faceDetect: {
      asks: Frame & { detector: Detector; minScore: number; minSuppression: number };
      answers: Detection[] | null;
    };
    faceMesh: { asks: Frame; answers: FaceMesh | null };
    personSegment: { asks: Frame; answers: Float32Array | null };
    scanMouths: { asks: AtTimes; answers: MouthObservation[] | null };
    scanPeople: { asks: AtTimes; answers: PeopleFrame[] | null };
    scanGeometry: { asks: { path: string; duration: number }; answers: GeometryScan | null };
    readFaces: { asks: AtTimes & { still?: boolean }; answers: FaceSample[] | null };
  }
}

/**
 * Exported so that other kinds can pass this very function to `host.one` and share the loaded
 * model.
 */
export const faceModel = ({ config }: Host) => new FaceModel(config.faceDir);

/**
 * The requests call the pixels `rgba` and the runtime calls them `data`; the bytes are handed on
 * without a copy.
 */
const pictureOf = ({ rgba, width, height }: Frame): Picture => ({ data: rgba, width, height });

export const kinds: KindsOf<
  | "faceDetect"
  | "faceMesh"
  | "personSegment"
  | "scanMouths"
  | "scanPeople"
  | "scanGeometry"
  | "readFaces"
> = (host) => {
  const faces = host.one(faceModel);
  const tools = { ...host.config, faces };
  return {
    // What remains after the three settings are taken out is the frame, so a new setting must be
    // named here or it would end up in `frame`.
    faceDetect: ({ detector, minScore, minSuppression, ...frame }) =>
      faces.detect(pictureOf(frame), detector, minScore, minSuppression),
    faceMesh: (frame) => faces.mesh(pictureOf(frame)),
    personSegment: (frame) => faces.segment(pictureOf(frame)),
    // The scans answer null when the models aren't installed, where the beat and body kinds throw.
    // Callers therefore can't tell a missing model from a film that gave null.
    scanMouths: ({ path, times }, { signal }) =>
      faces.available ? scanMouths(tools, path, times, signal) : null,
    scanPeople: ({ path, times }, { signal }) =>
      faces.available ? scanPeople(tools, path, times, signal) : null,
    scanGeometry: ({ path, duration }, { signal }) =>
      faces.available ? scanGeometry(tools, path, duration, signal) : null,
    // `still` may be left out, and the comparison turns undefined into false.
    readFaces: ({ path, times, still }, { signal }) =>
      faces.available ? readFaces(tools, path, times, signal, still === true) : null,
  };
};
