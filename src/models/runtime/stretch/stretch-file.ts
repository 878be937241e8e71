/*
 * Writes a range of a film's sound to a 16-bit WAV file at another speed. The range is cut into
 * overlapping tiles, and one after another is decoded by ffmpeg, stretched and handed to a
 * `SeamWriter`, so that a long range is never in memory as a whole. The writer holds back the end
 * of a tile until the next one can be blended into it, which is why tiles have to come in order
 * and `end` has to follow the last. The header is written at the very end, when the number of
 * frames is known, and a job that fails after opening the file removes it.
 */
import { type FileHandle, open, rm } from "node:fs/promises";
import { readOutput } from "../program-output.ts";
import { durationInPlace, probeSound } from "../sound/sound.ts";
import { channelsOf } from "../sound/sound-channels.ts";
import { soundRangeArgs } from "../sound/sound-range.ts";
import { appendPcm16, WAV_HEADER_BYTES, wavHeader, wavMaxFrames } from "../sound/wav.ts";
import { loadStretchWasm, stretchWithWasm } from "./built-in-stretch.ts";
import {
  crossfade,
  framesToMeet,
  MOST_SHIFT_SEC,
  needsStretch,
  STRETCH_TILE_OVERLAP_SEC,
  STRETCH_TILE_SEC,
  type StretchEngine,
} from "./stretch.ts";
import { nativeStretch } from "./stretch-program.ts";

export const MIN_SPEED = 0.5;
export const MAX_SPEED = 2;
/**
 * Sources are decoded to this rate whatever their own is, so one constant turns frames into
 * seconds throughout.
 */
const STRETCH_RATE = 48_000;
const OVERLAP_FRAMES = STRETCH_TILE_OVERLAP_SEC * STRETCH_RATE;

type Tools = { ffmpeg: string; ffprobe: string; stretch: string | null };

export type StretchJob = {
  path: string;
  /** The range in the film, in seconds; without an end, to the end of the sound. */
  from: number;
  to?: number | null;
  speed: number;
  /** The WAV file to write. */
  out: string;
};

export type StretchedFile = {
  /** How much of the source was read, and how long the result is. */
  sourceSec: number;
  durationSec: number;
  channels: number;
  sampleRate: number;
};

/** The engine of this computer: its own program, or else the built-in stretcher. */
export function stretchEngine(program: string | null, signal?: AbortSignal): StretchEngine {
  if (program) return nativeStretch(program, signal);
  return (input) => stretchWithWasm(loadStretchWasm, input, signal);
}

/** Writes a range of a file's sound at another speed and the same pitch; null for a file without. */
export async function stretchFile(
  { ffmpeg, ffprobe, stretch }: Tools,
  { path, from, to, speed, out }: StretchJob,
  onProgress: (fraction: number) => void,
  signal: AbortSignal,
): Promise<StretchedFile | null> {
  // Put this way round, the check refuses NaN as well, for which both comparisons are false.
  if (!(speed >= MIN_SPEED && speed <= MAX_SPEED)) {
    throw new Error(`the speed must be between ${MIN_SPEED} and ${MAX_SPEED}`);
  }
  const sound = await probeSound(ffprobe, path, signal);
  if (!sound) return null;
  // Both ends count from the film's beginning: a sound from 1.2 to 3 s, read from 1 on, gives a
  // span of 2 s, silence included.
  const span = (to ?? durationInPlace(sound)) - from;
  if (!(span > 0)) throw new Error("the range to stretch is empty");
  const { channels } = sound;
  const isTooLong = (frames: number) => frames > wavMaxFrames(channels);
  const tooLong =
    "the stretched audio exceeds the 4 GB WAV file format limit; pass a shorter range";
  // This estimate comes before `open`, which would empty a file that is already there. The real
  // count is checked again below.
  if (isTooLong(Math.ceil((span / speed) * STRETCH_RATE))) throw new Error(tooLong);

  const engine = stretchEngine(stretch, signal);
  const tiles = tilesOf(span);
  const file = await open(out, "w");
  let isDone = false;
  try {
    // Keeps the header's place, so that samples are appended behind it.
    await file.writeFile(new Uint8Array(WAV_HEADER_BYTES));
    const seam = new SeamWriter(file, speed);
    let sourceFrames = 0;
    for (const [index, tile] of tiles.entries()) {
      // Also the point where a cancelled job stops between steps. The cap leaves 1 for when the
      // header is written.
      const tell = (share: number) => {
        signal.throwIfAborted();
        onProgress(Math.min(0.98, (tile.at + share * tile.length) / span));
      };
      const source = await decodeRange(ffmpeg, path, from + tile.at, tile.length, channels, signal);
      const frames = source[0]?.length ?? 0;
      // The sound may end sooner than was told. What the writer still holds is then written by
      // `end`.
      if (frames === 0) break;
      // A later tile begins with frames that the one before has read already, so they aren't
      // counted twice.
      sourceFrames += index === 0 ? frames : Math.max(0, frames - OVERLAP_FRAMES);
      tell(0.3);
      const made = needsStretch(speed)
        ? await engine({ channels: source, sampleRate: STRETCH_RATE, rate: speed })
        : source;
      tell(0.9);
      await seam.write(made, index === tiles.length - 1);
      tell(1);
    }
    const frames = await seam.end();
    if (frames === 0) throw new Error("no sound in the range to stretch");
    if (isTooLong(frames)) throw new Error(tooLong);
    await file.write(wavHeader(frames, channels, STRETCH_RATE), 0, WAV_HEADER_BYTES, 0);
    isDone = true;
    onProgress(1);
    return {
      sourceSec: sourceFrames / STRETCH_RATE,
      durationSec: frames / STRETCH_RATE,
      channels,
      sampleRate: STRETCH_RATE,
    };
  } finally {
    await file.close();
    // A failed removal is ignored, so that the error that ended the job is the one its caller
    // gets.
    if (!isDone) await rm(out, { force: true }).catch(() => {});
  }
}

