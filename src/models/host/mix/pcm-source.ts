import { basename } from "node:path";
import { isCutOff } from "../../../storage/media/cut-off.ts";
import { decodedFrames } from "../../runtime/films/decoded-frames.ts";
import { checkEnd } from "../../runtime/films/frames.ts";
import { durationInPlace, type SoundFacts } from "../../runtime/sound/sound.ts";
import { soundRangeArgs } from "../../runtime/sound/sound-range.ts";

export const MIX_RATE = 48_000;
export const MIX_CH = 2;
/** Media tell only roughly how long their sound is. */
const SLACK_SEC = 0.2;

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
  sound: SoundFacts,
  signal: AbortSignal,
): PcmSource {
  const { channels } = sound;
  return async function* read(fromSec, toSec) {
    if (!(toSec > fromSec)) return;
    const args = await soundRangeArgs(path, fromSec, toSec - fromSec, channels, MIX_RATE);
    const decoded = decodedFrames(ffmpeg, args, channels, signal);
    let place = Math.round(fromSec * MIX_RATE);
    try {
      for (;;) {
        const { done, value } = await decoded.next();
        if (done) {
          if (value !== null) throw new Error(`ffmpeg could not read the sound: ${value}`);
          const endSec = Math.min(toSec, durationInPlace(sound));
          checkEnd(path, place, Math.floor(endSec * MIX_RATE));
          const isShort = place < (endSec - SLACK_SEC) * MIX_RATE;
          if (isShort && (await isCutOff(path).catch(() => false))) throw endsEarly(path);
          return;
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

/** Else a film would be silent from there on, and nobody would hear of it before it is out. */
const endsEarly = (path: string) =>
  new Error(
    `${basename(path)} was cut off, so the rest of its sound is missing: copy or download it again`,
  );
