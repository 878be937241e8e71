import { bandFilters, sumOfBand } from "../../runtime/sound/band-filters.ts";
import { RealFft } from "../../runtime/sound/fft.ts";
import { FramePair } from "../../runtime/sound/frame-pair.ts";

export const ENHANCE_RATE = 48_000;
export const ENHANCE_WINDOW = 1920;
export const ENHANCE_HOP = 384;
const ENHANCE_MELS = 60;
/** The bands of each frame, how they change, and how that changes. */
export const ENHANCE_FEATURES = 3 * ENHANCE_MELS;
export const ENHANCE_BINS = ENHANCE_WINDOW / 2 + 1;

/** The features are heard in a longer spectrum than the gains are put on. */
const PADDED = 2048;
const PREEMPH = 0.97;
const LOW_HZ = 20;
const FLOOR = 2 ** -23;
/** The model has learnt from samples of 16 bits, with noise of one of their steps. */
const FULL_SCALE = 32_768;
const DITHER_SEED = 2_654_435_769;

const WINDOW = Float64Array.from(
  { length: ENHANCE_WINDOW },
  (_, i) => 0.54 - 0.46 * Math.cos((2 * Math.PI * i) / (ENHANCE_WINDOW - 1)),
);

/** How many frames a piece has. */
export function framesIn(samples: number): number {
  const last = Math.floor((samples - ENHANCE_WINDOW) / ENHANCE_HOP);
  return Math.max(0, last + 1);
}

/** What the enhancement model hears in a piece of sound, and the piece with the model's gains. */
export class EnhanceSpectra {
  #fft = new RealFft(PADDED);
  #pair = new FramePair(ENHANCE_WINDOW);
  #filters = melFilters();
  #frame = new Float64Array(PADDED);
  #re = new Float64Array(PADDED / 2 + 1);
  #im = new Float64Array(PADDED / 2 + 1);
  /** The same for every piece. */
  #dither = new Float32Array(0);

  features(samples: Float32Array): Float32Array {
    const frames = framesIn(samples.length);
    this.#reserveDither(frames * ENHANCE_WINDOW);
    const mels = new Float64Array(frames * ENHANCE_MELS);
    for (let t = 0; t < frames; t++) {
      this.#take(samples, t);
      this.#fft.forward(this.#frame, this.#re, this.#im);
      const powers = this.#re;
      for (const [bin, re] of powers.entries())
        powers[bin] = re ** 2 + (this.#im[bin] as number) ** 2;
      for (const [band, filter] of this.#filters.entries()) {
        const energy = sumOfBand(filter, powers);
        mels[t * ENHANCE_MELS + band] = Math.log(Math.max(energy, FLOOR));
      }
    }
    const changes = deltas(mels, frames);
    const parts = [mels, changes, deltas(changes, frames)];
    const features = new Float32Array(frames * ENHANCE_FEATURES);
    for (let t = 0, at = 0; t < frames; t++) {
      for (const part of parts) {
        features.set(part.subarray(t * ENHANCE_MELS, (t + 1) * ENHANCE_MELS), at);
        at += ENHANCE_MELS;
      }
    }
    return features;
  }

  /** The piece with a gain on each bin of each frame. What no frame reaches is silent. */
  masked(samples: Float32Array, mask: Float32Array): Float32Array {
    const frames = framesIn(samples.length);
    const sum = new Float64Array(samples.length);
    const envelope = new Float64Array(samples.length);
    const pair = this.#pair;
    for (let first = 0; first < frames; first += 2) {
      for (const [next, { samples: frame }] of pair.frames.entries()) {
        const from = (first + next) * ENHANCE_HOP;
        for (let i = 0; i < ENHANCE_WINDOW; i++) {
          frame[i] = (samples[from + i] ?? 0) * (WINDOW[i] as number);
        }
      }
      pair.forward();
      for (const [next, { re, im }] of pair.frames.entries()) {
        for (let bin = 0, at = (first + next) * ENHANCE_BINS; bin < ENHANCE_BINS; bin++, at++) {
          const gain = mask[at] ?? 0;
          re[bin] = (re[bin] as number) * gain;
          im[bin] = (im[bin] as number) * gain;
        }
      }
      pair.inverse();
      for (const [next, { samples: frame }] of pair.frames.entries()) {
        if (first + next === frames) break;
        for (let i = 0, at = (first + next) * ENHANCE_HOP; i < ENHANCE_WINDOW; i++, at++) {
          const share = WINDOW[i] as number;
          sum[at] = (sum[at] as number) + ((frame[i] as number) / ENHANCE_WINDOW) * share;
          envelope[at] = (envelope[at] as number) + share * share;
        }
      }
    }
    return Float32Array.from(sum, (sample, at) => {
      const share = envelope[at] as number;
      return share > 1e-11 ? sample / share : 0;
    });
  }

  /** A frame as the model hears it, with its high tones raised. */
  #take(samples: Float32Array, t: number) {
    const frame = this.#frame;
    const [from, noise] = [t * ENHANCE_HOP, t * ENHANCE_WINDOW];
    let mean = 0;
    for (let i = 0; i < ENHANCE_WINDOW; i++) {
      const sample =
        (samples[from + i] as number) * FULL_SCALE + (this.#dither[noise + i] as number);
      frame[i] = sample;
      mean += sample / ENHANCE_WINDOW;
    }
    for (let i = ENHANCE_WINDOW - 1; i >= 0; i--) {
      const before = (frame[Math.max(0, i - 1)] as number) - mean;
      frame[i] = ((frame[i] as number) - mean - PREEMPH * before) * (WINDOW[i] as number);
    }
  }

  #reserveDither(length: number) {
    if (length <= this.#dither.length) return;
    const next = gaussian(DITHER_SEED);
    this.#dither = Float32Array.from({ length }, next);
  }
}

/** Random numbers around zero, the same for each seed. */
export function gaussian(seed: number): () => number {
  let state = seed >>> 0;
  const uniform = () => {
    state ^= state << 13;
    state ^= state >>> 17;
    state = (state ^ (state << 5)) >>> 0;
    return (state + 0.5) / 2 ** 32;
  };
  return () => {
    const size = Math.sqrt(-2 * Math.log(uniform()));
    return size * Math.cos(2 * Math.PI * uniform());
  };
}

/** How each band changes over the frames around each frame. */
export function deltas(values: Float64Array, frames: number): Float64Array {
  const at = (t: number, band: number) =>
    values[Math.max(0, Math.min(frames - 1, t)) * ENHANCE_MELS + band] as number;
  return values.map((_, place) => {
    const [t, band] = [Math.floor(place / ENHANCE_MELS), place % ENHANCE_MELS];
    const near = at(t + 1, band) - at(t - 1, band);
    const far = at(t + 2, band) - at(t - 2, band);
    return (near + 2 * far) / 10;
  });
}

function melFilters() {
  const melOf = (hz: number) => 1127 * Math.log(1 + hz / 700);
  const low = melOf(LOW_HZ);
  const step = (melOf(ENHANCE_RATE / 2) - low) / (ENHANCE_MELS + 1);
  const edges = Array.from({ length: ENHANCE_MELS + 2 }, (_, edge) => low + edge * step);
  const bins = Array.from({ length: PADDED / 2 }, (_, bin) => melOf((bin * ENHANCE_RATE) / PADDED));
  return bandFilters(edges, bins);
}
