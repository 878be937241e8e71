/*
 * Turns each recording into an envelope and aligns it with that of the first path. The answer has
 * one entry for each path, in the same order.
 */
import { alignEnvelopes, rounded, type SoundOffset } from "./align-envelopes.ts";
import { ENVELOPE_RATE, soundEnvelope } from "./onset-envelope.ts";

/** Lays recordings of one event on the clock of the first one; null for those without sound. */
export async function syncSounds(
  ffmpeg: string,
  ffprobe: string,
  paths: readonly string[],
  signal: AbortSignal,
): Promise<(SoundOffset | null)[]> {
  const [first, ...others] = paths;
  if (first === undefined) return [];
  const reference = await soundEnvelope(ffmpeg, ffprobe, first, signal);
  // Without a reference nothing can be placed, so the other files aren't even read.
  if (!reference) return paths.map(() => null);
  const overlapSec = rounded(reference.length / ENVELOPE_RATE, 1);
  const found: (SoundOffset | null)[] = [
    { startsAtSec: 0, match: "clear", score: 0, ratio: 0, correlation: 1, overlapSec },
  ];
  for (const path of others) {
    signal.throwIfAborted();
    const envelope = await soundEnvelope(ffmpeg, ffprobe, path, signal);
    // A null envelope is pushed as null, which keeps the indexes in step with the paths.
    found.push(envelope && alignEnvelopes(reference, envelope));
  }
  return found;
}
