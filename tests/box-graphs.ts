import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { BOX_FILES } from "../src/models/runtime/model-files.ts";
import { floats, type Graph, integers, writeGraph } from "./graphs.ts";

const CELL = 16;
/** From one sample of a square to the next, in its pixels. */
const PITCH = 4;
const SAMPLES = 64;
/** Colours are this far apart at most if they are of one thing. */
const TOLERANCE = 64;

/**
 * A folder of box trackers, as their package has it. They follow the one thing in the searched
 * square that has the colour which was in the middle of the first box, and give its true place
 * and size. Where that colour can't be seen the score is near 0. A film for them has things of
 * one plain colour each, none of them mid-grey, for grey is like nothing.
 */
export async function writeBoxGraphs(folder: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  await Promise.all([
    writeGraph(join(folder, BOX_FILES.template), samples(127)),
    writeGraph(join(folder, BOX_FILES.backbone), samples(255)),
    writeGraph(join(folder, BOX_FILES.head), head),
  ]);
  return folder;
}

/** The 48 features of a cell are the colours of 16 of its pixels. */
function samples(side: number): Graph {
  const cells = (side + 1) / CELL;
  return {
    inputs: { input: ["float32", 1, 3, side, side] },
    outputs: { output: ["float32", 1, 48, cells, cells] },
    constants: {
      grey: floats([], [128]),
      start: integers(0, 0),
      end: integers(side, side),
      sides: integers(2, 3),
      pitch: integers(PITCH, PITCH),
    },
    nodes: [
      ["Slice", ["input", "start", "end", "sides", "pitch"], ["pixels"]],
      ["Sub", ["pixels", "grey"], ["colours"]],
      ["SpaceToDepth", ["colours"], ["output"], { blocksize: 4 }],
    ],
  };
}

const line = (length: number, value: (at: number) => number) =>
  Array.from({ length }, (_, at) => value(at));

const head: Graph = {
  inputs: { input1: ["float32", 1, 48, 8, 8], input2: ["float32", 1, 48, 16, 16] },
  outputs: { output1: ["float32", 1, 2, 16, 16], output2: ["float32", 1, 4, 16, 16] },
  constants: {
    sides: integers(2, 3),
    channel: integers(1),
    middle: integers(12, 12),
    middleEnd: integers(20, 20),
    tolerance: floats([], [TOLERANCE ** 2]),
    // Places are measured from the middle of the square.
    columns: floats(
      [1, 1, 1, SAMPLES],
      line(SAMPLES, (at) => at * PITCH - 127),
    ),
    rows: floats(
      [1, 1, SAMPLES, 1],
      line(SAMPLES, (at) => at * PITCH - 127),
    ),
    cellColumns: floats(
      [1, 1, 1, 16],
      line(16, (at) => (at - 8) * CELL),
    ),
    cellRows: floats(
      [1, 1, 16, 1],
      line(16, (at) => (at - 8) * CELL),
    ),
    least: floats([], [0.001]),
    pitchSquare: floats([], [PITCH ** 2]),
    twelve: floats([], [12]),
    half: floats([], [0.5]),
    steep: floats([], [10]),
    grid: integers(1, 1, 16, 16),
  },
  nodes: [
    ["DepthToSpace", ["input1"], ["template"], { blocksize: 4 }],
    ["DepthToSpace", ["input2"], ["search"], { blocksize: 4 }],
    ["Slice", ["template", "middle", "middleEnd", "sides"], ["thing"]],
    ["ReduceMean", ["thing", "sides"], ["colour"]],
    ["Sub", ["search", "colour"], ["difference"]],
    ["Mul", ["difference", "difference"], ["squares"]],
    ["ReduceSum", ["squares", "channel"], ["distance"]],
    ["Less", ["distance", "tolerance"], ["isThing"]],
    ["Cast", ["isThing"], ["mask"], { to: 1 }],

    // The spread of evenly covered samples tells how wide they lie.
    ["ReduceSum", ["mask", "sides"], ["count"]],
    ["Max", ["count", "least"], ["divisor"]],
    ...(["x", "y"] as const).flatMap((axis): Graph["nodes"] => {
      const [places, cells] = axis === "x" ? ["columns", "cellColumns"] : ["rows", "cellRows"];
      return [
        ["Mul", ["mask", places], [`${axis}Places`]],
        ["ReduceSum", [`${axis}Places`, "sides"], [`${axis}Sum`]],
        ["Div", [`${axis}Sum`, "divisor"], [`${axis}Middle`]],
        ["Mul", [`${axis}Places`, places], [`${axis}Squares`]],
        ["ReduceSum", [`${axis}Squares`, "sides"], [`${axis}SquareSum`]],
        ["Div", [`${axis}SquareSum`, "divisor"], [`${axis}SquareMean`]],
        ["Mul", [`${axis}Middle`, `${axis}Middle`], [`${axis}MiddleSquare`]],
        ["Sub", [`${axis}SquareMean`, `${axis}MiddleSquare`], [`${axis}Spread`]],
        ["Mul", [`${axis}Spread`, "twelve"], [`${axis}Wide`]],
        ["Add", [`${axis}Wide`, "pitchSquare"], [`${axis}SideSquare`]],
        ["Sqrt", [`${axis}SideSquare`], [`${axis}Side`]],
        ["Mul", [`${axis}Side`, "half"], [`${axis}Half`]],
        ["Sub", [cells, `${axis}Middle`], [`${axis}Offset`]],
        ["Add", [`${axis}Half`, `${axis}Offset`], [`${axis}Before`]],
        ["Sub", [`${axis}Half`, `${axis}Offset`], [`${axis}After`]],
        ["Expand", [`${axis}Before`, "grid"], [`${axis}First`]],
        ["Expand", [`${axis}After`, "grid"], [`${axis}Last`]],
      ];
    }),
    ["Concat", ["xFirst", "yFirst", "xLast", "yLast"], ["output2"], { axis: 1 }],

    // A cell is as sure as it is covered.
    ["AveragePool", ["mask"], ["covered"], { kernel_shape: [4, 4], strides: [4, 4] }],
    ["Sub", ["covered", "half"], ["signed"]],
    ["Mul", ["signed", "steep"], ["sure"]],
    ["Neg", ["sure"], ["unsure"]],
    ["Concat", ["unsure", "sure"], ["output1"], { axis: 1 }],
  ],
};
