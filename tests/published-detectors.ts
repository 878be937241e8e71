/*
 * Takes a published MediaPipe network from its installed package, reads it as TFLite and writes it
 * as a graph to the path that a test gives.
 */
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { BODY_FILES, FACE_FILES } from "../src/models/runtime/model-files.ts";
import { writeGraph } from "./graphs.ts";
import { readTflite } from "./tflite-graph.ts";

const PALM = [11, 2_341_291] as const;
const PUBLISHED: Record<string, [file: string, from?: number, to?: number]> = {
  [FACE_FILES.short]: ["face_detection/face_detection_short_range.tflite"],
  [FACE_FILES.full]: ["face_detection/face_detection_full_range.tflite"],
  [BODY_FILES.palm]: ["hands/hands_solution_packed_assets.data", ...PALM],
  [BODY_FILES.hand]: ["hands/hand_landmark_full.tflite"],
};

/** The true detectors of faces and hands, for tests: these networks can be had. */
export async function writePublished(file: string, path: string) {
  // Most entries give no range, and `subarray` then keeps the whole file. The palm network is cut
  // from byte 11 up to, but not including, byte 2,341,291.
  const [name, from, to] = PUBLISHED[file] ?? [];
  const source = createRequire(import.meta.url).resolve(`@mediapipe/${name}`);
  await writeGraph(path, readTflite((await readFile(source)).subarray(from, to)));
}
