/*
 * Finds faces in a picture, lays a mesh of points on one of them, reads an expression from these
 * points, and tells where people are. The steps build on each other: mesh calls points, which
 * calls detect, crops the face so that it is level, and brings the model's points back to the
 * picture. Detections and landmarks are in shares of the picture's sides, while regions and the
 * input of the expression model are in pixels.
 */
import { join } from "node:path";
import { FACE_FILES, faceModelAvailable } from "../model-files.ts";
import { ModelSessions, ONE_THREAD } from "../model-sessions.ts";
import type { Picture } from "../picture-size.ts";
import { runFloats } from "../run-floats.ts";
import { BLENDSHAPE_LANDMARKS } from "./blendshapes.ts";
import { cropToTensor, type Point, project, type Region } from "./crop-tensor.ts";
import {
  type Box,
  type Detection,
  type DetectorSpec,
  detectSsd,
  normalizeRadians,
  sigmoid,
  ssdAnchors,
} from "./detections.ts";

export type Detector = "short" | "full";
/** The places of a face's points: x, y and z of each, as shares of the picture's sides. */
export type Landmarks = Float32Array;
export type FaceMesh = { landmarks: Landmarks; blendshapes: Float32Array };

type Graph = keyof typeof FACE_FILES;

/**
 * Each anchor has 16 values: 4 for the box and 2 for each of the 6 keypoints.
 */
const FACE = { coords: 16, keypoints: 6, range: [-1, 1] } as const;
/**
 * Side and strides decide how many anchors there are, and these must match the model's answers one
 * by one. Short has 16 × 16 cells with 2 each and 8 × 8 cells with 6 each, 896 in all; full has 48
 * × 48 with 1 each, 2304.
 */
const DETECTORS: Record<Detector, DetectorSpec> = {
  short: { ...FACE, side: 128, strides: [8, 16, 16, 16], interpolated: true },
  full: { ...FACE, side: 192, strides: [4], interpolated: false },
};
const LANDMARKER = { minScore: 0.45, minSuppression: 0.3, minPresence: 0.45 };
const LANDMARK_SIZE = 256;
/** How much larger than the face's box the part is in which its points are looked for. */
const LANDMARK_MARGIN = 1.5;
export const MASK_SIZE = 256;

/** Finds faces, the points and expressions of one, and where people are in a picture. */
export class FaceModel {
  #folder: string | null;
  #sessions: Record<Graph, ModelSessions> | null;
  #anchors = { short: ssdAnchors(DETECTORS.short), full: ssdAnchors(DETECTORS.full) };

  constructor(folder: string | null = null) {
    this.#folder = folder;
    const open = (graph: Graph) =>
      new ModelSessions(`faces ${graph}`, join(folder ?? "", FACE_FILES[graph]), [], ONE_THREAD);
    this.#sessions = folder
      ? {
          short: open("short"),
          full: open("full"),
          mesh: open("mesh"),
          blend: open("blend"),
          selfie: open("selfie"),
        }
      : null;
  }

