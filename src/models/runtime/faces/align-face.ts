import type { Picture } from "../picture-size.ts";
import { cropToTensor, type Point } from "./crop-tensor.ts";
import type { Landmarks } from "./face-model.ts";

/** Where the eyes, the nose and the corners of the mouth are, each from the left. */
export type FacePoints = [Point, Point, Point, Point, Point];
/** Turns, scales and moves: (x, y) becomes (a·x − b·y + tx, b·x + a·y + ty). */
export type Similarity = { a: number; b: number; tx: number; ty: number };

export const FACE_SIZE = 112;
const MESH_POINTS = [468, 473, 1, 61, 291];
/** Where a face has these points when people are told apart, in a square of `FACE_SIZE`. */
export const FACE_TEMPLATE: readonly [x: number, y: number][] = [
  [38.2946, 51.6963],
  [73.5318, 51.5014],
  [56.0252, 71.7366],
  [41.5493, 92.3655],
  [70.7299, 92.2041],
];
/** A nose so far from the face's middle, in distances of the eyes, is seen from the side. */
const SIDEWAYS = 1 / 2.5;

/** In pixels; null for a mesh without them. */
export function meshFacePoints(
  landmarks: Landmarks,
  width: number,
  height: number,
): FacePoints | null {
  const points = MESH_POINTS.flatMap((point) => {
    const [x, y] = [landmarks[3 * point], landmarks[3 * point + 1]];
    return x === undefined || y === undefined ? [] : { x: x * width, y: y * height };
  });
  return points.length === MESH_POINTS.length ? (points as FacePoints) : null;
}

/** How large a face is, and how much it looks at the viewer, from 0 to 1. */
export function faceQuality([left, right, nose, ...mouth]: FacePoints) {
  const around = [left, right, ...mouth];
  const mean = (value: (point: Point) => number) =>
    around.reduce((sum, point) => sum + value(point), 0) / around.length;
  const eyeDistance = Math.hypot(left.x - right.x, left.y - right.y);
  const aside = Math.hypot(nose.x - mean(({ x }) => x), nose.y - mean(({ y }) => y));
  const off = eyeDistance > 0 ? aside / eyeDistance : 1;
  return { eyeDistance, frontal: Math.max(0, 1 - off / SIDEWAYS) };
}

/** What brings points as near as possible to others. */
export function similarityTransform(
  from: readonly Point[],
  to: readonly (readonly [x: number, y: number])[],
): Similarity {
  const pairs = from.map(({ x, y }, at) => ({ x, y, to: to[at] ?? [0, 0] }));
  const mean = (value: (pair: (typeof pairs)[number]) => number) =>
    pairs.reduce((sum, pair) => sum + value(pair), 0) / pairs.length;
  const [mx, my] = [mean(({ x }) => x), mean(({ y }) => y)];
  const [nx, ny] = [mean(({ to }) => to[0]), mean(({ to }) => to[1])];
  let [along, across, variance] = [0, 0, 0];
  for (const pair of pairs) {
    const [px, py, qx, qy] = [pair.x - mx, pair.y - my, pair.to[0] - nx, pair.to[1] - ny];
    along += px * qx + py * qy;
    across += px * qy - py * qx;
    variance += px * px + py * py;
  }
  const a = variance > 0 ? along / variance : 1;
  const b = variance > 0 ? across / variance : 0;
  return { a, b, tx: nx - (a * mx - b * my), ty: ny - (b * mx + a * my) };
}

/** A face as red, green and blue bytes, with its points where all faces have them. */
export function alignFace(frame: Picture, points: FacePoints): Uint8Array {
  const { a, b, tx, ty } = similarityTransform(points, FACE_TEMPLATE);
  const scale = a * a + b * b;
  const [x, y] = [FACE_SIZE / 2 - tx, FACE_SIZE / 2 - ty];
  const side = FACE_SIZE / Math.sqrt(scale);
  const region = {
    cx: (a * x + b * y) / scale,
    cy: (a * y - b * x) / scale,
    w: side,
    h: side,
    rotation: -Math.atan2(b, a),
  };
  const crop = { side: FACE_SIZE, range: [0, 255], border: "zero" } as const;
  return Uint8Array.from(cropToTensor(frame, region, crop));
}
