import {
  alignFace,
  type FacePoints,
  faceQuality,
  meshFacePoints,
} from "../../runtime/faces/align-face.ts";
import { type Box, pixelBox } from "../../runtime/faces/detections.ts";
import type { FaceIdentityModel } from "../../runtime/faces/face-identity.ts";
import type { FaceModel } from "../../runtime/faces/face-model.ts";
import type { Picture } from "../../runtime/picture-size.ts";
import { EDITORIAL, faceCrop } from "./face-adapter.ts";

/** A face in one frame. */
export type FaceSighting = {
  /** In shares of the frame; it may reach over its edge. */
  box: Box;
  score: number;
  /** In pixels. */
  eyeDistance: number;
  /** How much it looks at the viewer, from 0 to 1. */
  frontal: number;
  /** Who it is, as a vector of length 1. */
  embedding: Float32Array;
  /** The face itself, as red, green and blue bytes. */
  aligned: Uint8Array;
};
export type IdentityTools = { faces: FaceModel; identity: FaceIdentityModel };

const MIN_SCORE = 0.6;
const MOST_FACES = 8;
const LEAST_SIDE_PX = 8;
const MIN_EYE_PX = 9;

/** The faces of a frame that are clear enough to tell who they are, the surest first. */
export async function faceSightings(
  frame: Picture,
  { faces, identity }: IdentityTools,
): Promise<FaceSighting[]> {
  const found = (await faces.detect(frame, ...EDITORIAL)) ?? [];
  const sightings: FaceSighting[] = [];
  for (const { rel, score } of found
    .filter(({ score }) => score >= MIN_SCORE)
    .slice(0, MOST_FACES)) {
    const box = pixelBox(rel, frame.width, frame.height);
    if (box.width < LEAST_SIDE_PX || box.height < LEAST_SIDE_PX) continue;
    const { picture, square } = faceCrop(frame, box);
    const landmarks = await faces.points(picture);
    const inSquare = landmarks && meshFacePoints(landmarks, square.size, square.size);
    if (!inSquare) continue;
    const points = inSquare.map(({ x, y }) => ({ x: x + square.x, y: y + square.y })) as FacePoints;
    const quality = faceQuality(points);
    if (!(quality.eyeDistance >= MIN_EYE_PX)) continue;
    const aligned = alignFace(frame, points);
    const embedding = await identity.embed(aligned);
    // One that is no numbers would make all of the film's faces unreadable.
    const isSound = [...Object.values(rel), ...(embedding ?? [])].every(Number.isFinite);
    if (embedding && isSound) {
      sightings.push({ box: rel, score, ...quality, embedding, aligned });
    }
  }
  return sightings;
}
