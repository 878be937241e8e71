import { SampleLine } from "../../runtime/sound/sample-line.ts";
import { SEGMENT } from "./demucs-spectra.ts";
import type { Stereo } from "./separation-model.ts";

const STRIDE = Math.floor(0.75 * SEGMENT);
const HALF = SEGMENT / 2;

/** Segments blend into each other: each counts most in its middle. */
const WEIGHTS = Float32Array.from(
  { length: SEGMENT },
  (_, i) => (i < HALF ? i + 1 : SEGMENT - i) / HALF,
);
const ONES = new Float32Array(SEGMENT).fill(1);

type Separate = (left: Float32Array, right: Float32Array) => Promise<Stereo[]>;
/** Gets the next stretch of every source, and of what belongs to none. */
type Emit = (sources: Stereo[], rest: Stereo) => Promise<void>;

const stereoLine = () => [new SampleLine(), new SampleLine()] as const;

/** Separates a sound of any length, segment by segment. */
export class SourcesSplit {
  #separate: Separate;
  #emit: Emit;
  #input = stereoLine();
  #sources: ReturnType<typeof stereoLine>[];
  #weights = new SampleLine();
  /** Where the next segment begins. */
  #offset = 0;
  #emitted = 0;
  #isFinished = false;

  constructor(count: number, separate: Separate, emit: Emit) {
    this.#separate = separate;
    this.#emit = emit;
    this.#sources = Array.from({ length: count }, stereoLine);
  }

  /** Takes one channel or two. */
  async push([left = new Float32Array(0), right = left]: Float32Array[]) {
    if (this.#isFinished) throw new Error("the separation already finished");
    this.#input[0].append(left);
    this.#input[1].append(right);
    while (this.#input[0].end >= this.#offset + SEGMENT) await this.#cut(SEGMENT);
  }

  /** Gives the number of frames. */
  async finish(): Promise<number> {
    this.#isFinished = true;
    const total = this.#input[0].end;
    while (this.#offset < total) await this.#cut(Math.min(SEGMENT, total - this.#offset));
    return total;
  }

  async #cut(length: number) {
    const offset = this.#offset;
    const lead = Math.floor((SEGMENT - length) / 2); // a short piece sits in the middle
    const [left, right] = this.#input.map((line) =>
      line.read(offset - lead, offset - lead + SEGMENT),
    ) as Stereo;
    const found = await this.#separate(left, right);
    if (found.length !== this.#sources.length) {
      throw new Error(`the separation gave ${found.length} sources, not ${this.#sources.length}`);
    }
    this.#weights.add(offset, ONES.subarray(0, length), WEIGHTS);
    for (const [source, lines] of this.#sources.entries()) {
      for (const [side, line] of lines.entries()) {
        const samples = found[source]?.[side] as Float32Array;
        line.add(offset, samples.subarray(lead, lead + length), WEIGHTS);
      }
    }
    this.#offset = offset + STRIDE;
    await this.#release(Math.min(this.#offset, offset + length));
  }

  /** No later segment changes what lies before `until`. */
  async #release(until: number) {
    const from = this.#emitted;
    const weights = this.#weights.read(from, until);
    const rest = this.#input.map((line) => line.read(from, until)) as Stereo;
    const sources = this.#sources.map(
      (lines) =>
        lines.map((line, side) => {
          const samples = line.read(from, until);
          const left = rest[side] as Float32Array;
          for (let i = 0; i < samples.length; i++) {
            samples[i] = (samples[i] as number) / (weights[i] as number);
            left[i] = (left[i] as number) - (samples[i] as number);
          }
          return samples;
        }) as Stereo,
    );
    this.#emitted = until;
    for (const line of [this.#weights, ...this.#sources.flat()]) line.dropBefore(until);
    // The last segment reaches back by up to half of its length.
    for (const line of this.#input) line.dropBefore(Math.min(until, this.#offset - HALF));
    await this.#emit(sources, rest);
  }
}
