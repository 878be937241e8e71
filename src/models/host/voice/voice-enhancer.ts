import { FramePair } from "../../runtime/frame-pair.ts";
import { type Cleaning, DF_BINS, ERB_BANDS } from "./denoise-model.ts";
import { erbWidths } from "./erb-bands.ts";

const SIZE = 960;
const HOP = SIZE / 2;
const BINS = SIZE / 2 + 1;
/** Taps of the filter of low bins, and how many of them lie ahead. */
const ORDER = 5;
const LOOKAHEAD = 2;
const NORM_ALPHA = 0.99;

/** Its halves' squares add up to one, so that unchanged frames give the sound again. */
const WINDOW = Float32Array.from({ length: SIZE }, (_, i) =>
  Math.sin((Math.PI / 2) * Math.sin((Math.PI * (i + 0.5)) / SIZE) ** 2),
);
const WIDTHS = erbWidths();
const BAND_OF_BIN = Uint8Array.from(WIDTHS.flatMap((width, band) => Array(width).fill(band)));

/** Says how frames are to be cleaned. */
export type Graphs = (erb: Float32Array, spec: Float32Array, frames: number) => Promise<Cleaning>;

/** All frames one after the other, each with its bins. */
type Spectra = { re: Float32Array; im: Float32Array; frames: number };

const evenly = (length: number, from: number, to: number) =>
  Float32Array.from({ length }, (_, at) => from + ((to - from) * at) / (length - 1));

/**
 * Takes the noise from one voice, a stretch of mono sound at 48 kHz after the other. Each stretch is
 * cleaned as a whole; what it takes for loud goes on from the one before.
 */
export class VoiceEnhancer {
  #graphs: Graphs;
  #pair = new FramePair(SIZE);
  #usualDb = evenly(ERB_BANDS, -60, -90);
  #usualSize = evenly(DF_BINS, 0.001, 0.0001);

  constructor(graphs: Graphs) {
    this.#graphs = graphs;
  }

  async enhance(samples: Float32Array): Promise<Float32Array> {
    const spectra = this.#analyse(samples);
    const { frames } = spectra;
    const erb = this.#bandFeatures(spectra);
    const spec = this.#binFeatures(spectra);
    const { mask, coefs } = await this.#graphs(erb, spec, frames);
    clean(spectra, mask, coefs);
    return this.#synthesise(spectra, samples.length);
  }

