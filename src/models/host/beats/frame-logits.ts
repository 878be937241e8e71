import type { Logits } from "./beat-model.ts";
import { BEAT_MELS } from "./log-mel.ts";

/** The model takes this many frames at a time, and knows too little about those at the ends. */
const BEAT_CHUNK = 1500;
const BEAT_BORDER = 6;
const STRIDE = BEAT_CHUNK - 2 * BEAT_BORDER;
/** No beat, where nothing was heard. */
const UNSET = -1000;

type Hear = (frames: Float32Array, count: number) => Promise<Logits>;

/** Where the model's runs begin. The last one ends with the sound. */
export function chunkStarts(count: number): number[] {
  const starts: number[] = [];
  for (let start = -BEAT_BORDER; start < count - BEAT_BORDER; start += STRIDE) starts.push(start);
  if (starts.length > 0 && count > STRIDE)
    starts[starts.length - 1] = count + BEAT_BORDER - BEAT_CHUNK;
  return starts;
}

/** Asks the model about all frames of a sound. */
export async function frameLogits(
  frames: Float32Array,
  count: number,
  hear: Hear,
  signal: AbortSignal,
  onProgress: (fraction: number) => void = () => {},
): Promise<Logits> {
  const all = {
    beat: new Float32Array(count).fill(UNSET),
    downbeat: new Float32Array(count).fill(UNSET),
  };
  const starts = chunkStarts(count);
  let done = 0;
  // From the last one on, so that where two overlap the earlier one stands.
  for (const start of starts.toReversed()) {
    signal.throwIfAborted();
    const end = Math.min(start + BEAT_CHUNK, count + BEAT_BORDER);
    const chunk = new Float32Array((end - start) * BEAT_MELS);
    const first = Math.max(0, start);
    chunk.set(
      frames.subarray(first * BEAT_MELS, Math.min(end, count) * BEAT_MELS),
      (first - start) * BEAT_MELS,
    );
    const heard = await hear(chunk, end - start);
    for (const kind of ["beat", "downbeat"] as const) {
      all[kind].set(
        heard[kind].subarray(BEAT_BORDER, end - start - BEAT_BORDER),
        start + BEAT_BORDER,
      );
    }
    onProgress(++done / starts.length);
  }
  return all;
}
