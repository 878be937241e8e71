import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { floats, type Graph, integers, type Shape, writeGraph } from "./graphs.ts";

const SEPARATION = { bins: 2048, frames: 336, segment: 343_980 };

/**
 * Stands for a model that separates sound: each source has the bins below its limit that none before
 * it has. A bin is about 10.8 Hz wide.
 */
export function writeSeparationGraph(path: string, limits: number[]) {
  const { bins, frames, segment } = SEPARATION;
  const shares = limits.flatMap((limit, source) =>
    Array.from({ length: bins }, (_, bin) =>
      bin < limit && bin >= (limits[source - 1] ?? 0) ? 1 : 0,
    ),
  );
  const count = limits.length;
  return writeGraph(path, {
    inputs: {
      mix: ["float32", 1, 2, segment],
      mag: ["float32", 1, 4, bins, frames],
    },
    outputs: {
      spec: ["float32", count, 4, bins, frames],
      wave: ["float32", count, 2, segment],
    },
    constants: {
      shares: floats([count, 1, bins, 1], shares),
      nothing: floats([count, 1, 1], new Float32Array(count)),
    },
    nodes: [
      ["Mul", ["mag", "shares"], ["spec"]],
      ["Mul", ["mix", "nothing"], ["wave"]],
    ],
  });
}

/**
 * Stands for the three parts of the model that takes noise from speech: frames that aren't louder
 * than usual become as quiet as `pause` says.
 */
export async function writeDenoiseGraphs(folder: string, pause = 0.1): Promise<string> {
  await mkdir(folder, { recursive: true });
  const bands: Shape = ["float32", 1, 1, "T", 32];
  const bins: Shape = ["float32", 1, 2, "T", 96];
  const gain: Shape = ["float32", 1, 1, "T", 1];
  const layers = { e0: bands, e1: bands, e2: bands, e3: bands };
  // Five complex shares for each bin, of which only the middle one, the frame itself, counts.
  const taps = Array.from({ length: 960 }, (_, at) => (at % 10 === 4 ? 1 : 0));
  await Promise.all([
    writeGraph(join(folder, "enc.onnx"), {
      inputs: { feat_erb: bands, feat_spec: bins },
      outputs: { emb: gain, ...layers, c0: bins },
      constants: {
        axes: integers(3),
        usual: floats([], [0.15]),
        steep: floats([], [1000]),
        range: floats([], [1 - pause]),
        pause: floats([], [pause]),
      },
      nodes: [
        ["ReduceMean", ["feat_erb", "axes"], ["loud"]],
        ["Sub", ["loud", "usual"], ["above"]],
        ["Mul", ["above", "steep"], ["score"]],
        ["Sigmoid", ["score"], ["speech"]],
        ["Mul", ["speech", "range"], ["kept"]],
        ["Add", ["kept", "pause"], ["emb"]],
        ...Object.keys(layers).map((name): Graph["nodes"][number] => [
          "Identity",
          ["feat_erb"],
          [name],
        ]),
        ["Identity", ["feat_spec"], ["c0"]],
      ],
    }),
    writeGraph(join(folder, "erb_dec.onnx"), {
      inputs: { emb: gain, ...layers },
      outputs: { m: bands },
      constants: { bands: floats([32], Array(32).fill(1)) },
      nodes: [["Mul", ["emb", "bands"], ["m"]]],
    }),
    writeGraph(join(folder, "df_dec.onnx"), {
      inputs: { emb: gain, c0: bins },
      outputs: { coefs: ["float32", 1, 1, "T", 960] },
      constants: { taps: floats([960], taps) },
      nodes: [["Mul", ["emb", "taps"], ["coefs"]]],
    }),
  ]);
  return folder;
}

/** Stands for the model that tells speech from all else: it keeps the frames that are loud. */
export function writeEnhanceGraph(path: string) {
  const [bands, features, bins] = [60, 180, 961];
  const mean = Array.from({ length: features * bins }, (_, at) =>
    at < bands * bins ? 1 / bands : 0,
  );
  return writeGraph(path, {
    inputs: { feats: ["float32", 1, "T", features] },
    outputs: { mask: ["float32", 1, "T", bins] },
    constants: { mean: floats([features, bins], mean), usual: floats([], [21]) },
    nodes: [
      ["MatMul", ["feats", "mean"], ["level"]],
      ["Sub", ["level", "usual"], ["score"]],
      ["Mul", ["score", "usual"], ["clear"]],
      ["Sigmoid", ["clear"], ["mask"]],
    ],
  });
}

/** Stands for the model that hears beats: it takes loud frames for them, and very loud ones for bars. */
export function writeBeatGraph(path: string, { beat = 20, downbeat = 300 } = {}) {
  const logits: Shape = ["float32", 1, "T"];
  return writeGraph(path, {
    inputs: { spect: ["float32", 1, "T", 128] },
    outputs: { beat: logits, downbeat: logits },
    constants: {
      axes: integers(2),
      usual: floats([], [beat]),
      loud: floats([], [downbeat]),
    },
    nodes: [
      ["ReduceSum", ["spect", "axes"], ["level"], { keepdims: 0 }],
      ["Sub", ["level", "usual"], ["beat"]],
      ["Sub", ["level", "loud"], ["downbeat"]],
    ],
  });
}
