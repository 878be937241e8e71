/*
 * Runs the speech enhancement model on features made elsewhere and gives back its gains as one
 * flat array. The sessions exist only if a path was given.
 */
import { enhanceModelAvailable } from "../../runtime/model-files.ts";
import { ModelSessions } from "../../runtime/model-sessions.ts";
import { ENHANCE_FEATURES } from "./enhance-spectra.ts";

/** Tells speech from all else, bin by bin. It runs on the processor. */
export class EnhanceModel {
  #path: string | null;
  #sessions: ModelSessions | null;

  constructor(path: string | null = null) {
    this.#path = path;
    this.#sessions = path ? new ModelSessions("speech enhancement", path) : null;
  }

  get available(): boolean {
    return enhanceModelAvailable(this.#path);
  }

  /** The gain of each frame's bins. */
  async mask(features: Float32Array, frames: number): Promise<Float32Array> {
    // Looked up at every call, not just at the start, so the answer follows what available says
    // now.
    if (!this.#sessions || !this.available) {
      throw new Error("the speech enhancement model is not on this computer");
    }
    return this.#sessions.run(async (ort, session) => {
      // One batch, with ENHANCE_FEATURES numbers for each frame: features must hold exactly frames
      // times that many.
      const feats = new ort.Tensor("float32", features, [1, frames, ENHANCE_FEATURES]);
      const { mask } = await session.run({ feats }, ["mask"]);
      return mask?.data as Float32Array;
    });
  }

  close() {
    this.#sessions?.close();
  }
}
