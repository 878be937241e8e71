/*
 * Sums the frequency-weighted power of a sound in steps of 100 ms while chunks come in, then turns
 * these powers into one loudness and a loudness into a gain. Each chunk runs through two filters
 * per channel, whose state and sample count are kept between chunks, so a chunk may end anywhere.
 * The channels add to one shared list of powers. Overlapping blocks and gates come in only when
 * the loudness is read, which changes no state, so more sound may follow.
 */
import { settled } from "../settled.ts";

const SCENE_TARGET_LUFS = -16;
const MIN_RATE = 8000;
const SUB_BLOCK_SEC = 0.1;
/** A block of 400 ms begins with every sub-block. */
const SUB_BLOCKS = 4;
const ABSOLUTE_GATE_LUFS = -70;
const RELATIVE_GATE_LU = 10;
const MIN_GAIN_DB = -12;
const MAX_GAIN_DB = 24;

/**
 * What the filters keep from before a chunk: x is the input, s the shelf's output, y the
 * high-pass's. 1 is the latest value, 2 the one before it.
 */
type Memory = {
  samples: number;
  x1: number;
  x2: number;
  s1: number;
  s2: number;
  y1: number;
  y2: number;
};

/** Measures how loud a stream of sound is as a whole, by ITU-R BS.1770. Every channel counts alike. */
export class LoudnessMeter {
  #step: number;
  #filters: ReturnType<typeof kWeightingFilters> | null;
  #channels: Memory[];
  /** Of each 100 ms, over all channels. */
  #powers: number[] = [];

  constructor(rate: number, channels: number) {
    this.#step = Math.round(rate * SUB_BLOCK_SEC);
    // Below 8000 Hz nothing is measured: the sample counts stay 0 and the loudness is -Infinity.
    this.#filters = rate >= MIN_RATE ? kWeightingFilters(rate) : null;
    this.#channels = Array.from({ length: channels }, () => {
      return { samples: 0, x1: 0, x2: 0, s1: 0, s2: 0, y1: 0, y2: 0 };
    });
  }

  push(chunk: Float32Array[]) {
    for (const [channel, memory] of this.#channels.entries()) {
      const plane = chunk[channel];
      if (plane && this.#filters) this.#measure(plane, memory, this.#filters);
    }
  }

  #measure(plane: Float32Array, memory: Memory, filters: ReturnType<typeof kWeightingFilters>) {
    const [shelf, highPass] = filters;
    const { b0, b1, b2, a1, a2 } = shelf;
    const { a1: c1, a2: c2 } = highPass;
    const step = this.#step;
    let { samples, x1, x2, s1, s2, y1, y2 } = memory;
    for (let at = 0; at < plane.length; ) {
      // Stops at the sub-block's border: with a step of 4800 and 7000 samples heard so far, 2600
      // more complete block 1.
      const end = Math.min(plane.length, at + step - (samples % step));
      const block = Math.floor(samples / step);
      samples += end - at;
      let sum = 0;
      for (; at < end; at++) {
        const sample = plane[at] as number;
        // A single NaN would stay in the feedback terms and spoil all later values.
        const x = Number.isFinite(sample) ? sample : 0;
        const s = b0 * x + b1 * x1 + b2 * x2 - a1 * s1 - a2 * s2;
        // The high-pass's b values of 1, -2 and 1 are written out here, so a change to them must
        // be made in both places.
        const y = s - 2 * s1 + s2 - c1 * y1 - c2 * y2;
        x2 = x1;
        x1 = x;
        s2 = s1;
        s1 = s;
        y2 = y1;
        y1 = y;
        sum += y * y;
      }
      this.#powers[block] = (this.#powers[block] ?? 0) + sum / step;
    }
    memory.samples = samples;
    memory.x1 = x1;
    memory.x2 = x2;
    memory.s1 = settled(s1);
    memory.s2 = settled(s2);
    memory.y1 = settled(y1);
    memory.y2 = settled(y2);
  }

  /** The loudness of what has come so far in LUFS, or -Infinity where there is nothing to hear. */
  integrated(): number {
    // A sub-block counts once all channels have filled it. A channel that is missing from the
    // chunks stays at 0 and leaves nothing to measure; without channels the minimum is Infinity.
    const samples = Math.min(...this.#channels.map((memory) => memory.samples));
    const steps = Number.isFinite(samples) ? Math.floor(samples / this.#step) : 0;
    const powers: number[] = [];
    for (let from = 0; from + SUB_BLOCKS <= steps; from++) {
      powers.push(mean(this.#powers.slice(from, from + SUB_BLOCKS)));
    }
    const heard = powers.filter((power) => loudnessOf(power) > ABSOLUTE_GATE_LUFS);
    // The second gate hangs on the mean of what passed the first. If nothing did, that mean is 0,
    // its logarithm -Infinity, and so is the result.
    const gate = loudnessOf(mean(heard)) - RELATIVE_GATE_LU;
    return loudnessOf(mean(heard.filter((power) => loudnessOf(power) > gate)));
  }
}

/** The gain that brings a loudness to its target, within reason; null where there is no loudness. */
export function loudnessGainDb(measuredLufs: number, target = SCENE_TARGET_LUFS): number | null {
  if (!Number.isFinite(measuredLufs)) return null;
  const gainDb = Math.min(MAX_GAIN_DB, Math.max(MIN_GAIN_DB, target - measuredLufs));
  return Math.round(gainDb * 10) / 10;
}

const mean = (values: number[]) =>
  values.length > 0 ? values.reduce((sum, value) => sum + value, 0) / values.length : 0;

const loudnessOf = (power: number) => -0.691 + 10 * Math.log10(power);

/** The standard's two filters, a shelf and a high-pass, for any rate. */
export function kWeightingFilters(rate: number) {
  return [shelfFilter(rate), highPassFilter(rate)] as const;
}

/**
 * The tangent fits the corner frequency to the rate. The lowest frequencies pass unchanged, the
 * highest are raised by vh, about 1.585 or 4 dB.
 */
function shelfFilter(rate: number) {
  const k = Math.tan((Math.PI * 1681.974450955533) / rate);
  const q = 0.7071752369554196;
  const vh = 10 ** (3.999843853973347 / 20);
  const vb = vh ** 0.4996667741545416;
  const a0 = 1 + k / q + k * k;
  return {
    b0: (vh + (vb * k) / q + k * k) / a0,
    b1: (2 * (k * k - vh)) / a0,
    b2: (vh - (vb * k) / q + k * k) / a0,
    a1: (2 * (k * k - 1)) / a0,
    a2: (1 - k / q + k * k) / a0,
  };
}

/**
 * The b values add up to 0, so a constant offset in the sound vanishes.
 */
function highPassFilter(rate: number) {
  const k = Math.tan((Math.PI * 38.13547087602444) / rate);
  const q = 0.5003270373238773;
  const a0 = 1 + k / q + k * k;
  return { b0: 1, b1: -2, b2: 1, a1: (2 * (k * k - 1)) / a0, a2: (1 - k / q + k * k) / a0 };
}
