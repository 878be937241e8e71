import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { OBJECT_FILES } from "../src/models/runtime/model-files.ts";
import { floats, type Graph, integers, writeGraph } from "./graphs.ts";

/** Colours are this unlike at most, as shares of each channel, if they are of one thing. */
const TOLERANCE = 0.25;
/** How much a remembered frame counts: the last one, those before it, and one with a prompt. */
const TIME_WEIGHTS = [1, 0.8, 0.6, 0.4, 0.3, 0.2, 0.3];

/**
 * A folder of object models, as their package has it. They tell things by colour, so a film for
 * them has things of one plain colour each, not all too small (a 32nd of the picture's sides).
 *
 * A point marks all that has the colour under it, a point to leave out takes its colour away, and
 * a box marks what has the colour of its middle and lies in the box. Then the thing is found by
 * the colour that is remembered, and may change it slowly. While it can't be seen, its score is
 * below 0. The networks also find nothing if what they are given isn't as it should be: the
 * embedding for "no memory" or the place in time is missing, a frame with a prompt isn't told from
 * one without, or the features are in the wrong order.
 */
export async function writeObjectGraphs(folder: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  const numbers = (length: number, values: Record<number, number>) =>
    Array.from({ length }, (_, at) => values[at] ?? 0);
  const settings = {
    noMemoryEmbedding: numbers(256, { 7: -1 }),
    temporalPositions: TIME_WEIGHTS.map((weight, slot) =>
      numbers(64, { 0: weight, 2: slot === TIME_WEIGHTS.length - 1 ? 1 : 0 }),
    ),
  };
  await Promise.all([
    writeGraph(join(folder, OBJECT_FILES.encoder), encoder),
    writeGraph(join(folder, OBJECT_FILES.decoder), decoder),
    writeGraph(join(folder, OBJECT_FILES.attention), attention),
    writeGraph(join(folder, OBJECT_FILES.memory), memoryEncoder),
    writeFile(join(folder, OBJECT_FILES.settings), JSON.stringify(settings)),
  ]);
  return folder;
}

/**
 * All features are the picture's red, green and blue, 0 to 1, at fewer and fewer of its pixels. The
 * finest ones also have the sum of their squares, and 1, from which distances are quickly made.
 */
const encoder: Graph = {
  inputs: { pixel_values: ["float32", 1, 3, 1024, 1024] },
  outputs: {
    feats0: ["float32", 1, 5, 256, 256],
    feats1: ["float32", 1, 3, 128, 128],
    feats2: ["float32", 1, 256, 64, 64],
    pos2: ["float32", 1, 256, 64, 64],
  },
  constants: {
    mean: floats([1, 3, 1, 1], [0.485, 0.456, 0.406]),
    deviation: floats([1, 3, 1, 1], [0.229, 0.224, 0.225]),
    first: integers(2, 2),
    start: integers(0, 0),
    end: integers(1024, 1024),
    sides: integers(2, 3),
    fourth: integers(4, 4),
    second: integers(2, 2),
    channel: integers(1),
    one: floats([1, 1, 256, 256], new Float32Array(65536).fill(1)),
    more: integers(0, 0, 0, 0, 0, 253, 0, 0),
    place: floats(
      [1, 256, 1, 1],
      Array.from({ length: 256 }, (_, at) => (at === 1 ? 1 : 0)),
    ),
    grid: integers(1, 256, 64, 64),
  },
  nodes: [
    ["Slice", ["pixel_values", "first", "end", "sides", "fourth"], ["pixels"]],
    ["Mul", ["pixels", "deviation"], ["spread"]],
    ["Add", ["spread", "mean"], ["colours"]],
    ["ReduceSumSquare", ["colours", "channel"], ["squares"]],
    ["Concat", ["colours", "squares", "one"], ["feats0"], { axis: 1 }],
    ["Slice", ["colours", "start", "end", "sides", "second"], ["feats1"]],
    ["Slice", ["feats1", "start", "end", "sides", "second"], ["coarse"]],
    ["Pad", ["coarse", "more"], ["feats2"]],
    ["Expand", ["place", "grid"], ["pos2"]],
  ],
};

/**
 * Channels 4 to 6 of `feats2` are the remembered colour. Channel 7 is 1 if there is one, and −1 if
 * the frame has a prompt.
 */
