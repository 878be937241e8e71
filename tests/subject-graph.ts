import { floats, writeGraph } from "./graphs.ts";

/**
 * Stands for the model that finds what a picture is of: it takes what is clearly green, and is half
 * sure where twice the green is one full channel more than red and blue together.
 */
export function writeSubjectGraph(path: string) {
  const mean = [0.485, 0.456, 0.406];
  const deviation = [0.229, 0.224, 0.225];
  const weights = [-8, 16, -8];
  return writeGraph(path, {
    inputs: { input_image: ["float32", 1, 3, 1024, 1024] },
    outputs: { output_image: ["float32", 1, 1, 1024, 1024] },
    constants: {
      weights: floats(
        [1, 3, 1, 1],
        weights.map((weight, channel) => weight * (deviation[channel] as number)),
      ),
      bias: floats([1], [weights.reduce((sum, weight, at) => sum + weight * (mean[at] ?? 0), -8)]),
    },
    nodes: [["Conv", ["input_image", "weights", "bias"], ["output_image"]]],
  });
}