  /** The first frame begins half a frame before the sound, and the last one ends behind it. */
  #analyse(samples: Float32Array): Spectra {
    const frames = Math.floor(samples.length / HOP) + 2;
    const re = new Float32Array(frames * BINS);
    const im = new Float32Array(frames * BINS);
    const pair = this.#pair;
    for (let first = 0; first < frames; first += 2) {
      for (const [next, frame] of pair.frames.entries()) {
        const from = (first + next - 1) * HOP;
        for (let i = 0; i < SIZE; i++) {
          const at = from + i;
          const isSound = at >= 0 && at < samples.length;
          frame.samples[i] = isSound ? (samples[at] as number) * (WINDOW[i] as number) : 0;
        }
      }
      pair.forward();
      for (const [next, frame] of pair.frames.entries()) {
        if (first + next === frames) break;
        for (let k = 0, at = (first + next) * BINS; k < BINS; k++, at++) {
          re[at] = (frame.re[k] as number) / SIZE;
          im[at] = (frame.im[k] as number) / SIZE;
        }
      }
    }
    return { re, im, frames };
  }

  #synthesise({ re, im, frames }: Spectra, length: number): Float32Array {
    const samples = new Float32Array(length);
    const pair = this.#pair;
    for (let first = 0; first < frames; first += 2) {
      for (const [next, frame] of pair.frames.entries()) {
        const from = (first + next) * BINS; // behind the last frame there is nothing
        frame.re.fill(0).set(re.subarray(from, from + BINS));
        frame.im.fill(0).set(im.subarray(from, from + BINS));
      }
      pair.inverse();
      for (const [next, frame] of pair.frames.entries()) {
        const from = (first + next - 1) * HOP;
        const last = Math.min(SIZE, length - from);
        for (let i = Math.max(0, -from); i < last; i++) {
          const added = (frame.samples[i] as number) * (WINDOW[i] as number);
          samples[from + i] = (samples[from + i] as number) + added;
        }
      }
    }
    return samples;
  }

  /** How much louder each band is than it usually was. */
  #bandFeatures({ re, im, frames }: Spectra): Float32Array {
    const features = new Float32Array(frames * ERB_BANDS);
    for (let t = 0, at = 0; t < frames; t++) {
      const place = seenAt(t, frames) * ERB_BANDS;
      for (const [band, width] of WIDTHS.entries()) {
        let power = 0;
        for (const end = at + width; at < end; at++) {
          power += (re[at] as number) ** 2 + (im[at] as number) ** 2;
        }
        const db = 10 * Math.log10(power / width + 1e-10);
        const usual = db * (1 - NORM_ALPHA) + (this.#usualDb[band] as number) * NORM_ALPHA;
        this.#usualDb[band] = usual;
        if (place >= 0) features[place + band] = (db - (this.#usualDb[band] as number)) / 40;
      }
    }
    return features;
  }

  /** The low bins against how large they usually were: all real parts, then all imaginary ones. */
  #binFeatures({ re, im, frames }: Spectra): Float32Array {
    const plane = frames * DF_BINS;
    const features = new Float32Array(2 * plane);
    for (let t = 0; t < frames; t++) {
      const place = seenAt(t, frames) * DF_BINS;
      for (let bin = 0, at = t * BINS; bin < DF_BINS; bin++, at++) {
        const [x, y] = [re[at] as number, im[at] as number];
        const size = Math.sqrt(x * x + y * y);
        const usual = size * (1 - NORM_ALPHA) + (this.#usualSize[bin] as number) * NORM_ALPHA;
        this.#usualSize[bin] = usual;
        if (place < 0) continue;
        const scale = 1 / Math.sqrt(Math.max(this.#usualSize[bin] as number, 1e-10));
        features[place + bin] = x * scale;
        features[plane + place + bin] = y * scale;
      }
    }
    return features;
  }
}

/** The model sees each frame early, and then two without sound; below zero it doesn't see it. */
const seenAt = (frame: number, frames: number) => (frames > LOOKAHEAD ? frame - LOOKAHEAD : frame);

function clean({ re, im, frames }: Spectra, mask: Float32Array, coefs: Float32Array) {
  const lowRe = new Float32Array(frames * DF_BINS);
  const lowIm = new Float32Array(frames * DF_BINS);
  for (let t = 0, at = 0, tap = 0; t < frames; t++) {
    for (let bin = 0; bin < DF_BINS; bin++, at++) {
      for (let n = 0; n < ORDER; n++, tap += 2) {
        const from = t + n - (ORDER - 1 - LOOKAHEAD);
        if (from < 0 || from >= frames) continue;
        const place = from * BINS + bin;
        const [x, y] = [re[place] as number, im[place] as number];
        const [shareRe, shareIm] = [coefs[tap] as number, coefs[tap + 1] as number];
        lowRe[at] = (lowRe[at] as number) + x * shareRe - y * shareIm;
        lowIm[at] = (lowIm[at] as number) + y * shareRe + x * shareIm;
      }
    }
  }
  for (let t = 0; t < frames; t++) {
    const low = t * DF_BINS;
    re.set(lowRe.subarray(low, low + DF_BINS), t * BINS);
    im.set(lowIm.subarray(low, low + DF_BINS), t * BINS);
    for (let bin = DF_BINS, at = t * BINS + bin; bin < BINS; bin++, at++) {
      const gain = mask[t * ERB_BANDS + (BAND_OF_BIN[bin] as number)] as number;
      re[at] = (re[at] as number) * gain;
      im[at] = (im[at] as number) * gain;
    }
  }
}