const decoder: Graph = {
  inputs: {
    feats0: ["float32", 1, 5, 256, 256],
    feats1: ["float32", 1, 3, 128, 128],
    feats2: ["float32", 1, 256, 64, 64],
    input_points: ["float32", 1, 1, "points", 2],
    input_labels: ["int32", 1, 1, "points"],
  },
  outputs: {
    pred_masks: ["float32", 1, 1, 256, 256],
    high_res_masks: ["float32", 1, 1, 1024, 1024],
    object_pointer: ["float32", 1, 1, 256],
    object_score_logits: ["float32", 1, 1],
  },
  constants: {
    byFeature: integers(5, 65536),
    inPairs: integers(-1, 2),
    inLine: integers(-1),
    inColumn: integers(-1, 1),
    inRow: integers(1, -1),
    axis0: integers(0),
    axis1: integers(1),
    third: integers(3),
    fourth: integers(4),
    // The kinds of points.
    none: { dims: [], data: Int32Array.of(-1) },
    out: { dims: [], data: Int32Array.of(0) },
    in: { dims: [], data: Int32Array.of(1) },
    corner: { dims: [], data: Int32Array.of(2) },
    opposite: { dims: [], data: Int32Array.of(3) },
    no: { dims: [1], data: Int32Array.of(0) },
    // The box, or the whole picture.
    side: floats([], [1024]),
    half: floats([], [0.5]),
    lines: floats(
      [256],
      Array.from({ length: 256 }, (_, at) => at * 4 + 2),
    ),
    steep: floats([], [10]),
    ones: integers(1, 1),
    // The cell at a place.
    quarter: floats([], [0.25]),
    least: floats([], [0]),
    most: floats([], [255]),
    rows: floats([2, 1], [1, 256]),
    // The memory.
    remembered: integers(4),
    after: integers(8),
    cells: integers(2, 3),
    three: integers(3, 1),
    // Likeness.
    twice: floats([], [20 / TOLERANCE ** 2]),
    forSquares: floats([], [-10 / TOLERANCE ** 2]),
    same: floats([], [10]),
    unlike: floats([1, 5], [0, 0, 0, 0, -20]),
    // The masks.
    square: integers(256, 256),
    low: integers(1, 1, 256, 256),
    high: integers(1, 1, 1024, 1024),
    // What is told of the thing.
    one: floats([], [1]),
    few: floats([], [3.5]),
    wrong: floats([], [1000]),
    score: integers(1, 1),
    more: integers(0, 0, 0, 252),
    pointer: integers(1, 1, 256),
  },
  nodes: [
    ["Reshape", ["feats0", "byFeature"], ["features"]],
    ["Reshape", ["input_points", "inPairs"], ["points"]],
    ["Reshape", ["input_labels", "inLine"], ["labels"]],

    // A box is the two corners; without one it is the whole picture.
    ["Equal", ["labels", "corner"], ["isCorner"]],
    ["Equal", ["labels", "opposite"], ["isOpposite"]],
    ["Cast", ["isCorner"], ["corners"], { to: 1 }],
    ["Cast", ["isOpposite"], ["opposites"], { to: 1 }],
    ["Reshape", ["corners", "inRow"], ["cornerRow"]],
    ["Reshape", ["opposites", "inRow"], ["oppositeRow"]],
    ["MatMul", ["cornerRow", "points"], ["from"]],
    ["MatMul", ["oppositeRow", "points"], ["boxEnd"]],
    ["ReduceSum", ["corners", "axis0"], ["boxes"]],
    ["Sub", ["one", "boxes"], ["noBox"]],
    ["Mul", ["noBox", "side"], ["pictureEnd"]],
    ["Add", ["boxEnd", "pictureEnd"], ["to"]],
    ["Add", ["from", "to"], ["both"]],
    ["Mul", ["both", "half"], ["middle"]],

    // Each point has a colour that is in or out; the last one is the box's.
    ["Concat", ["points", "middle"], ["places"], { axis: 0 }],
    ["Mul", ["places", "quarter"], ["scaled"]],
    ["Floor", ["scaled"], ["whole"]],
    ["Clip", ["whole", "least", "most"], ["held"]],
    ["MatMul", ["held", "rows"], ["cellColumn"]],
    ["Reshape", ["cellColumn", "inLine"], ["cellLine"]],
    ["Cast", ["cellLine"], ["cellsOfPoints"], { to: 7 }],
    ["Gather", ["features", "cellsOfPoints"], ["pointedFeatures"], { axis: 1 }],
    ["Slice", ["pointedFeatures", "axis0", "third", "axis0"], ["pointed"]],
    ["Equal", ["labels", "none"], ["isNone"]],
    ["Equal", ["labels", "in"], ["isIn"]],
    ["Equal", ["labels", "out"], ["isOut"]],
    ["Or", ["isNone", "isIn"], ["isSought"]],
    ["Cast", ["boxes"], ["hasBox"], { to: 9 }],
    ["Cast", ["no"], ["never"], { to: 9 }],
    ["Concat", ["isSought", "hasBox"], ["areIn"], { axis: 0 }],
    ["Concat", ["isOut", "never"], ["areOut"], { axis: 0 }],
    ["Concat", ["isNone", "never"], ["areNone"], { axis: 0 }],
    ["Slice", ["feats2", "remembered", "after", "axis1"], ["memory"]],
    ["ReduceMean", ["memory", "cells"], ["memoryLine"], { keepdims: 0 }],
    ["Slice", ["memoryLine", "axis0", "third", "axis1"], ["memoryRow"]],
    ["Slice", ["memoryLine", "third", "fourth", "axis1"], ["mode"]],
    ["Reshape", ["memoryRow", "three"], ["memoryColour"]],
    ["Where", ["areNone", "memoryColour", "pointed"], ["sought"]],

    // How much each cell is like each of these colours: 10 if it has it, and 0 at the tolerance.
    ["Transpose", ["sought"], ["soughtRows"], { perm: [1, 0] }],
    ["Mul", ["soughtRows", "twice"], ["forColours"]],
    ["ReduceSumSquare", ["soughtRows", "axis1"], ["soughtSquares"]],
    ["Mul", ["soughtSquares", "forSquares"], ["farther"]],
    ["Add", ["farther", "same"], ["forOne"]],
    ["Mul", ["soughtSquares", "least"], ["zeros"]],
    ["Add", ["zeros", "forSquares"], ["forSquaresColumn"]],
    ["Concat", ["forColours", "forSquaresColumn", "forOne"], ["factors"], { axis: 1 }],
    ["Reshape", ["areIn", "inColumn"], ["inColumns"]],
    ["Reshape", ["areOut", "inColumn"], ["outColumns"]],
    ["Where", ["inColumns", "factors", "unlike"], ["wantedFactors"]],
    ["Where", ["outColumns", "factors", "unlike"], ["unwantedFactors"]],
    ["MatMul", ["wantedFactors", "features"], ["wanted"]],
    ["MatMul", ["unwantedFactors", "features"], ["unwanted"]],
    ["ReduceMax", ["wanted", "axis0"], ["kept"]],
    ["ReduceMax", ["unwanted", "axis0"], ["dropped"]],
    ["Neg", ["dropped"], ["left"]],
    ["Min", ["kept", "left"], ["alike"]],

    // Only what lies in the box.
    ["Split", ["from", "ones"], ["x1", "y1"], { axis: 1 }],
    ["Split", ["to", "ones"], ["x2", "y2"], { axis: 1 }],
    ["Reshape", ["lines", "inRow"], ["xs"]],
    ["Reshape", ["lines", "inColumn"], ["ys"]],
    ["Sub", ["xs", "x1"], ["fromLeft"]],
    ["Sub", ["x2", "xs"], ["fromRight"]],
    ["Sub", ["ys", "y1"], ["fromTop"]],
    ["Sub", ["y2", "ys"], ["fromBottom"]],
    ["Min", ["fromLeft", "fromRight"], ["across"]],
    ["Min", ["fromTop", "fromBottom"], ["down"]],
    ["Min", ["across", "down"], ["inside"]],
    ["Mul", ["inside", "steep"], ["edge"]],
    ["Reshape", ["alike", "square"], ["alikeSquare"]],
    ["Min", ["alikeSquare", "edge"], ["mask"]],
    ["Reshape", ["mask", "low"], ["pred_masks"]],
    ["Resize", ["pred_masks", "", "", "high"], ["high_res_masks"], { mode: "nearest" }],

    // The score is how many cells show it, if the prompt and the memory fit together.
    ["Greater", ["mask", "least"], ["isShown"]],
    ["Cast", ["isShown"], ["shown"], { to: 1 }],
    ["Reshape", ["shown", "inRow"], ["shownRow"]],
    ["ReduceSum", ["shownRow", "axis1"], ["count"]],
    ["Cast", ["isNone"], ["nones"], { to: 1 }],
    ["ReduceMax", ["nones", "axis0"], ["anyNone"]],
    ["Sub", ["anyNone", "half"], ["expected"]],
    ["Mul", ["mode", "expected"], ["agreement"]],
    ["Sub", ["agreement", "half"], ["lack"]],
    ["Mul", ["lack", "wrong"], ["fault"]],
    ["Sub", ["count", "few"], ["enough"]],
    ["Add", ["enough", "fault"], ["scoreCell"]],
    ["Reshape", ["scoreCell", "score"], ["object_score_logits"]],

    // The pointer is the thing's colour, and whether it is there.
    ["Gemm", ["shownRow", "features"], ["featureSum"], { transB: 1 }],
    ["Slice", ["featureSum", "axis0", "third", "axis1"], ["sum"]],
    ["Max", ["count", "one"], ["divisor"]],
    ["Div", ["sum", "divisor"], ["colour"]],
    ["Greater", ["object_score_logits", "least"], ["isThere"]],
    ["Cast", ["isThere"], ["there"], { to: 1 }],
    ["Concat", ["colour", "there"], ["told"], { axis: 1 }],
    ["Pad", ["told", "more"], ["toldRow"]],
    ["Reshape", ["toldRow", "pointer"], ["object_pointer"]],
  ],
};

