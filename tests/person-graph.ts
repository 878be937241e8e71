import { floats, writeGraph } from "./graphs.ts";

/** Stands for the model that tells people's parts from the background: it takes red for skin. */
export function writePersonGraph(path: string) {
  // Colours come as −1 to 1, and six scores go out: background first, then the parts.
  const weights = [
    [-20, 0, 0, 20, 0, 0],
    [0, 0, 0, 0, 0, 0],
    [0, 0, 0, 0, 0, 0],
  ];
  return writeGraph(path, {
    inputs: { image: ["float32", 1, 256, 256, 3] },
    outputs: { scores: ["float32", 1, 256, 256, 6] },
    constants: { weights: floats([3, 6], weights.flat()) },
    nodes: [["MatMul", ["image", "weights"], ["scores"]]],
  });
}
