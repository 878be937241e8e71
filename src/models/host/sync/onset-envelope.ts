import { MonoMixer } from "../../runtime/sound/mono.ts";
import { probeSound, readSoundInPlace } from "../../runtime/sound/sound.ts";

export const SYNC_RATE = 8000;
const HOP = 40;
/** Values of an envelope for each second. */
export const ENVELOPE_RATE = SYNC_RATE / HOP;
const FLOOR_DB = 60;
const PRE_EMPHASIS = 0.97;

/** How much louder a sound gets, from one moment to the next. */
export class OnsetEnvelope {
  #levels: number[] = [];
  #previous = 0;
  #energy = 0;
  #filled = 0;

  /** Takes the samples of a single channel. */
  push([samples = new Float32Array(0)]: Float32Array[]) {
    // An hour has 29 million samples: fields would take several times as long.
    let previous = this.#previous;
    let energy = this.#energy;
    let filled = this.#filled;
    for (let at = 0; at < samples.length; at++) {
      const sample = samples[at] as number;
      const change = sample - PRE_EMPHASIS * previous;
      energy += change * change;
      previous = sample;
      if (++filled < HOP) continue;
      this.#levels.push(10 * Math.log10(energy / HOP + 1e-12));
      energy = 0;
      filled = 0;
    }
    this.#previous = previous;
    this.#energy = energy;
    this.#filled = filled;
  }

  finish(): Float32Array {
    const levels = Float32Array.from(this.#levels);
    if (levels.length === 0) return levels;
    const floor = (levels.toSorted()[Math.floor(0.99 * levels.length)] as number) - FLOOR_DB;
    const level = (hop: number) => Math.max(floor, levels[Math.max(0, hop)] as number);
    const rises = new Float32Array(levels.length);
    for (let k = 1; k < rises.length; k++) {
      rises[k] = Math.max(0, (level(k) + level(k - 1) - level(k - 2) - level(k - 3)) / 2);
    }
    return standardize(rises);
  }
}

/** The envelope of a file's sound from the film's beginning; null without sound. */
export async function soundEnvelope(
  ffmpeg: string,
  ffprobe: string,
  path: string,
  signal: AbortSignal,
): Promise<Float32Array | null> {
  const sound = await probeSound(ffprobe, path, signal);
  if (!sound) return null;
  const envelope = new OnsetEnvelope();
  const mixer = new MonoMixer();
  const take = (block: Float32Array[]) => envelope.push([mixer.mix(block)]);
  const { channels } = sound;
  const frames = await readSoundInPlace(ffmpeg, path, sound, channels, take, SYNC_RATE, signal);
  return frames > Math.round(sound.start * SYNC_RATE) ? envelope.finish() : null;
}

/** Gives values the mean 0 and the deviation 1. */
export function standardize(values: Float32Array): Float32Array {
  const count = Math.max(1, values.length);
  const mean = values.reduce((sum, value) => sum + value, 0) / count;
  const spread = values.reduce((sum, value) => sum + (value - mean) ** 2, 0) / count;
  const deviation = Math.sqrt(spread) || 1;
  return values.map((value) => (value - mean) / deviation);
}
