import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { DEPTH_FILE, PERSON_FILE } from "../src/models/runtime/model-files.ts";
import { floats, integers, writeGraph } from "./graphs.ts";

/**
 * Stand for the models of the portrait effects, and know the people of drawn-people.ts. The depth
 * model takes light red for near: all below the mean and one deviation is as far as can be. The parts
 * model knows hair, skin and, by their green, clothes from what isn't warmer than it is cold.
 */
export async function writePortraitGraphs(folder: string) {
  await mkdir(folder, { recursive: true });
  const depthModel = join(folder, DEPTH_FILE);
  const personModel = join(folder, PERSON_FILE);
  await writeGraph(depthModel, {
    inputs: { pixel_values: ["float32", 1, 3, "height", "width"] },
    outputs: { predicted_depth: ["float32", 1, "height", "width"] },
    constants: { red: integers(0), one: floats([], [1]), channel: integers(1) },
    nodes: [
      ["Gather", ["pixel_values", "red"], ["reds"], { axis: 1 }],
      ["Sub", ["reds", "one"], ["near"]],
      ["Relu", ["near"], ["depths"]],
      ["Squeeze", ["depths", "channel"], ["predicted_depth"]],
    ],
  });
  // Red, green and blue weigh so much for the background, hair, body, face, clothes and the rest.
  const weights = [
    [0, 20, -40, 40, -99, -99],
    [0, 0, 40, 0, 0, 0],
    [0, -40, 0, -40, 0, 0],
  ];
  await writeGraph(personModel, {
    inputs: { image: ["float32", 1, 256, 256, 3] },
    outputs: { scores: ["float32", 1, 256, 256, 6] },
    constants: {
      weights: floats([3, 6], weights.flat()),
      bias: floats([6], [4, 8, -2, 0, -99, -99]),
    },
    nodes: [
      ["MatMul", ["image", "weights"], ["weighed"]],
      ["Add", ["weighed", "bias"], ["scores"]],
    ],
  });
  return { depthModel, personModel };
}
