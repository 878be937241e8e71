import { floats, writeGraph } from "./graphs.ts";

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
