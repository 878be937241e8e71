import { cropToTensor, type Point, project, type Region } from "../faces/crop-tensor.ts";
import { sigmoid } from "../faces/detections.ts";
import type { Picture } from "../picture-size.ts";
import { poseRoi } from "./regions.ts";

export type RunGraph = (tensor: Float32Array, dims: number[]) => Promise<Map<string, Float32Array>>;
export type HandPoints = {
  /** x and y of each point, in shares of the picture. */
  points: Float32Array;
  /** How sure it is that there is a hand, and that it is a right one, as the model says it. */
  presence: number;
  right: number;
};
export type PoseReading = {
  /** x and y of each point, in shares of the picture, and how visible it is. */
  points: Float32Array;
  presence: number;
  /** Where the body will be in the next frame. */
  next: Region;
};

const HAND_SIZE = 224;
export const HAND_POINTS = 21;
const POSE_SIZE = 256;
export const POSE_POINTS = 33;
/** The last ones don't lie on the body: two of them place the next crop. */
const POSE_ALL = 39;
const [NEXT_CENTRE, NEXT_SCALE] = [33, 34];
const POSE_VALUES = 5;
const HEATMAP = 64;
/** How many cells across a point is looked for. */
const HEATMAP_KERNEL = 7;
const HEATMAP_REACH = (HEATMAP_KERNEL - 1) / 2;
const HEATMAP_MIN = 0.5;

const valuesOf = (outputs: Map<string, Float32Array>, name: string) => {
  const values = outputs.get(name);
  if (!values) throw new Error(`the model has no output ${name}`);
  return values;
};
const first = (values: Float32Array) => values[0] ?? 0;

export async function readHand(run: RunGraph, image: Picture, roi: Region): Promise<HandPoints> {
  const crop = { side: HAND_SIZE, range: [0, 1], border: "replicate" } as const;
  const outputs = await run(cropToTensor(image, roi, crop), [1, HAND_SIZE, HAND_SIZE, 3]);
  const found = valuesOf(outputs, "Identity");
  const points = new Float32Array(HAND_POINTS * 2);
  for (let point = 0; point < HAND_POINTS; point++) {
    const [x, y] = [found[3 * point] as number, found[3 * point + 1] as number];
    const place = project(roi, x / HAND_SIZE, y / HAND_SIZE, image.width, image.height);
    points.set([place.x, place.y], point * 2);
  }
  const presence = first(valuesOf(outputs, "Identity_1"));
  return { points, presence, right: first(valuesOf(outputs, "Identity_2")) };
}

export async function readPose(run: RunGraph, image: Picture, roi: Region): Promise<PoseReading> {
  const crop = { side: POSE_SIZE, range: [0, 1], border: "zero" } as const;
  const outputs = await run(cropToTensor(image, roi, crop), [1, POSE_SIZE, POSE_SIZE, 3]);
  const found = valuesOf(outputs, "Identity");
  const heat = valuesOf(outputs, "Identity_3");
  const { width, height } = image;
  const places = Array.from({ length: POSE_ALL }, (_, point) => {
    const at = point * POSE_VALUES;
    const told = { x: (found[at] as number) / POSE_SIZE, y: (found[at + 1] as number) / POSE_SIZE };
    const { x, y } = refined(heat, point, told);
    return project(roi, x, y, width, height);
  });
  const points = new Float32Array(POSE_POINTS * 3);
  for (let point = 0; point < POSE_POINTS; point++) {
    const { x, y } = places[point] as Point;
    points.set([x, y, sigmoid(found[point * POSE_VALUES + 3] as number)], point * 3);
  }
  const next = poseRoi(places[NEXT_CENTRE] as Point, places[NEXT_SCALE] as Point, width, height);
  return { points, presence: first(valuesOf(outputs, "Identity_1")), next };
}

/** Moves a point to where it is likely in a map of its surroundings, if it is anywhere there. */
function refined(heat: Float32Array, point: number, told: Point): Point {
  const [column, row] = [Math.trunc(told.x * HEATMAP), Math.trunc(told.y * HEATMAP)];
  if (!(column >= 0 && row >= 0 && column < HEATMAP && row < HEATMAP)) return told;
  let [sum, across, down, most] = [0, 0, 0, 0];
  const last = HEATMAP - 1;
  for (let y = Math.max(0, row - HEATMAP_REACH); y <= Math.min(last, row + HEATMAP_REACH); y++) {
    const end = Math.min(last, column + HEATMAP_REACH);
    for (let x = Math.max(0, column - HEATMAP_REACH); x <= end; x++) {
      const value = sigmoid(heat[(y * HEATMAP + x) * POSE_ALL + point] as number);
      sum += value;
      across += value * x;
      down += value * y;
      most = Math.max(most, value);
    }
  }
  return most >= HEATMAP_MIN ? { x: across / sum / HEATMAP, y: down / sum / HEATMAP } : told;
}
