import { type AudioFx, normalizeAudioFx } from "./audio-fx.ts";
import { Compressor } from "./compressor.ts";
import {
  biquadHighPass,
  biquadHighShelf,
  biquadLowShelf,
  biquadPeaking,
  EQ_BYPASS_DB,
  FilterStage,
} from "./filter-stage.ts";

const AUDIO_EQ_LOW_HZ = 120;
const AUDIO_EQ_MID_HZ = 1500;
const AUDIO_EQ_MID_Q = 1;
const AUDIO_EQ_HIGH_HZ = 8000;
const MIN_SAMPLE_RATE = 8000;
const MAX_SAMPLE_RATE = 384_000;
const DEFAULT_RATE = 48_000;

/** Samples are worked on in exact numbers, this many at a time. No run waits, so all can share them. */
const SLICE_FRAMES = 1024;
const exactLeft = new Float64Array(SLICE_FRAMES);
const exactRight = new Float64Array(SLICE_FRAMES);

/** Plays a clip's sound through its effects, as one stream over all calls. */
export class ClipDspProcessor {
  #rate: number;
  #norm: AudioFx | undefined;
  #lowCut = new FilterStage();
  #low = new FilterStage();
  #mid = new FilterStage();
  #high = new FilterStage();
  #compressor: Compressor;
  #chain: (FilterStage | Compressor)[];
  #panLeft = 1;
  #panRight = 1;

  constructor(fx: unknown, sampleRate: number) {
    const rate = Number.isFinite(sampleRate) ? sampleRate : DEFAULT_RATE;
    this.#rate = Math.min(MAX_SAMPLE_RATE, Math.max(MIN_SAMPLE_RATE, rate));
    this.#compressor = new Compressor(this.#rate);
    this.#chain = [this.#lowCut, this.#low, this.#mid, this.#high, this.#compressor];
    this.update(fx);
  }

  /** Takes other effects from the next sample on. */
  update(fx: unknown) {
    const rate = this.#rate;
    this.#norm = normalizeAudioFx(fx);
    const { pan = 0, lowCutHz, eqLowDb = 0, eqMidDb = 0, eqHighDb = 0 } = this.#norm ?? {};
    const isOn = (gainDb: number) => Math.abs(gainDb) >= EQ_BYPASS_DB;
    this.#panLeft = farSide(pan);
    this.#panRight = farSide(-pan);
    this.#lowCut.configure(lowCutHz ? biquadHighPass(lowCutHz, rate) : null);
    this.#low.configure(isOn(eqLowDb) ? biquadLowShelf(AUDIO_EQ_LOW_HZ, eqLowDb, rate) : null);
    this.#mid.configure(
      isOn(eqMidDb) ? biquadPeaking(AUDIO_EQ_MID_HZ, eqMidDb, AUDIO_EQ_MID_Q, rate) : null,
    );
    this.#high.configure(isOn(eqHighDb) ? biquadHighShelf(AUDIO_EQ_HIGH_HZ, eqHighDb, rate) : null);
    this.#compressor.configure(this.#norm?.compressor);
  }

  /** Forgets the sound so far. */
  reset() {
    for (const part of this.#chain) part.reset();
  }

  /** Changes the samples in place. */
  process(left: Float32Array, right: Float32Array, offset = 0, count?: number) {
    if (!this.#norm) return;
    const available = Math.min(left.length, right.length);
    let at = Math.min(available, Math.max(0, Math.trunc(offset)));
    const end = count === undefined ? available : Math.min(available, at + Math.trunc(count));
    while (at < end) {
      const frames = Math.min(SLICE_FRAMES, end - at);
      this.#load(left, right, at, frames);
      for (const part of this.#chain) part.run(exactLeft, exactRight, frames);
      const good = this.#store(left, right, at, frames);
      at += good;
      if (good === frames) continue;
      // Whatever went wrong there must not sound on.
      left[at] = 0;
      right[at] = 0;
      at++;
      this.reset();
    }
  }

  #load(left: Float32Array, right: Float32Array, from: number, frames: number) {
    const mode = this.#norm?.channelMode;
    for (let at = 0; at < frames; at++) {
      const l = sound(left[from + at] as number);
      const r = sound(right[from + at] as number);
      const middle = (l + r) / 2;
      const isSwapped = mode === "swap";
      exactLeft[at] = mode === "mono" ? middle : mode === "right" || isSwapped ? r : l;
      exactRight[at] = mode === "mono" ? middle : mode === "left" || isSwapped ? l : r;
    }
  }

  /** Gives how many frames there are before one that is no sound. */
  #store(left: Float32Array, right: Float32Array, from: number, frames: number): number {
    const panLeft = this.#panLeft;
    const panRight = this.#panRight;
    for (let at = 0; at < frames; at++) {
      const l = Math.fround((exactLeft[at] as number) * panLeft);
      const r = Math.fround((exactRight[at] as number) * panRight);
      if (!Number.isFinite(l) || !Number.isFinite(r)) return at;
      left[from + at] = l;
      right[from + at] = r;
    }
    return frames;
  }
}

const sound = (sample: number) => (Number.isFinite(sample) ? sample : 0);

/** The left gain of a pan: full on the near side, a quarter cosine on the far one. */
function farSide(pan: number): number {
  const gain = pan > 0 ? Math.cos((pan * Math.PI) / 2) : 1;
  return gain < 1e-12 ? 0 : gain;
}
