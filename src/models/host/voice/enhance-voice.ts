/*
 * Cleans the speech in a sound file and writes it as a mono WAV file. Decoded blocks are mixed
 * down to one channel and pushed into a splitter, which cuts them into overlapping pieces, asks
 * the given model for a mask of each and hands on the cleaned stretch beside the plain one. The
 * two are blended by strength and written in order. One push has to settle before the next, and
 * finish comes last, since they share the place where the next piece starts.
 */
import { MonoMixer } from "../../runtime/sound/mono.ts";
import { SampleLine } from "../../runtime/sound/sample-line.ts";
import { durationInPlace, probeSound, readSoundInPlace } from "../../runtime/sound/sound.ts";
import { pcm16, WavWriter } from "../../runtime/sound/wav-writer.ts";
import { blendPcm } from "./blend.ts";
import {
  ENHANCE_BINS,
  ENHANCE_RATE,
  ENHANCE_WINDOW,
  EnhanceSpectra,
  framesIn,
} from "./enhance-spectra.ts";

const ENHANCE_PIECE_SEC = 4;
const ENHANCE_STRIDE_SEC = 3;
const PIECE = ENHANCE_PIECE_SEC * ENHANCE_RATE;
const STRIDE = ENHANCE_STRIDE_SEC * ENHANCE_RATE;
/** Pieces meet in the middle of what they have in common. */
const GIVE = (PIECE - STRIDE) / 2;
const MAX_RUNNING_PROGRESS = 0.99;

type MaskOf = (features: Float32Array, frames: number) => Promise<Float32Array>;
/** Gets the next stretch as it is now and as it was. */
type Emit = (cleaned: Float32Array, plain: Float32Array) => Promise<void>;

export type EnhanceJob = { path: string; out: string; strength: number };

/** Takes all but speech from a file's sound. Null for a file without sound. */
export async function enhanceVoice(
  { ffmpeg, ffprobe, maskOf }: { ffmpeg: string; ffprobe: string; maskOf: MaskOf },
  { path, out, strength }: EnhanceJob,
  onProgress: (fraction: number) => void,
  signal: AbortSignal,
): Promise<{ samples: number } | null> {
  const sound = await probeSound(ffprobe, path, signal);
  if (!sound) return null;
  // Put as a negation, this turns down NaN as well as zero.
  if (!(sound.duration > 0)) throw new Error("the length of the sound is unknown");
  const expected = Math.max(1, Math.round(durationInPlace(sound) * ENHANCE_RATE));

  // Until the stack is moved, each way out of here, by an error, a stop or a sound without
  // samples, abandons the output file.
  await using steps = new AsyncDisposableStack();
  const file = await WavWriter.open(out, { channels: 1, sampleRate: ENHANCE_RATE });
  steps.defer(() => file.abandon());
  const split = new EnhanceSplit(
    (features, frames) => {
      signal.throwIfAborted();
      return maskOf(features, frames);
    },
    async (cleaned, plain) => {
      await file.write(pcm16(blendPcm(plain, cleaned, strength)));
      onProgress(Math.min(MAX_RUNNING_PROGRESS, file.written / expected));
    },
  );
  const mixer = new MonoMixer();
  const take = (block: Float32Array[]) => split.push(mixer.mix(block));
  const { channels } = sound;
  const read = await readSoundInPlace(ffmpeg, path, sound, channels, take, ENHANCE_RATE, signal);
  if (read === 0) return null;
  const samples = await split.finish();
  signal.throwIfAborted();
  // The abandon goes to a new stack that nothing disposes, so the finished file stays. A stop is
  // heeded for the last time just before.
  steps.move();
  await file.close();
  onProgress(1);
  return { samples };
}

/** Cleans a sound of any length in pieces of four seconds. */
export class EnhanceSplit {
  #maskOf: MaskOf;
  #emit: Emit;
  #spectra = new EnhanceSpectra();
  #input = new SampleLine();
  #start = 0;
  #written = 0;

  constructor(maskOf: MaskOf, emit: Emit) {
    this.#maskOf = maskOf;
    this.#emit = emit;
  }

  async push(samples: Float32Array) {
    this.#input.append(samples);
    // In seconds, the first piece spans 0 to 4 and gives 0 to 3.5; the next spans 3 to 7 and gives
    // 3.5 to 6.5. A piece that ends just where the input does waits for finish, which cleans it up
    // to its very end.
    while (this.#input.end > this.#start + PIECE) await this.#clean(this.#start + PIECE - GIVE);
  }

  /** Gives the number of samples. */
  async finish(): Promise<number> {
    const { end } = this.#input;
    // Too short for a single frame, it holds nothing that one could take for speech.
    if (end < ENHANCE_WINDOW) await this.#emit(new Float32Array(end), this.#input.read(0, end));
    else await this.#clean(end);
    return end;
  }

  async #clean(until: number) {
    const start = this.#start;
    const piece = this.#input.read(start, start + PIECE);
    const cleaned = await this.#enhancePiece(piece);
    // Both are places within the piece: for the second one, 0.5 and 3.5 seconds.
    const [from, to] = [this.#written - start, until - start];
    this.#written = until;
    this.#start += STRIDE;
    // The next piece begins before what is already written, so its overlap must stay. After a
    // short last piece the new start lies behind the end, and the smaller number counts.
    this.#input.dropBefore(Math.min(until, this.#start));
    await this.#emit(cleaned.subarray(from, to), piece.subarray(from, to));
  }

  async #enhancePiece(piece: Float32Array): Promise<Float32Array> {
    const frames = framesIn(piece.length);
    const mask = await this.#maskOf(this.#spectra.features(piece), frames);
    const expected = frames * ENHANCE_BINS;
    if (mask.length !== expected) {
      throw new Error(`the speech enhancement model gave ${mask.length} values, not ${expected}`);
    }
    return this.#spectra.masked(piece, mask);
  }
}