  get available(): boolean {
    return faceModelAvailable(this.#folder);
  }

  /** The surest face comes first. */
  async detect(
    image: Picture,
    detector: Detector,
    minScore: number,
    minSuppression: number,
  ): Promise<Detection[] | null> {
    // Null says that there are no models to ask, an empty list that they found no face.
    if (!this.available) return null;
    const run = async (tensor: Float32Array, dims: number[]) => {
      const [regressors, logits] = await this.#run(detector, tensor, dims);
      return { regressors, logits } as { regressors: Float32Array; logits: Float32Array };
    };
    const anchors = this.#anchors[detector];
    return detectSsd(image, DETECTORS[detector], anchors, run, minScore, minSuppression);
  }

  /** The points and the expression of the surest face. */
  async mesh(image: Picture, detector: Detector = "short"): Promise<FaceMesh | null> {
    const landmarks = await this.points(image, detector);
    if (!landmarks) return null;
    // The expression model takes x and y in pixels, so z is left out. The highest index in the
    // list is 477, so the mesh must have at least 478 points, or NaN would get into the input.
    const places = BLENDSHAPE_LANDMARKS.flatMap((point) => [
      (landmarks[3 * point] as number) * image.width,
      (landmarks[3 * point + 1] as number) * image.height,
    ]);
    const dims = [1, BLENDSHAPE_LANDMARKS.length, 2];
    const [blendshapes] = await this.#run("blend", Float32Array.from(places), dims);
    return { landmarks, blendshapes: blendshapes as Float32Array };
  }

  /** The points of the surest face, or of the one at a place of the picture, if there is one. */
  async points(
    image: Picture,
    detector: Detector = "short",
    at?: Point | null,
  ): Promise<Landmarks | null> {
    const { minScore, minSuppression, minPresence } = LANDMARKER;
    const found = (await this.detect(image, detector, minScore, minSuppression)) ?? [];
    // Detections are sorted by score, so of several faces around the place the surest is taken. If
    // none is there, or no place is given, it is the surest of all.
    const face = found.find(({ rel }) => at && isIn(rel, at)) ?? found[0];
    if (!face) return null;
    const region = levelRegion(face, image);
    const crop = { side: LANDMARK_SIZE, range: [0, 1], border: "replicate" } as const;
    const tensor = cropToTensor(image, region, crop);
    const dims = [1, LANDMARK_SIZE, LANDMARK_SIZE, 3];
    const [points, presence] = await this.#run("mesh", tensor, dims);
    // A missing presence becomes NaN, which fails the comparison, and the negation makes that
    // count as no face.
    if (!points || !(sigmoid(presence?.[0] ?? Number.NaN) >= minPresence)) return null;
    return inPicture(points, region, image);
  }

  /** How much a person each cell of a square is that is spread over the picture. */
  async segment(image: Picture): Promise<Float32Array | null> {
    if (!this.available) return null;
    const { width: w, height: h } = image;
    // The region has the picture's own sides, so the square crop is stretched. maskAt allows for
    // this by scaling each direction by itself.
    const whole = { cx: w / 2, cy: h / 2, w, h, rotation: 0 };
    const crop = { side: MASK_SIZE, range: [0, 1], border: "replicate" } as const;
    const tensor = cropToTensor(image, whole, crop);
    const [mask] = await this.#run("selfie", tensor, [1, MASK_SIZE, MASK_SIZE, 3]);
    return mask ?? null;
  }

  close() {
    for (const sessions of Object.values(this.#sessions ?? {})) sessions.close();
  }

  async #run(graph: Graph, tensor: Float32Array, dims: number[]): Promise<Float32Array[]> {
    const sessions = this.#sessions?.[graph];
    return sessions ? [...(await runFloats(sessions, tensor, dims)).values()] : [];
  }
}

const isIn = ({ x, y, w, h }: Box, at: Point) =>
  at.x >= x && at.x <= x + w && at.y >= y && at.y <= y + h;

/** The part of the picture around a face, turned so that its eyes are level. */
function levelRegion({ rel, keypoints }: Detection, { width, height }: Picture): Region {
  const [one, other] = keypoints as [{ x: number; y: number }, { x: number; y: number }];
  // Shares become pixels before the angle is taken, since a picture that isn't square would
  // distort it. With the second eye 30 pixels to the right of the first and 30 below it, the angle
  // is π/4, and the region turns with the face.
  const rise = (other.y - one.y) * height;
  const angle = -Math.atan2(-rise, (other.x - one.x) * width);
  return {
    cx: (rel.x + rel.w / 2) * width,
    cy: (rel.y + rel.h / 2) * height,
    w: rel.w * width * LANDMARK_MARGIN,
    h: rel.h * height * LANDMARK_MARGIN,
    rotation: normalizeRadians(angle),
  };
}

function inPicture(points: Float32Array, region: Region, { width, height }: Picture): Landmarks {
  const landmarks = new Float32Array(points.length);
  for (let at = 0; at + 2 < points.length; at += 3) {
    const [x, y, z] = points.subarray(at, at + 3) as unknown as [number, number, number];
    // This undoes the crop's stretch and turn for x and y. Depth is only scaled, in the measure of
    // x: in a region 320 pixels wide of a picture of 640, a z of 64 becomes 64 / 256 × 320 / 640 =
    // 0.125.
    const place = project(region, x / LANDMARK_SIZE, y / LANDMARK_SIZE, width, height);
    landmarks.set([place.x, place.y, (z / LANDMARK_SIZE) * (region.w / width)], at);
  }
  return landmarks;
}

/** A mask's value at a pixel of a picture that it is spread over. */
export function maskAt(
  mask: ArrayLike<number>,
  maskWidth: number,
  maskHeight: number,
  x: number,
  y: number,
  width: number,
  height: number,
): number {
  // Lines up the middles of pixels and cells. With 2 cells over 4 pixels, pixel 1 lies at 1.5 ×
  // 0.5 − 0.5 = 0.25, a quarter of the way to cell 1. Pixel 0 would lie at −0.25 and is held at 0.
  const place = (at: number, cells: number, side: number) =>
    Math.min(cells - 1, Math.max(0, (at + 0.5) * (cells / side) - 0.5));
  const [fx, fy] = [place(x, maskWidth, width), place(y, maskHeight, height)];
  const [left, top] = [Math.floor(fx), Math.floor(fy)];
  const right = Math.min(maskWidth - 1, left + 1);
  const bottom = Math.min(maskHeight - 1, top + 1);
  const value = (column: number, row: number) => mask[row * maskWidth + column] as number;
  const mix = (from: number, to: number, share: number) => from + (to - from) * share;
  const above = mix(value(left, top), value(right, top), fx - left);
  const below = mix(value(left, bottom), value(right, bottom), fx - left);
  return mix(above, below, fy - top);
}
