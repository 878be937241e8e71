/*
 * Feeds a segment of stereo sound to the model both as samples and as a spectrum, and turns its
 * two answers back into sound. A source is the sum of what the model found in the spectrum and
 * what it found in the samples. The input buffers and the spectra's work space are made at the
 * first call and reused, so runs must not overlap in them.
 */
import { breather } from "../../runtime/breather.ts";
import { separationModelAvailable } from "../../runtime/model-files.ts";
import { ModelSessions } from "../../runtime/model-sessions.ts";
import { sharedFloats } from "../../runtime/shared-floats.ts";
import { BINS, DemucsSpectra, FRAMES, PLANE, SEGMENT } from "./demucs-spectra.ts";

export type Stereo = [left: Float32Array, right: Float32Array];

/** Finds each of its sources in a segment of sound. */
export class SeparationModel {
  #path: string | null;
  /**
   * At most so many sources are given back, even if the model finds more.
   */
  #count: number;
  #sessions: ModelSessions | null;
  #spectra: DemucsSpectra | null = null;
  #mix: Float32Array | null = null;
  #mag: Float32Array | null = null;

  constructor(
    path: string | null = null,
    providers: readonly string[] = [],
    count = 1,
    label = "voice separation",
  ) {
    this.#path = path;
    this.#count = count;
    this.#sessions = path ? new ModelSessions(label, path, providers) : null;
  }

  get available(): boolean {
    return separationModelAvailable(this.#path);
  }

  async sources(left: Float32Array, right: Float32Array): Promise<Stereo[]> {
    if (!this.#sessions || !this.available) {
      throw new Error("the separation model is not on this computer");
    }
    return this.#sessions.run(async (ort, session) => {
      this.#spectra ??= new DemucsSpectra();
      this.#mix ??= sharedFloats(2 * SEGMENT);
      this.#mag ??= sharedFloats(4 * PLANE);
      // Both channels must be a whole segment long: a shorter one would leave samples of the call
      // before in the buffer.
      this.#mix.set(left);
      this.#mix.set(right, SEGMENT);
      this.#spectra.spectrum([left, right], this.#mag);
      const { spec, wave } = await session.run(
        {
          mix: new ort.Tensor("float32", this.#mix, [1, 2, SEGMENT]),
          mag: new ort.Tensor("float32", this.#mag, [1, 4, BINS, FRAMES]),
        },
        ["spec", "wave"],
      );
      return this.#sounds(this.#spectra, spec?.data as Float32Array, wave?.data as Float32Array);
    });
  }

  async voice(left: Float32Array, right: Float32Array): Promise<Stereo> {
    const [voice] = await this.sources(left, right);
    if (!voice) throw new Error("the separation model found no source");
    return voice;
  }

  close() {
    this.#sessions?.close();
    this.#spectra = this.#mix = this.#mag = null;
  }

  async #sounds(spectra: DemucsSpectra, spec: Float32Array, wave: Float32Array) {
    // A source takes four planes and two segments, so 24 planes and 12 segments mean six sources.
    // The smaller count holds if the outputs disagree.
    const given = Math.floor(Math.min(spec.length / (4 * PLANE), wave.length / (2 * SEGMENT)));
    const breathe = breather();
    const side = async (channel: number) => {
      await breathe();
      const inTime = wave.subarray(channel * SEGMENT, (channel + 1) * SEGMENT);
      return spectra.waveform(spec, channel, inTime);
    };
    const sounds: Stereo[] = [];
    while (sounds.length < Math.min(given, this.#count)) {
      // Source 2, counted from 0, has channels 4 and 5.
      const channel = 2 * sounds.length;
      sounds.push([await side(channel), await side(channel + 1)]);
    }
    return sounds;
  }
}
