import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { BODY_FILES } from "../src/models/runtime/model-files.ts";
import { floats, type Graph, integers, writeGraph } from "./graphs.ts";
import { writePublished } from "./published-detectors.ts";

const [LANDMARKS, VALUES, HEATMAP] = [39, 5, 64];
/** The place in the pose detector's answer that stands for the middle of the picture. */
const MIDDLE = 2104;

/**
 * A folder of models for hands and bodies, as their package has it. Those for hands are the true
 * ones. The others take a red disc for a body: the detector in the middle of the picture, the one
 * for the points in the middle of what it is shown. A body's points lie as `POSE` says.
 */
export async function writeBodyGraphs(folder: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  const path = (file: string) => join(folder, file);
  await writePublished(BODY_FILES.palm, path(BODY_FILES.palm));
  await writePublished(BODY_FILES.hand, path(BODY_FILES.hand));
  await writePose(folder);
  return folder;
}

/** The same with models that never find anything, and take no time for it. */
export async function writeIdleBodyGraphs(folder: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  const nothing = (side: number, anchors: number, coords: number): Graph => ({
    inputs: { picture: ["float32", 1, side, side, 3] },
    outputs: { Identity: ["float32", 1, anchors, coords], Identity_1: ["float32", 1, anchors, 1] },
    constants: {
      boxes: floats([1, anchors, coords], new Float32Array(anchors * coords)),
      none: floats([1, anchors, 1], new Float32Array(anchors).fill(-100)),
    },
    nodes: [
      ["Identity", ["boxes"], ["Identity"]],
      ["Identity", ["none"], ["Identity_1"]],
    ],
  });
  await writePose(folder);
  await writeGraph(join(folder, BODY_FILES.palm), nothing(192, 2016, 18));
  await writeGraph(join(folder, BODY_FILES.poseDetector), nothing(224, 2254, 12));
  await writeGraph(join(folder, BODY_FILES.hand), nothing(224, 1, 63));
  return folder;
}

/** In shares of the part that the model is shown: point 0 is only where the heatmap says. */
export const POSE = { 0: { x: 34 / HEATMAP, y: 0.5 }, 1: { x: 0.75, y: 0.5 } };

async function writePose(folder: string) {
  const anchors = 2254;
  const boxes = new Float32Array(anchors * 12);
  boxes.set([0, 0, 100, 100, 0, 0, 0, -56], MIDDLE * 12); // its middle, and how far up it reaches
  const least = new Float32Array(anchors).fill(-100);
  least[MIDDLE] = 0;
  const gain = new Float32Array(anchors);
  gain[MIDDLE] = 20;
  await writeGraph(join(folder, BODY_FILES.poseDetector), {
    inputs: { picture: ["float32", 1, 224, 224, 3] },
    outputs: { Identity: ["float32", 1, anchors, 12], Identity_1: ["float32", 1, anchors, 1] },
    constants: {
      ...redInTheMiddle(224),
      boxes: floats([1, anchors, 12], boxes),
      least: floats([1, anchors, 1], least),
      gain: floats([1, anchors, 1], gain),
    },
    nodes: [
      ...RED,
      ["Mul", ["red", "gain"], ["scores"]],
      ["Add", ["scores", "least"], ["Identity_1"]],
      ["Identity", ["boxes"], ["Identity"]],
    ],
  });

  const places = Array.from({ length: LANDMARKS }, () => [128, 128, 0, 0, 0]);
  places[1] = [256 * POSE[1].x, 256 * POSE[1].y, 0, 0, 0];
  places[34] = [128, 25.6, 0, 0, 0]; // the next part is as large
  const heat = new Float32Array(HEATMAP * HEATMAP * LANDMARKS).fill(-100);
  heat[(HEATMAP / 2) * HEATMAP * LANDMARKS + HEATMAP * POSE[0].x * LANDMARKS] = 10;
  await writeGraph(join(folder, BODY_FILES.pose), {
    inputs: { picture: ["float32", 1, 256, 256, 3] },
    outputs: {
      Identity: ["float32", 1, LANDMARKS * VALUES],
      Identity_1: ["float32", 1],
      Identity_3: ["float32", 1, HEATMAP, HEATMAP, LANDMARKS],
    },
    constants: {
      ...redInTheMiddle(256),
      places: floats([1, LANDMARKS * VALUES], places.flat()),
      heat: floats([1, HEATMAP, HEATMAP, LANDMARKS], heat),
    },
    nodes: [
      ...RED,
      ["Identity", ["red"], ["Identity_1"]],
      ["Identity", ["places"], ["Identity"]],
      ["Identity", ["heat"], ["Identity_3"]],
    ],
  });
}

const redInTheMiddle = (side: number) => ({
  all: integers(-1),
  middle: integers(((side / 2) * side + side / 2) * 3),
});
const RED: Graph["nodes"] = [
  ["Reshape", ["picture", "all"], ["cells"]],
  ["Gather", ["cells", "middle"], ["red"]],
];
