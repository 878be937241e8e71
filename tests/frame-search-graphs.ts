import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { floats, integers, writeGraph } from "./graphs.ts";

const BYTES = Array.from(
  { length: 256 },
  (_, byte) => `<0x${byte.toString(16).toUpperCase().padStart(2, "0")}>`,
);
const COLOURS = { red: [1, -1, -1], green: [-1, 1, -1], blue: [-1, -1, 1] };
/** The words that the made model knows, and what they are put together from. */
const VOCABULARY = [
  ...["<pad>", "<eos>", "<bos>", "<unk>", ...BYTES, ..."▁rednglub"],
  ...["re", "gre", "gree", "bl", "blu", ...Object.keys(COLOURS)],
];

export const TOKENS = {
  red: VOCABULARY.indexOf("red"),
  green: VOCABULARY.indexOf("green"),
  blue: VOCABULARY.indexOf("blue"),
};

/**
 * Stands for the model of the frame search, in a folder as its package has it: a picture's vector is
 * its mean colour, a sentence's the sum of the colours in it.
 */
export async function writeFrameSearchGraphs(folder: string) {
  const files = {
    clipImage: join(folder, "image.onnx"),
    clipText: join(folder, "text.onnx"),
    clipConfig: join(folder, "config.json"),
  };
  await mkdir(folder, { recursive: true });
  await writeGraph(files.clipImage, {
    inputs: { pixels: ["float32", 1, 3, 16, 16] },
    outputs: { embedding: ["float32", 1, 3] },
    constants: { axes: integers(2, 3) },
    nodes: [["ReduceMean", ["pixels", "axes"], ["embedding"], { keepdims: 0 }]],
  });
  const colours = VOCABULARY.map((word) => COLOURS[word as keyof typeof COLOURS] ?? [0, 0, 0]);
  await writeGraph(files.clipText, {
    inputs: { tokens: ["int64", 1, "length"] },
    outputs: { embedding: ["float32", 1, 3] },
    constants: { colours: floats([colours.length, 3], colours.flat()), axis: integers(1) },
    nodes: [
      ["Gather", ["colours", "tokens"], ["words"]],
      ["ReduceSum", ["words", "axis"], ["embedding"], { keepdims: 0 }],
    ],
  });
  const half = [0.5, 0.5, 0.5];
  const config = { imageSize: 16, mean: half, std: half, contextLength: 64 };
  await writeFile(files.clipConfig, JSON.stringify(config));
  await writeFile(join(folder, "vocab.json"), JSON.stringify(VOCABULARY));
  return files;
}
