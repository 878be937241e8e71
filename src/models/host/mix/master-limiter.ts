import { MIX_CH, MIX_RATE } from "./pcm-source.ts";

/** -1.5 dB below full scale. */
const CEILING = 10 ** (-1.5 / 20);
const LOOKAHEAD_FRAMES = Math.max(1, Math.round(0.005 * MIX_RATE));
const releaseCoef = 1 - Math.exp(-1 / (0.12 * MIX_RATE));
/** More than the frames that are looked at together, and a power of two. */
const RING_FRAMES = 256;

/**
 * Makes a mix louder or quieter and keeps it below the ceiling: before a peak the gain sinks slowly to
 * what the peak needs, and afterwards it recovers. What it gives lies where it lay before.
 */
export class MasterLimiter {
  #gain: number;
  #index = 0;
  #held = 1;
  #delayed = new Float32Array(LOOKAHEAD_FRAMES * MIX_CH);
  /** The gains that coming frames need, rising, with the frames that need them: the first is the least. */
  #minValue = new Float32Array(RING_FRAMES);
  #minIndex = new Float64Array(RING_FRAMES);
  #minHead = 0;
  #last = -1;
  /** The least needs of the frames before, whose mean is the gain to reach. */
  #boxcar = new Float32Array(LOOKAHEAD_FRAMES).fill(1);
  #boxSum = LOOKAHEAD_FRAMES;

  constructor(gain: number) {
    this.#gain = gain;
  }

  /** Gives the frames that are ready: the first call gives fewer than it gets. */
  process(input: Float32Array): Float32Array {
    const frames = input.length / MIX_CH;
    const delay = LOOKAHEAD_FRAMES - 1;
    const out = new Float32Array(
      Math.max(0, Math.min(frames, this.#index + frames - delay)) * MIX_CH,
    );
    let place = 0;
    for (let at = 0; at < frames; at++) {
      const left = (input[at * 2] as number) * this.#gain;
      const right = (input[at * 2 + 1] as number) * this.#gain;
      const index = this.#index++;
      this.#note(index, Math.max(Math.abs(left), Math.abs(right)));
      const slot = (index % LOOKAHEAD_FRAMES) * 2;
      this.#delayed[slot] = left;
      this.#delayed[slot + 1] = right;
      const ready = index - delay;
      if (ready < 0) continue;
      const gain = this.#gainFor(ready);
      const from = (ready % LOOKAHEAD_FRAMES) * 2;
      out[place++] = limited((this.#delayed[from] as number) * gain);
      out[place++] = limited((this.#delayed[from + 1] as number) * gain);
    }
    return out;
  }

  /** Gives the frames that are still held back. */
  flush(): Float32Array {
    const isUnused = this.#index === 0;
    return this.process(new Float32Array(isUnused ? 0 : (LOOKAHEAD_FRAMES - 1) * MIX_CH));
  }

  #note(index: number, peak: number) {
    const need = Math.fround(peak > CEILING ? CEILING / peak : 1);
    while (
      this.#last >= this.#minHead &&
      (this.#minValue[this.#last % RING_FRAMES] as number) >= need
    ) {
      this.#last--;
    }
    this.#last++;
    this.#minValue[this.#last % RING_FRAMES] = need;
    this.#minIndex[this.#last % RING_FRAMES] = index;
  }

  #gainFor(ready: number): number {
    while ((this.#minIndex[this.#minHead % RING_FRAMES] as number) < ready) this.#minHead++;
    const least = this.#minValue[this.#minHead % RING_FRAMES] as number;
    const box = ready % LOOKAHEAD_FRAMES;
    this.#boxSum += least - (this.#boxcar[box] as number);
    this.#boxcar[box] = least;
    const target = this.#boxSum / LOOKAHEAD_FRAMES;
    const step = target <= this.#held ? 1 : releaseCoef;
    this.#held += (target - this.#held) * step;
    return this.#held;
  }
}

const limited = (sample: number) => Math.min(CEILING, Math.max(-CEILING, sample));