/** A token is a colour, whether it was seen, and whether a prompt marked it. */
const memoryEncoder: Graph = {
  inputs: {
    vision_features: ["float32", 1, 256, 64, 64],
    pred_masks_high_res: ["float32", 1, 1, 1024, 1024],
    is_mask_from_pts: ["bool", 1],
  },
  outputs: {
    memory_tokens: ["float32", 512, 1, 64],
    memory_pos_enc: ["float32", 512, 1, 64],
  },
  constants: {
    axis0: integers(0),
    axis1: integers(1),
    three: integers(3),
    seven: integers(7),
    eight: integers(8),
    byColour: integers(3, 4096),
    first: integers(2, 2),
    end: integers(1024, 1024),
    sides: integers(2, 3),
    sixteenth: integers(16, 16),
    none: floats([], [0]),
    inColumn: integers(-1, 1),
    one: floats([], [1]),
    more: integers(0, 0, 59, 0),
    line: integers(1, 1, 64),
    tokens: integers(512, 1, 64),
    place: floats(
      [1, 1, 64],
      Array.from({ length: 64 }, (_, at) => (at === 1 ? 1 : 0)),
    ),
  },
  nodes: [
    ["Slice", ["vision_features", "axis0", "three", "axis1"], ["frame"]],
    ["Reshape", ["frame", "byColour"], ["colours"]],
    ["Slice", ["pred_masks_high_res", "first", "end", "sides", "sixteenth"], ["mask"]],
    ["Greater", ["mask", "none"], ["isShown"]],
    ["Cast", ["isShown"], ["shown"], { to: 1 }],
    ["Reshape", ["shown", "inColumn"], ["shownColumn"]],
    ["MatMul", ["colours", "shownColumn"], ["sum"]],
    ["ReduceSum", ["shownColumn", "axis0"], ["count"]],
    ["Max", ["count", "one"], ["divisor"]],
    ["Div", ["sum", "divisor"], ["colour"]],

    // Features that hold a memory aren't the frame's own.
    ["Slice", ["vision_features", "seven", "eight", "axis1"], ["foreign"]],
    ["Abs", ["foreign"], ["foreignCells"]],
    ["ReduceMax", ["foreignCells"], ["isForeign"], { keepdims: 0 }],
    ["Sub", ["one", "isForeign"], ["isOwn"]],
    ["Mul", ["count", "isOwn"], ["seen"]],
    ["Greater", ["seen", "none"], ["isSeen"]],
    ["Cast", ["isSeen"], ["present"], { to: 1 }],

    ["Cast", ["is_mask_from_pts"], ["marked"], { to: 1 }],
    ["Reshape", ["marked", "inColumn"], ["markedCell"]],
    ["Concat", ["colour", "present", "markedCell"], ["told"], { axis: 0 }],
    ["Pad", ["told", "more"], ["token"]],
    ["Reshape", ["token", "line"], ["tokenLine"]],
    ["Expand", ["tokenLine", "tokens"], ["memory_tokens"]],
    ["Expand", ["place", "tokens"], ["memory_pos_enc"]],
  ],
};

