import { decodedFrames } from "../../runtime/decoded-frames.ts";
import type { SoundFacts } from "../../runtime/sound.ts";

export const MIX_RATE = 48_000;
export const MIX_CH = 2;
/** Some films can't be sought in so early, and ffmpeg would go on where it has stopped to probe them. */
const FIRST_SEEK_SEC = 1;
/** What begins late or pauses has silence there, so that what follows stays in step with the picture. */
const IN_PLACE = ["-af", `aresample=${MIX_RATE}:async=1:first_pts=0`];

/** Some frames of a source, their channels taking turns. */
export type PcmPiece = {
  data: Float32Array;
  /** The place of the first frame in the source. */
  start: number;
  frames: number;
  /** 1 or 2. */
  channels: number;
};

/** Gives a span of a source's sound at the mix's rate, and reads no more than is asked for. */
export type PcmSource = (fromSec: number, toSec: number) => AsyncGenerator<PcmPiece, void>;

/** A file's sound. What `sound` says of it was found out before. */
export function ffmpegPcm(
  ffmpeg: string,
  path: string,
  { channels }: SoundFacts,
  signal: AbortSignal,
): PcmSource {
  return async function* read(fromSec, toSec) {
    if (!(toSec > fromSec)) return;
    const seek = ["-ss", plainDecimal(fromSec)];
    const input = fromSec < FIRST_SEEK_SEC ? ["-i", path, ...seek] : [...seek, "-i", path];
    const range = [...input, "-t", plainDecimal(toSec - fromSec)];
    const stream = ["-map", "0:a:0", "-vn", "-sn", "-dn", "-ac", String(channels)];
    const output = [...IN_PLACE, "-ar", String(MIX_RATE), "-f", "f32le", "pipe:1"];
    const args = ["-v", "error", ...range, ...stream, ...output];
    const decoded = decodedFrames(ffmpeg, args, channels, signal);
    let place = Math.round(fromSec * MIX_RATE);
    try {
      for (;;) {
        const { done, value } = await decoded.next();
        if (done) {
          if (value === null) return;
          throw new Error(`ffmpeg could not read the sound: ${value}`);
        }
        const frames = value.length / channels;
        yield { data: value, start: place, frames, channels };
        place += frames;
      }
    } finally {
      await decoded.return(null);
    }
  };
}

/** ffmpeg takes no exponents. */
export function plainDecimal(value: number): string {
  return value.toLocaleString("en", { useGrouping: false, maximumFractionDigits: 100 });
}
