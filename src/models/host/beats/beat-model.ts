import { beatModelAvailable } from "../../runtime/model-files.ts";
import { ModelSessions } from "../../runtime/model-sessions.ts";
import { BEAT_MELS } from "./log-mel.ts";

/** For each frame, how likely a beat lies there, and the first beat of a bar; above 0 it does. */
export type Logits = { beat: Float32Array; downbeat: Float32Array };

/** Hears beats in a stretch of frames. */
export class BeatModel {
  #path: string | null;
  #sessions: ModelSessions | null;

  constructor(path: string | null = null, providers: readonly string[] = []) {
    this.#path = path;
    this.#sessions = path ? new ModelSessions("beats", path, providers) : null;
  }

  get available(): boolean {
    return beatModelAvailable(this.#path);
  }

  async logits(frames: Float32Array, count: number): Promise<Logits> {
    if (!this.#sessions || !this.available) {
      throw new Error("the beat model is not on this computer");
    }
    return this.#sessions.run(async (ort, session) => {
      const spect = new ort.Tensor("float32", frames, [1, count, BEAT_MELS]);
      const { beat, downbeat } = await session.run({ spect }, ["beat", "downbeat"]);
      return { beat: beat?.data as Float32Array, downbeat: downbeat?.data as Float32Array };
    });
  }

  close() {
    this.#sessions?.close();
  }
}
