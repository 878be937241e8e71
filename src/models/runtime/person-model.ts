/*
 * Scales a picture to a square of cells, lets a network score six classes for each cell, and
 * spreads the resulting shares over the picture as bytes. The buffers are made in the first run,
 * overwritten by later ones and dropped on `close`.
 */
import { personModelAvailable } from "./model-files.ts";
import { ModelSessions } from "./model-sessions.ts";
import { eachCell, spreadShares } from "./resample.ts";
import { sharedFloats } from "./shared-floats.ts";

const PERSON_SIZE = 256;
const CELLS = PERSON_SIZE * PERSON_SIZE;
/** The first one is the background. */
const CLASSES = 6;

/** Finds the people in a picture. */
export class PersonModel {
  #path: string | null;
  #sessions: ModelSessions | null;
  #inputBuf: Float32Array | null = null;
  #shareBuf: Float32Array | null = null;

  constructor(path: string | null = null, providers: readonly string[] = []) {
    this.#path = path;
    this.#sessions = path ? new ModelSessions("person matte", path, providers) : null;
  }

  get available(): boolean {
    return personModelAvailable(this.#path);
  }

  /** One byte for each point of an RGBA picture: 255 is fully a person. */
  async matte(rgba: Uint8Array, width: number, height: number): Promise<Uint8Array | null> {
    // Without a model the caller gets null, not an error.
    if (!this.#sessions || !this.available) return null;
    return this.#sessions.run(async (ort, session) => {
      // The input goes to the session's thread, and shared memory spares a copy; the shares stay
      // in this thread.
      this.#inputBuf ??= sharedFloats(CELLS * 3);
      this.#shareBuf ??= new Float32Array(CELLS);
      // Held as locals, the buffers outlast a `close` that comes while the session runs.
      const input = this.#inputBuf;
      const shares = this.#shareBuf;
      eachCell(rgba, width, height, PERSON_SIZE, (cell, ...colours) => {
        colours.forEach((colour, channel) => {
          // Bytes become −1 to 1, so 51 gives −0.6, with the three colours of a cell side by side.
          input[cell * 3 + channel] = (colour * 2) / 255 - 1;
        });
      });
      const [name = ""] = session.inputNames;
      const [scores = ""] = session.outputNames;
      const tensor = new ort.Tensor("float32", input, [1, PERSON_SIZE, PERSON_SIZE, 3]);
      const outputs = await session.run({ [name]: tensor }, [scores]);
      personShares(outputs[scores]?.data as Float32Array, shares);
      return spreadShares(shares, PERSON_SIZE, width, height);
    });
  }

  close() {
    this.#sessions?.close();
    this.#inputBuf = null;
    this.#shareBuf = null;
  }
}

/** For each cell, how likely it isn't background. */
function personShares(scores: Float32Array, shares: Float32Array) {
  const score = (place: number) => scores[place] as number;
  for (let cell = 0, first = 0; cell < CELLS; cell++, first += CLASSES) {
    let greatest = score(first);
    for (let at = 1; at < CLASSES; at++) greatest = Math.max(greatest, score(first + at));
    // Measured from the greatest, no power grows too large.
    const background = Math.exp(score(first) - greatest);
    let all = background;
    for (let at = 1; at < CLASSES; at++) all += Math.exp(score(first + at) - greatest);
    // The greatest score adds exactly 1 to `all`, so finite scores never divide by zero. Six equal
    // scores give 1 − 1/6, about 0.83.
    shares[cell] = 1 - background / all;
  }
}
