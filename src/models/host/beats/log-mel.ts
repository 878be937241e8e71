import { bandFilters, sumOfBand } from "../../runtime/sound/band-filters.ts";
import { RealFft } from "../../runtime/sound/fft.ts";
import { SampleLine } from "../../runtime/sound/sample-line.ts";

export const BEAT_RATE = 22_050;
const BEAT_FFT = 1024;
const HALF = BEAT_FFT / 2;
const BEAT_HOP = 441;
/** Frames of a second. */
export const BEAT_FPS = BEAT_RATE / BEAT_HOP;
export const BEAT_MELS = 128;

const F_MIN = 30;
const F_MAX = 11_000;
const LOG_MULTIPLIER = 1000;
const SCALE = 1 / Math.sqrt(BEAT_FFT);

/** Up to 1000 Hz the scale is even, and above it logarithmic. */
const LOG_FROM_HZ = 1000;
const LOG_FROM_MEL = 15;
const LOG_STEP = Math.log(6.4) / 27;
const melOf = (hz: number) =>
  hz < LOG_FROM_HZ ? (3 * hz) / 200 : LOG_FROM_MEL + Math.log(hz / LOG_FROM_HZ) / LOG_STEP;
const hzOf = (mel: number) =>
  mel < LOG_FROM_MEL ? (200 * mel) / 3 : LOG_FROM_HZ * Math.exp((mel - LOG_FROM_MEL) * LOG_STEP);

/** Made when the first sound needs them. */
let beatTables: ReturnType<typeof makeTables> | undefined;

function makeTables() {
  const [low, high] = [melOf(F_MIN), melOf(F_MAX)];
  const edges = Array.from({ length: BEAT_MELS + 2 }, (_, edge) =>
    hzOf(low + ((high - low) * edge) / (BEAT_MELS + 1)),
  );
  const bins = Array.from({ length: HALF + 1 }, (_, bin) => (bin * BEAT_RATE) / BEAT_FFT);
  const window = Float64Array.from(
    { length: BEAT_FFT },
    (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / BEAT_FFT),
  );
  return { window, filters: bandFilters(edges, bins) };
}

/** Hears a mono sound in bands, 50 times a second, while it comes. */
export class LogMel {
  #maxFrames: number;
  #fft = new RealFft(BEAT_FFT);
  #tables: ReturnType<typeof makeTables>;
  #sound = new SampleLine();
  #rows = new SampleLine();
  #count = 0;
  #frame = new Float64Array(BEAT_FFT);
  #re = new Float64Array(HALF + 1);
  #im = new Float64Array(HALF + 1);

  constructor(maxFrames = Number.POSITIVE_INFINITY) {
    beatTables ??= makeTables();
    this.#tables = beatTables;
    this.#maxFrames = maxFrames;
  }

  /** How many frames there are so far. */
  get count(): number {
    return this.#count;
  }

  push(samples: Float32Array) {
    if (this.#count >= this.#maxFrames) return;
    this.#sound.append(samples);
    // The first frame also needs the sample that stands for the one half a frame before the sound.
    while (this.#count < this.#maxFrames && this.#sound.end > this.#count * BEAT_HOP + HALF) {
      this.#hear(Number.POSITIVE_INFINITY);
    }
    this.#sound.dropBefore(this.#count * BEAT_HOP - HALF);
  }

  /** All frames, one after the other. */
  finish(): { frames: Float32Array; count: number } {
    const { end } = this.#sound;
    const count = end === 0 ? 0 : Math.min(this.#maxFrames, 1 + Math.floor(end / BEAT_HOP));
    while (this.#count < count) this.#hear(end);
    return { frames: this.#rows.read(0, this.#rows.end), count: this.#count };
  }

  /** Adds the next frame. Beyond its ends the sound is mirrored. */
  #hear(end: number) {
    const { window, filters } = this.#tables;
    const from = this.#count * BEAT_HOP - HALF;
    const samples = this.#sound.read(from, from + BEAT_FFT);
    for (let i = 0; i < BEAT_FFT; i++) {
      const at = from + i;
      const isSound = at >= 0 && at < end;
      const sample = isSound
        ? (samples[i] as number)
        : this.#sound.at(at < 0 ? -at : 2 * (end - 1) - at);
      this.#frame[i] = sample * (window[i] as number);
    }
    this.#fft.forward(this.#frame, this.#re, this.#im);
    const sizes = this.#re;
    for (const [bin, re] of sizes.entries()) {
      sizes[bin] = Math.sqrt(re ** 2 + (this.#im[bin] as number) ** 2) * SCALE;
    }
    this.#rows.append(
      Float32Array.from(filters, (filter) => Math.log1p(LOG_MULTIPLIER * sumOfBand(filter, sizes))),
    );
    this.#count++;
  }
}
