/*
 * Turns the pixels of an aligned face into a vector of length 1. Sessions are made only for a
 * path, so a model without one answers null and has nothing to close.
 */
import { faceIdentityAvailable } from "../model-files.ts";
import { ModelSessions, ONE_THREAD } from "../model-sessions.ts";
import { runFloats } from "../run-floats.ts";
import { unitLength } from "../unit-length.ts";
import { FACE_SIZE } from "./align-face.ts";

const PIXELS = FACE_SIZE * FACE_SIZE;

/** Gives faces vectors that lie near each other for the same person. */
export class FaceIdentityModel {
  #path: string | null;
  #sessions: ModelSessions | null;
  #pixels: { mean: number; std: number };

  constructor(
    path: string | null = null,
    providers: readonly string[] = [],
    pixels = { mean: 0, std: 1 },
  ) {
    this.#path = path;
    this.#sessions = path ? new ModelSessions("face identity", path, providers, ONE_THREAD) : null;
    this.#pixels = pixels;
  }

  get available(): boolean {
    return faceIdentityAvailable(this.#path);
  }

  /** The vector of an aligned face, of length 1. */
  async embed(face: Uint8Array): Promise<Float32Array | null> {
    if (!this.#sessions || !this.available) return null;
    const { mean, std } = this.#pixels;
    const planes = new Float32Array(PIXELS * 3);
    // The face comes with the three channels of a pixel side by side, but the model takes one
    // whole plane after another. So byte 4, which is channel 1 of pixel 1, goes to PIXELS + 1.
    for (let at = 0; at < PIXELS * 3; at++) {
      planes[(at % 3) * PIXELS + Math.floor(at / 3)] = ((face[at] as number) - mean) / std;
    }
    const dims = [1, 3, FACE_SIZE, FACE_SIZE];
    const [embedding] = (await runFloats(this.#sessions, planes, dims)).values();
    return embedding ? unitLength(embedding) : null;
  }

  close() {
    this.#sessions?.close();
  }
}