/** Short ranges are one tile, long ones several that overlap. */
function tilesOf(span: number): { at: number; length: number }[] {
  if (span <= STRETCH_TILE_SEC + STRETCH_TILE_OVERLAP_SEC) return [{ at: 0, length: span }];
  const tiles: { at: number; length: number }[] = [];
  // If tiles were 10 s long and overlapped by 1 s, a span of 25 s would give 0 to 10, 9 to 19 and
  // 18 to 25.
  for (let at = 0; at < span; at += STRETCH_TILE_SEC - STRETCH_TILE_OVERLAP_SEC) {
    const end = Math.min(span, at + STRETCH_TILE_SEC);
    tiles.push({ at, length: end - at });
    // Without this, the next start would still lie before the end of the span and add a tile that
    // repeats the overlap. The margin absorbs rounding in the sums.
    if (span - end < 1e-6) break;
  }
  return tiles;
}

/** Writes tile after tile, each out of the end of the one before. */
class SeamWriter {
  #file: FileHandle;
  #tailFrames: number;
  #tail: Float32Array[] | null = null;
  #written = 0;

  constructor(file: FileHandle, speed: number) {
    this.#file = file;
    // The overlap is measured in the source, so in the result it shrinks or grows with the speed:
    // at speed 2 it is half as long.
    this.#tailFrames = Math.max(1, Math.round(OVERLAP_FRAMES / speed));
  }

  async write(tile: Float32Array[], isLast: boolean) {
    const frames = tile[0]?.length ?? 0;
    const tail = this.#tail;
    let from = 0;
    if (tail) {
      from = Math.min(tail[0]?.length ?? 0, frames);
      const shift = framesToMeet(tail, tile, MOST_SHIFT_SEC * STRETCH_RATE);
      for (const [channel, plane] of tile.entries()) {
        // Changes the caller's tile in place: it moves forward by `shift` frames to line up with
        // the tail, and silence fills the end, so its length stays the same.
        plane.copyWithin(0, shift).fill(0, frames - shift);
        crossfade(tail[channel] as Float32Array, plane, from);
      }
    }
    // Frames just blended with the old tail aren't held back a second time, which matters for a
    // tile shorter than two overlaps.
    const kept = isLast ? 0 : Math.min(this.#tailFrames, frames - from);
    this.#tail = kept > 0 ? tile.map((plane) => plane.slice(frames - kept)) : null;
    await this.#append(tile, frames - kept);
  }

  /** Gives how many frames there are. */
  async end(): Promise<number> {
    // A tail is left when the tiles stopped before the last one; without this, its frames would be
    // lost.
    if (this.#tail) await this.#append(this.#tail, this.#tail[0]?.length ?? 0);
    return this.#written;
  }

  async #append(channels: Float32Array[], frames: number) {
    await appendPcm16(this.#file, channels, 0, frames);
    this.#written += frames;
  }
}

/** The sound of a span of the film. */
async function decodeRange(
  ffmpeg: string,
  path: string,
  from: number,
  span: number,
  channels: number,
  signal: AbortSignal,
): Promise<Float32Array[]> {
  const args = await soundRangeArgs(path, from, span, channels, STRETCH_RATE);
  const pieces: Buffer[] = [];
  const take = (piece: Buffer) => pieces.push(piece);
  const fault = await readOutput(ffmpeg, args, take, signal);
  if (fault !== null) throw new Error(`ffmpeg could not read the sound: ${fault}`);
  // The copy starts at offset 0, as a `Float32Array` needs an offset divisible by 4, which a
  // `Buffer` doesn't promise.
  const bytes = new Uint8Array(Buffer.concat(pieces));
  // Drops an incomplete frame at the end: 8003 bytes of stereo are 1000 whole frames, or 2000
  // samples.
  const samples = Math.floor(bytes.length / (4 * channels)) * channels;
  return channelsOf(new Float32Array(bytes.buffer, 0, samples), channels);
}
