import { giveBack } from "../../runtime/give-back.ts";
import { FramePair } from "../../runtime/sound/frame-pair.ts";
import { type Cleaning, DF_BINS, DFN3, ERB_BANDS } from "./denoise-model.ts";
import { erbWidths } from "./erb-bands.ts";

const { fftSize, hopSize, dfOrder, lookahead, normAlpha } = DFN3;
const FREQ_BINS = fftSize / 2 + 1;

/** Its halves' squares add up to one, so that unchanged frames give the sound again. */
const WINDOW = Float32Array.from({ length: fftSize }, (_, i) =>
  Math.sin((Math.PI / 2) * Math.sin((Math.PI * (i + 0.5)) / fftSize) ** 2),
);
const WIDTHS = erbWidths();
const bandOfBin = Uint8Array.from(WIDTHS.flatMap((width, band) => Array(width).fill(band)));

/** Says how frames are to be cleaned. */
export type Graphs = (erb: Float32Array, spec: Float32Array, frames: number) => Promise<Cleaning>;

/** All frames one after the other, each with its bins. There is room for an even number of them. */
type Spectra = { re: Float32Array; im: Float32Array; frames: number };

const evenly = (length: number, [from, to]: readonly [number, number]) =>
  Float32Array.from({ length }, (_, at) => from + ((to - from) * at) / (length - 1));

/**
 * Takes the noise from one voice, a stretch of mono sound at 48 kHz after the other. Each stretch is
 * cleaned as a whole; what it takes for loud goes on from the one before.
 */
export class VoiceEnhancer {
  #graphs: Graphs;
  #pair = new FramePair(fftSize);
  #meanNorm = evenly(ERB_BANDS, DFN3.meanNormInit);
  #unitNorm = evenly(DF_BINS, DFN3.unitNormInit);
  /** Spectra are large, and so their memory is used again. */
  #spare: Spectra[] = [];

  constructor(graphs: Graphs) {
    this.#graphs = graphs;
  }

  /** Puts the cleaned sound in the place of the samples. */
  async enhanceCore(samples: Float32Array): Promise<Float32Array> {
    const spectra = this.#stftAnalysis(samples);
    const { frames } = spectra;
    const erb = this.#erbFeatures(spectra);
    const spec = this.#specFeatures(spectra);
    const { mask, coefs } = await this.#graphs(erb, spec, frames);
    clean(spectra, mask, coefs);
    giveBack(mask, coefs);
    this.#stftSynthesis(spectra, samples.fill(0));
    this.#spare.push(spectra);
    return samples;
  }

