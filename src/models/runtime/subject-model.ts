import { subjectModelAvailable } from "./model-files.ts";
import { ModelSessions } from "./model-sessions.ts";
import { eachCell, spreadShares } from "./resample.ts";
import { sharedFloats } from "./shared-floats.ts";

const SIDE = 1024;
const CELLS = SIDE * SIDE;
/** What the model was trained with, for red, green and blue. */
const MEAN = [0.485, 0.456, 0.406] as const;
const SPREAD = [0.229, 0.224, 0.225] as const;
/** From this opacity on a point counts for the subject, and so many of them make one. */
const SEEN = 128;
const LEAST_SHARE = 0.001;

/** Cuts out what a picture is of, whatever that is. */
export class SubjectModel {
  #modelPath: string | null;
  #sessions: ModelSessions | null;
  #inputBuf: Float32Array | null = null;
  #alphaBuf: Float32Array | null = null;

  constructor(path: string | null = null, providers: readonly string[] = []) {
    this.#modelPath = path;
    this.#sessions = path ? new ModelSessions("subject cutout", path, providers) : null;
  }

  get available(): boolean {
    return subjectModelAvailable(this.#modelPath);
  }

  /** One byte for each point of an RGBA picture; null for a picture of nothing in particular. */
  async matte(rgba: Uint8Array, width: number, height: number): Promise<Uint8Array | null> {
    if (!this.#sessions || !this.available) return null;
    return this.#sessions.run(async (ort, session) => {
      this.#inputBuf ??= sharedFloats(CELLS * 3);
      this.#alphaBuf ??= new Float32Array(CELLS);
      const input = this.#inputBuf;
      const shares = this.#alphaBuf;
      eachCell(rgba, width, height, SIDE, (cell, red, green, blue) => {
        input[cell] = (red / 255 - MEAN[0]) / SPREAD[0];
        input[cell + CELLS] = (green / 255 - MEAN[1]) / SPREAD[1];
        input[cell + 2 * CELLS] = (blue / 255 - MEAN[2]) / SPREAD[2];
      });
      const feeds = { input_image: new ort.Tensor("float32", input, [1, 3, SIDE, SIDE]) };
      const { output_image: output } = await session.run(feeds, ["output_image"]);
      const scores = output?.data as Float32Array;
      for (let cell = 0; cell < CELLS; cell++) {
        shares[cell] = 1 / (1 + Math.exp(-(scores[cell] as number)));
      }
      const matte = spreadShares(shares, SIDE, width, height);
      return showsSubject(matte) ? matte : null;
    });
  }

  close() {
    this.#sessions?.close();
    this.#inputBuf = null;
    this.#alphaBuf = null;
  }
}

function showsSubject(matte: Uint8Array): boolean {
  const least = Math.max(1, Math.round(matte.length * LEAST_SHARE));
  let seen = 0;
  for (let at = 0; at < matte.length; at++) if ((matte[at] as number) >= SEEN) seen++;
  return seen >= least;
}