/** Writes the mean of the colours in memory into every cell, for the decoder to look for. */
const attention: Graph = {
  inputs: {
    current_vision_features: ["float32", 4096, 1, 256],
    current_vision_position_embeddings: ["float32", 4096, 1, 256],
    spatial_memory: ["float32", "tokens", 1, 64],
    spatial_memory_position_embeddings: ["float32", "tokens", 1, 64],
    pointer_memory: ["float32", "rows", 1, 64],
    pointer_memory_position_embeddings: ["float32", "rows", 1, 64],
  },
  outputs: { conditioned_features: ["float32", 4096, 1, 256] },
  constants: {
    axis0: integers(0),
    axis1: integers(1),
    axis2: integers(2),
    four: integers(4),
    tokenRows: integers(-1, 64),
    pointerRows: integers(-1, 256),
    tokenParts: integers(3, 1, 1, 59),
    placeParts: integers(1, 1, 1, 61),
    pointerParts: integers(3, 1, 252),
    one: floats([], [1]),
    half: floats([], [0.5]),
    around: integers(0, 4, 0, 248),
  },
  nodes: [
    // A token counts if it was seen and its place in time fits.
    ["Reshape", ["spatial_memory", "tokenRows"], ["tokens"]],
    ["Reshape", ["spatial_memory_position_embeddings", "tokenRows"], ["places"]],
    ["Split", ["tokens", "tokenParts"], ["colours", "seen", "marked", "_rest"], { axis: 1 }],
    ["Split", ["places", "placeParts"], ["weight", "own", "forMarked", "_others"], { axis: 1 }],
    ["Sub", ["marked", "forMarked"], ["mismatch"]],
    ["Abs", ["mismatch"], ["misplaced"]],
    ["Sub", ["one", "misplaced"], ["fits"]],
    ["Mul", ["seen", "weight"], ["seenWeight"]],
    ["Mul", ["seenWeight", "own"], ["ownWeight"]],
    ["Mul", ["ownWeight", "fits"], ["weights"]],
    ["Transpose", ["weights"], ["weightRow"], { perm: [1, 0] }],
    ["MatMul", ["weightRow", "tokens"], ["tokenSum"]],
    ["ReduceSum", ["weights", "axis0"], ["allWeights"]],
    ["Div", ["tokenSum", "allWeights"], ["tokenMean"]],

    ["Add", ["pointer_memory", "pointer_memory_position_embeddings"], ["pointerSum"]],
    ["Reshape", ["pointerSum", "pointerRows"], ["pointers"]],
    ["Split", ["pointers", "pointerParts"], ["_colours", "there", "_more"], { axis: 1 }],
    ["Transpose", ["there"], ["thereRow"], { perm: [1, 0] }],
    ["MatMul", ["thereRow", "pointers"], ["pointedSum"]],
    ["ReduceSum", ["there", "axis0"], ["allThere"]],
    ["Div", ["pointedSum", "allThere"], ["pointerMean"]],

    ["Slice", ["tokenMean", "axis0", "four", "axis1"], ["fromTokens"]],
    ["Slice", ["pointerMean", "axis0", "four", "axis1"], ["fromPointers"]],
    ["Add", ["fromTokens", "fromPointers"], ["both"]],
    ["Mul", ["both", "half"], ["remembered"]],
    ["Pad", ["remembered", "around"], ["channels"]],
    ["Slice", ["current_vision_position_embeddings", "axis1", "axis2", "axis2"], ["cells"]],
    ["Mul", ["cells", "channels"], ["added"]],
    ["Add", ["current_vision_features", "added"], ["conditioned_features"]],
  ],
};
