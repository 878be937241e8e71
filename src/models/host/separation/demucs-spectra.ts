import { RealFft } from "../../runtime/sound/fft.ts";

/** Samples of a second, in all that is separated. */
export const DEMUCS_RATE = 44_100;
/** The model takes this many samples at a time. */
export const SEGMENT = 343_980;

const SIZE = 4096;
const HOP = 1024;
/** The highest one is left out. */
export const BINS = SIZE / 2;
export const FRAMES = Math.ceil(SEGMENT / HOP);
/** All real parts of a channel, bin after bin, or all its imaginary ones. */
export const PLANE = BINS * FRAMES;

const PAD = (HOP / 2) * 3;
/** The frames lie as if there were two more on either side, as the model has learnt it. */
const SIDE_FRAMES = 2;
const SKIPPED = SIDE_FRAMES * HOP + PAD;
const SCALE = 1 / Math.sqrt(SIZE);

/** Turns pieces of sound into the spectra that the separation models speak of, and back. */
export class DemucsSpectra {
  #fft = new RealFft(SIZE);
  #window = Float64Array.from(
    { length: SIZE },
    (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / SIZE),
  );
  #envelope = new Float64Array(2 * PAD + FRAMES * HOP + SIZE);
  #sum = new Float64Array(this.#envelope.length);
  #frame = new Float64Array(SIZE);
  #re = new Float64Array(BINS + 1);
  #im = new Float64Array(BINS + 1);

  constructor() {
    for (let frame = 0; frame < FRAMES + 2 * SIDE_FRAMES; frame++) {
      for (const [i, share] of this.#window.entries()) {
        const at = frame * HOP + i;
        this.#envelope[at] = (this.#envelope[at] as number) + share * share;
      }
    }
  }

  /** Each channel, a segment long, becomes two planes of the spectrum. */
  spectrum(channels: Float32Array[], spectrum: Float32Array) {
    for (const [channel, samples] of channels.entries()) {
      const first = 2 * channel * PLANE;
      for (let t = 0; t < FRAMES; t++) {
        this.#cut(samples, t * HOP - PAD);
        this.#fft.forward(this.#frame, this.#re, this.#im);
        for (let k = 0, at = first + t; k < BINS; k++, at += FRAMES) {
          spectrum[at] = (this.#re[k] as number) * SCALE;
          spectrum[at + PLANE] = (this.#im[k] as number) * SCALE;
        }
      }
    }
  }

  /** The sound of one of the spectrum's channels, with what the model found in another way. */
  waveform(spectrum: Float32Array, channel: number, other: Float32Array): Float32Array {
    const first = 2 * channel * PLANE;
    const sum = this.#sum.fill(0);
    const [re, im, frame, window] = [this.#re, this.#im, this.#frame, this.#window];
    for (let t = 0; t < FRAMES; t++) {
      for (let k = 0, at = first + t; k < BINS; k++, at += FRAMES) {
        re[k] = spectrum[at] as number;
        im[k] = spectrum[at + PLANE] as number;
      }
      im[0] = re[BINS] = im[BINS] = 0;
      this.#fft.inverse(re, im, frame);
      for (let i = 0, at = (t + SIDE_FRAMES) * HOP; i < SIZE; i++, at++) {
        sum[at] = (sum[at] as number) + (frame[i] as number) * SCALE * (window[i] as number);
      }
    }
    const samples = new Float32Array(SEGMENT);
    for (let i = 0; i < SEGMENT; i++) {
      const share = this.#envelope[SKIPPED + i] as number;
      const own = share > 1e-11 ? (sum[SKIPPED + i] as number) / share : 0;
      samples[i] = own + (other[i] as number);
    }
    return samples;
  }

  /** What lies outside the samples is what lies as far inside. */
  #cut(samples: Float32Array, from: number) {
    const last = samples.length - 1;
    for (let i = 0; i < SIZE; i++) {
      const at = Math.abs(from + i);
      const sample = samples[at > last ? 2 * last - at : at] as number;
      this.#frame[i] = sample * (this.#window[i] as number);
    }
  }
}
