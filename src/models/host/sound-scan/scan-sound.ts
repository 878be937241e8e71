import type { SoundScanResult } from "../../../core/answers/scans.ts";
import { breather } from "../../runtime/breather.ts";
import { durationInPlace, probeSound, readSoundInPlace } from "../../runtime/sound/sound.ts";
import { soundScanner } from "./sound-scanner.ts";

type Tools = { ffmpeg: string; ffprobe: string };

/**
 * Measures a file's sound as it lies in the film; null where there is none, or another length of it
 * than the file says.
 */
export async function scanSound(
  { ffmpeg, ffprobe }: Tools,
  path: string,
  want: readonly string[],
  signal: AbortSignal,
): Promise<SoundScanResult | null> {
  const sound = await probeSound(ffprobe, path, signal);
  if (!sound || sound.duration <= 0) return null;
  const { sampleRate, channels } = sound;
  const frames = Math.ceil(durationInPlace(sound) * sampleRate);
  await using scanner = await soundScanner({ sampleRate, channels, frames }, want);
  const breathe = breather(signal);
  const take = async (block: Float32Array[]) => {
    await scanner.push(block);
    await breathe();
  };
  const read = await readSoundInPlace(ffmpeg, path, sound, channels, take, sampleRate, signal);
  const isAsTold = read > 0 && read <= frames + sampleRate;
  return isAsTold ? await scanner.finish() : null;
}
