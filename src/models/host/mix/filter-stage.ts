/*
 * Computes second-order filters for a low cut, a bell and two shelves, and runs them over stereo
 * samples. The biquad functions are pure and return coefficients divided by a0; a FilterStage
 * takes these through configure and applies them in run. Its memory carries over between runs, so
 * a stream may be cut anywhere, but the pieces must come in order.
 */
import { settled } from "../settled.ts";

/** A second-order filter, each coefficient already divided by a0. */
export type BiquadCoefficients = { b0: number; b1: number; b2: number; a1: number; a2: number };

const IDENTITY_BIQUAD: BiquadCoefficients = { b0: 1, b1: 0, b2: 0, a1: 0, a2: 0 };
/** A band that does less stays off. */
export const EQ_BYPASS_DB = 0.01;
const AUDIO_EQ_SHELF_SLOPE = 1;

export function biquadHighPass(freqHz: number, rate: number, q = Math.SQRT1_2): BiquadCoefficients {
  const { c, s } = angle(freqHz, rate);
  // The default q makes the corner lie 3.01 dB down. The floor under q prevents a division by
  // zero.
  const alpha = s / (2 * Math.max(1e-4, q));
  // The three b values add up to zero, so a constant offset is removed entirely.
  const b0 = (1 + c) / 2;
  return divided(b0, -(1 + c), b0, 1 + alpha, -2 * c, 1 - alpha);
}

export function biquadPeaking(
  freqHz: number,
  gainDb: number,
  q: number,
  rate: number,
): BiquadCoefficients {
  if (Math.abs(gainDb) < EQ_BYPASS_DB) return IDENTITY_BIQUAD;
  const { c, s } = angle(freqHz, rate);
  // This is the square root of the linear gain. At the centre the bell multiplies by a and divides
  // by 1 / a, which gives the full gain: for 12 dB, a is about 1.995 and its square 3.98.
  const a = 10 ** (gainDb / 40);
  const alpha = s / (2 * Math.max(1e-4, q));
  return divided(1 + alpha * a, -2 * c, 1 - alpha * a, 1 + alpha / a, -2 * c, 1 - alpha / a);
}

export function biquadLowShelf(
  freqHz: number,
  gainDb: number,
  rate: number,
  slope = AUDIO_EQ_SHELF_SLOPE,
) {
  return shelf(freqHz, gainDb, rate, slope, 1);
}

export function biquadHighShelf(
  freqHz: number,
  gainDb: number,
  rate: number,
  slope = AUDIO_EQ_SHELF_SLOPE,
) {
  return shelf(freqHz, gainDb, rate, slope, -1);
}

/** Both shelves are one formula: the high one has the cosine's sign turned, and that of b1 and a1. */
function shelf(
  freqHz: number,
  gainDb: number,
  rate: number,
  slope: number,
  side: 1 | -1,
): BiquadCoefficients {
  if (Math.abs(gainDb) < EQ_BYPASS_DB) return IDENTITY_BIQUAD;
  const { c, s } = angle(freqHz, rate);
  const a = 10 ** (gainDb / 40);
  // At a slope of 1 the first term vanishes and alpha is s / √2. Steeper slopes can make the sum
  // negative, which the maximum keeps out of the root.
  const alpha = (s / 2) * Math.sqrt(Math.max(0, (a + 1 / a) * (1 / slope - 1) + 2));
  const width = 2 * Math.sqrt(a) * alpha;
  const up = a + 1;
  const down = (a - 1) * side * c;
  return divided(
    a * (up - down + width),
    2 * a * side * (a - 1 - up * side * c),
    a * (up - down - width),
    up + down + width,
    -2 * side * (a - 1 + up * side * c),
    up + down - width,
  );
}

function angle(freqHz: number, rate: number) {
  // The frequency stays below half the rate, where the formulas hold: at a rate of 8000, a shelf
  // at 8000 Hz is moved to 3920.
  const w = (2 * Math.PI * Math.min(0.49 * rate, Math.max(1, freqHz))) / rate;
  return { c: Math.cos(w), s: Math.sin(w) };
}

function divided(b0: number, b1: number, b2: number, a0: number, a1: number, a2: number) {
  return { b0: b0 / a0, b1: b1 / a0, b2: b2 / a0, a1: a1 / a0, a2: a2 / a0 };
}

/** A filter for two channels, which it remembers from one run to the next. */
export class FilterStage {
  #coefficients: BiquadCoefficients | null = null;
  #l1 = 0;
  #l2 = 0;
  #r1 = 0;
  #r2 = 0;

  /** A stage that stays on keeps what it remembers. */
  configure(coefficients: BiquadCoefficients | null) {
    // Memory is cleared on the way on or off. Between two sets of coefficients it stays, as a
    // cleared filter would jump in mid-sound.
    if (!coefficients || !this.#coefficients) this.reset();
    this.#coefficients = coefficients;
  }

  reset() {
    this.#l1 = 0;
    this.#l2 = 0;
    this.#r1 = 0;
    this.#r2 = 0;
  }

  run(left: Float64Array, right: Float64Array, frames: number) {
    if (!this.#coefficients) return;
    const { b0, b1, b2, a1, a2 } = this.#coefficients;
    // The loop works on local copies, which are written back at the end for the next run.
    let l1 = this.#l1;
    let l2 = this.#l2;
    let r1 = this.#r1;
    let r2 = this.#r2;
    for (let at = 0; at < frames; at++) {
      const l = left[at] as number;
      const r = right[at] as number;
      // The output needs the new sample and the first memory cell; what older samples add is
      // already summed up there.
      const yl = b0 * l + l1;
      const yr = b0 * r + r1;
      // The first cell takes in the old second one, so it must be updated before l2 and r2 are
      // overwritten.
      l1 = b1 * l - a1 * yl + l2;
      r1 = b1 * r - a1 * yr + r2;
      l2 = b2 * l - a2 * yl;
      r2 = b2 * r - a2 * yr;
      left[at] = yl;
      right[at] = yr;
    }
    this.#l1 = settled(l1);
    this.#l2 = settled(l2);
    this.#r1 = settled(r1);
    this.#r2 = settled(r2);
  }
}
