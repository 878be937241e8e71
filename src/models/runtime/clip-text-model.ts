/*
 * Runs the tokens of one sentence through a text model and gives back its vector, or null without
 * a path or an available model.
 */
import { clipTextModelAvailable } from "./model-files.ts";
import { ModelSessions } from "./model-sessions.ts";

/** Turns the tokens of a sentence into a vector near those of the pictures that it describes. */
export class ClipTextModel {
  #modelPath: string | null;
  #sessions: ModelSessions | null;

  constructor(path: string | null = null) {
    this.#modelPath = path;
    this.#sessions = path ? new ModelSessions("frame search words", path) : null;
  }

  async embed(tokens: Int32Array): Promise<Float32Array | null> {
    if (!this.#sessions || !clipTextModelAvailable(this.#modelPath)) return null;
    return this.#sessions.run(async (ort, session) => {
      // The graph takes 64-bit integers, so each token becomes a BigInt; the leading 1 in the
      // shape is a batch of one.
      const ids = BigInt64Array.from(tokens, BigInt);
      const tensor = new ort.Tensor("int64", ids, [1, ids.length]);
      const { embedding } = await session.run({ tokens: tensor }, ["embedding"]);
      // A copy, so that the vector doesn't depend on the tensor's memory after the run.
      return Float32Array.from(embedding?.data as Float32Array);
    });
  }

  close() {
    this.#sessions?.close();
  }
}
