import type { ModelSessions } from "./model-sessions.ts";

/** Runs a model with one input on floats. Its outputs come by name, in the order it has them. */
export function runFloats(
  sessions: ModelSessions,
  input: Float32Array,
  dims: readonly number[],
): Promise<Map<string, Float32Array>> {
  return sessions.run(async (ort, session) => {
    const [name = ""] = session.inputNames;
    const outputs = await session.run({ [name]: new ort.Tensor("float32", input, dims) });
    return new Map(session.outputNames.map((name) => [name, outputs[name]?.data as Float32Array]));
  });
}
