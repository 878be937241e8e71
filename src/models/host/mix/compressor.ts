/*
 * Follows the louder channel's peak and derives one gain from it for both, so the stereo image
 * doesn't shift. The envelope outlasts a run, which lets a stream arrive in pieces. Where no
 * preset is set, run leaves the samples alone.
 */
import { settled } from "../settled.ts";
import type { AudioFx } from "./audio-fx.ts";

type Preset = Exclude<AudioFx["compressor"], "off" | undefined>;

const COMPRESSOR_PRESET_PARAMS = {
  light: { thresholdDb: -18, ratio: 2.5, attackMs: 15, releaseMs: 180, kneeDb: 6, makeupDb: 1.5 },
  voice: { thresholdDb: -22, ratio: 4, attackMs: 8, releaseMs: 140, kneeDb: 6, makeupDb: 3.5 },
  broadcast: { thresholdDb: -26, ratio: 6, attackMs: 4, releaseMs: 100, kneeDb: 4, makeupDb: 5.5 },
} satisfies Record<Preset, object>;

/**
 * Turns a natural logarithm into decibels, and dividing by it turns decibels back for Math.exp.
 */
const DB_PER_NEPER = 20 / Math.LN10;

/** Makes loud parts quieter, both channels alike, and the whole louder. */
export class Compressor {
  #rate: number;
  #preset: Preset | null = null;
  /** The linear peak that it follows. */
  #envelope = 0;

  constructor(rate: number) {
    this.#rate = rate;
  }

  /** One that stays on goes on from the peak it has. */
  configure(preset: AudioFx["compressor"] = "off") {
    // Switching off clears the envelope, so a later start doesn't begin with an old peak.
    if (preset === "off") this.reset();
    this.#preset = preset === "off" ? null : preset;
  }

  reset() {
    this.#envelope = 0;
  }

  run(left: Float64Array, right: Float64Array, frames: number) {
    if (!this.#preset) return;
    const params = COMPRESSOR_PRESET_PARAMS[this.#preset];
    const { thresholdDb, ratio, attackMs, releaseMs, kneeDb, makeupDb } = params;
    const attack = this.#coefficient(attackMs);
    const release = this.#coefficient(releaseMs);
    // Decibels of gain per decibel over the threshold: a ratio of 4 gives -0.75, so 12 dB over
    // loses 9.
    const factor = 1 / ratio - 1;
    const halfKnee = kneeDb / 2;
    const makeup = 10 ** (makeupDb / 20);
    // Kept linear, so that quiet samples need no logarithm.
    const kneeFrom = 10 ** ((thresholdDb - halfKnee) / 20);
    let envelope = this.#envelope;
    for (let at = 0; at < frames; at++) {
      const l = left[at] as number;
      const r = right[at] as number;
      const peak = Math.max(Math.abs(l), Math.abs(r));
      // A rising peak is followed at the attack's pace, a falling one at the slower release.
      const keep = peak > envelope ? attack : release;
      envelope = keep * envelope + (1 - keep) * peak;
      let gain = makeup;
      if (envelope > kneeFrom) {
        const over = DB_PER_NEPER * Math.log(envelope) - thresholdDb;
        // The curve meets both straight parts: with a knee of 6 dB it gives 0 at 3 below the
        // threshold and 36 / 12 = 3 at 3 above.
        const reduced = over < halfKnee ? (over + halfKnee) ** 2 / (2 * kneeDb) : over;
        gain *= Math.exp((factor * reduced) / DB_PER_NEPER);
      }
      left[at] = l * gain;
      right[at] = r * gain;
    }
    this.#envelope = settled(envelope);
  }

  /** How much of the last peak is left after a sample. */
  #coefficient(ms: number) {
    // 8 ms at 48,000 Hz are 384 samples, which keeps about 0.9974 a sample. The floor of one
    // sample rules out a division by zero.
    return Math.exp(-1 / Math.max(1, (ms / 1000) * this.#rate));
  }
}
