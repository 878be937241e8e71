import { type PixelBox, pixelBox } from "../../runtime/faces/detections.ts";
import {
  type Detector,
  type FaceMesh,
  type FaceModel,
  MASK_SIZE,
  maskAt,
} from "../../runtime/faces/face-model.ts";
import { cropScale, type Picture } from "../../runtime/picture-size.ts";
import { landmarksOf, MESH_JAW_OPEN, type MeshReading, readingFromMesh } from "./mesh-reading.ts";

export type FaceBox = PixelBox & { score: number };
export type FaceAdapter = ReturnType<typeof models>;

export const FACE_CROP_SIZE = 256;
/** How a film's faces are looked for: how sure they have to be, and how far they may overlap. */
type Look = [detector: Detector, minScore: number, minSuppression: number];
export const EDITORIAL: Look = ["full", 0.35, 0.25];
const GEOMETRY: Look = ["short", 0.5, 0.3];
const CROP_MARGIN = 1.8;

/** What the jobs ask of the face models. */
export function models(faces: FaceModel) {
  async function boxes(frame: Picture, how: Look) {
    const found = (await faces.detect(frame, ...how)) ?? [];
    return found.map(
      ({ rel, score }): FaceBox => ({ ...pixelBox(rel, frame.width, frame.height), score }),
    );
  }
  return {
    editorial: (frame: Picture) => boxes(frame, EDITORIAL),
    geometry: (frame: Picture) => boxes(frame, GEOMETRY),
    async read(crop: Picture): Promise<MeshReading | null> {
      const mesh = await faces.mesh(crop);
      return mesh && readingOf(mesh);
    },
    /** Gives the function that says how much of a person a pixel shows. */
    async segment(frame: Picture): Promise<(x: number, y: number) => number> {
      const mask = await faces.segment(frame);
      if (!mask) throw new Error("no segmenter");
      return (x, y) => maskAt(mask, MASK_SIZE, MASK_SIZE, x, y, frame.width, frame.height);
    },
  };
}

export function readingOf({ landmarks, blendshapes }: FaceMesh): MeshReading {
  return readingFromMesh(landmarksOf(landmarks), blendshapes[MESH_JAW_OPEN] ?? null);
}

/** The square around a face, in the frame's pixels, which lies inside the frame. */
export function expandedSquareCrop(
  { x, y, w, h }: { x: number; y: number; w: number; h: number },
  width: number,
  height: number,
) {
  const size = Math.min(CROP_MARGIN * Math.max(w, h), width, height);
  const inside = (middle: number, side: number) =>
    Math.min(side - size, Math.max(0, middle - size / 2));
  return { x: inside(x + w / 2, width), y: inside(y + h / 2, height), size };
}

/** A face as the models for its points take it, with the square of the frame that it shows. */
export function faceCrop(frame: Picture, { originX, originY, width: w, height: h }: PixelBox) {
  const square = expandedSquareCrop({ x: originX, y: originY, w, h }, frame.width, frame.height);
  const { x, y, size } = square;
  const picture = cropScale(frame, x, y, size, size, FACE_CROP_SIZE, FACE_CROP_SIZE);
  return { picture, square };
}