  /** The first frame begins half a frame before the sound, and the last one ends behind it. */
  #stftAnalysis(samples: Float32Array): Spectra {
    const frames = Math.floor(samples.length / hopSize) + 2;
    const spectra = this.#spectraFor(frames);
    const { re, im } = spectra;
    const pair = this.#pair;
    const [one, other] = pair.frames;
    for (let t = 0; t < frames; t += 2) {
      take(samples, (t - 1) * hopSize, one.samples);
      take(samples, t * hopSize, other.samples);
      pair.forward();
      for (let bin = 0, at = t * FREQ_BINS; bin < FREQ_BINS; bin++, at++) {
        re[at] = one.re[bin] as number;
        im[at] = one.im[bin] as number;
        re[at + FREQ_BINS] = other.re[bin] as number;
        im[at + FREQ_BINS] = other.im[bin] as number;
      }
    }
    return spectra;
  }

  #spectraFor(frames: number): Spectra {
    const length = (frames + (frames % 2)) * FREQ_BINS;
    const spare = this.#spare.pop();
    if (spare && spare.re.length >= length) return { ...spare, frames };
    return { re: new Float32Array(length), im: new Float32Array(length), frames };
  }

  #stftSynthesis({ re, im, frames }: Spectra, samples: Float32Array) {
    const pair = this.#pair;
    const [one, other] = pair.frames;
    for (let t = 0; t < frames; t += 2) {
      for (let bin = 0, at = t * FREQ_BINS; bin < FREQ_BINS; bin++, at++) {
        one.re[bin] = re[at] as number;
        one.im[bin] = im[at] as number;
        other.re[bin] = re[at + FREQ_BINS] as number;
        other.im[bin] = im[at + FREQ_BINS] as number;
      }
      pair.inverse();
      add(one.samples, (t - 1) * hopSize, samples);
      add(other.samples, t * hopSize, samples);
    }
  }

  /** How much louder each band is than it usually was. */
  #erbFeatures({ re, im, frames }: Spectra): Float32Array {
    const features = new Float32Array(frames * ERB_BANDS);
    for (let t = 0, at = 0; t < frames; t++) {
      const place = seenAt(t, frames) * ERB_BANDS;
      for (const [band, width] of WIDTHS.entries()) {
        let power = 0;
        for (const end = at + width; at < end; at++) {
          power += (re[at] as number) ** 2 + (im[at] as number) ** 2;
        }
        const db = 10 * Math.log10(power / width + 1e-10);
        const usual = db * (1 - normAlpha) + (this.#meanNorm[band] as number) * normAlpha;
        this.#meanNorm[band] = usual;
        if (place >= 0) features[place + band] = (db - (this.#meanNorm[band] as number)) / 40;
      }
    }
    return features;
  }

  /** The low bins against how large they usually were: all real parts, then all imaginary ones. */
  #specFeatures({ re, im, frames }: Spectra): Float32Array {
    const plane = frames * DF_BINS;
    const features = new Float32Array(2 * plane);
    for (let t = 0; t < frames; t++) {
      const place = seenAt(t, frames) * DF_BINS;
      for (let bin = 0, at = t * FREQ_BINS; bin < DF_BINS; bin++, at++) {
        const [x, y] = [re[at] as number, im[at] as number];
        const size = Math.sqrt(x * x + y * y);
        const usual = size * (1 - normAlpha) + (this.#unitNorm[bin] as number) * normAlpha;
        this.#unitNorm[bin] = usual;
        if (place < 0) continue;
        const scale = 1 / Math.sqrt(Math.max(this.#unitNorm[bin] as number, 1e-10));
        features[place + bin] = x * scale;
        features[plane + place + bin] = y * scale;
      }
    }
    return features;
  }
}

/** Takes a frame from a sound, which is silent around its samples. */
function take(samples: Float32Array, from: number, frame: Float64Array) {
  const end = Math.min(fftSize, samples.length - from);
  if (from < 0 || end < fftSize) frame.fill(0);
  for (let i = Math.max(0, -from); i < end; i++) {
    frame[i] = ((samples[from + i] as number) * (WINDOW[i] as number)) / fftSize;
  }
}

/** Adds a frame to a sound, as far as it lies in it. */
function add(frame: Float64Array, from: number, samples: Float32Array) {
  const end = Math.min(fftSize, samples.length - from);
  for (let i = Math.max(0, -from); i < end; i++) {
    samples[from + i] =
      (samples[from + i] as number) + (frame[i] as number) * (WINDOW[i] as number);
  }
}

/** The model sees each frame early, and then two without sound; below zero it doesn't see it. */
const seenAt = (frame: number, frames: number) => (frames > lookahead ? frame - lookahead : frame);

function clean({ re, im, frames }: Spectra, mask: Float32Array, coefs: Float32Array) {
  const before = dfOrder - 1 - lookahead;
  const lowRe = new Float32Array((frames + dfOrder) * DF_BINS);
  const lowIm = new Float32Array((frames + dfOrder) * DF_BINS);
  for (let t = 0; t < frames; t++) {
    const from = t * FREQ_BINS;
    lowRe.set(re.subarray(from, from + DF_BINS), (t + before) * DF_BINS);
    lowIm.set(im.subarray(from, from + DF_BINS), (t + before) * DF_BINS);
  }
  for (let t = 0, tap = 0; t < frames; t++) {
    let at = t * FREQ_BINS;
    for (let bin = 0; bin < DF_BINS; bin++, at++) {
      let x = 0;
      let y = 0;
      for (let n = 0, from = t * DF_BINS + bin; n < dfOrder; n++, from += DF_BINS, tap += 2) {
        const shareRe = coefs[tap] as number;
        const shareIm = coefs[tap + 1] as number;
        x += (lowRe[from] as number) * shareRe - (lowIm[from] as number) * shareIm;
        y += (lowIm[from] as number) * shareRe + (lowRe[from] as number) * shareIm;
      }
      re[at] = x;
      im[at] = y;
    }
    for (let bin = DF_BINS; bin < FREQ_BINS; bin++, at++) {
      const gain = mask[t * ERB_BANDS + (bandOfBin[bin] as number)] as number;
      re[at] = (re[at] as number) * gain;
      im[at] = (im[at] as number) * gain;
    }
  }
}
