import { type FileHandle, open } from "node:fs/promises";
import { WAV_HEADER_BYTES, wavHeader, wavMaxFrames } from "./wav.ts";

const SAMPLE_BYTES = 2;

type Format = { channels: number; sampleRate: number };

/** The samples of all channels as a WAV file has them. */
export function pcm16(...channels: Float32Array[]): Uint8Array {
  const frames = channels[0]?.length ?? 0;
  const stored = new Int16Array(frames * channels.length);
  for (const [channel, samples] of channels.entries()) {
    for (let frame = 0, at = channel; frame < frames; frame++, at += channels.length) {
      const sample = (samples[frame] as number) * 32767;
      stored[at] = sample > 32767 ? 32767 : sample < -32767 ? -32767 : Math.floor(sample + 0.5);
    }
  }
  return new Uint8Array(stored.buffer);
}

export function pcm16ToFloat(bytes: Uint8Array): Float32Array {
  const count = Math.floor(bytes.length / SAMPLE_BYTES);
  // Samples can only be looked at where they lie at an even address.
  const isEven = bytes.byteOffset % SAMPLE_BYTES === 0;
  const { buffer, byteOffset } = isEven ? bytes : bytes.slice();
  const stored = new Int16Array(buffer, byteOffset, count);
  const samples = new Float32Array(count);
  for (let at = 0; at < count; at++) samples[at] = (stored[at] as number) / 32768;
  return samples;
}

/** How many samples a mono file holds, by its size; null when it can't be one. */
export async function wavMonoSamples(file: FileHandle): Promise<number | null> {
  const bytes = (await file.stat()).size - WAV_HEADER_BYTES;
  return bytes < 0 || bytes % SAMPLE_BYTES ? null : bytes / SAMPLE_BYTES;
}

/** Fewer samples at the end of the file. */
export async function readWavMono(
  file: FileHandle,
  from: number,
  count: number,
): Promise<Float32Array> {
  const bytes = Buffer.allocUnsafe(count * SAMPLE_BYTES);
  const position = WAV_HEADER_BYTES + from * SAMPLE_BYTES;
  const { bytesRead } = await file.read(bytes, 0, bytes.length, position);
  return pcm16ToFloat(bytes.subarray(0, bytesRead));
}

/** Writes a WAV file from its beginning to its end. */
export class WavWriter {
  #file: FileHandle;
  #format: Format;
  #promised: number;
  #written = 0;

  private constructor(file: FileHandle, format: Format, promised: number) {
    this.#file = file;
    this.#format = format;
    this.#promised = promised;
  }

  /** Until it is closed, the file says that it has as many frames as are promised. */
  static async open(path: string, format: Format, promised = 0): Promise<WavWriter> {
    const header = headerOf(promised, format);
    const file = await open(path, "w");
    try {
      await file.writeFile(header);
    } catch (error) {
      await file.close().catch(() => {});
      throw error;
    }
    return new WavWriter(file, format, promised);
  }

  /** In frames. */
  get written(): number {
    return this.#written;
  }

  /** Takes what `pcm16` gives. */
  async write(stored: Uint8Array) {
    if (stored.length === 0) return;
    await this.#file.writeFile(stored); // behind what was written before
    this.#written += stored.length / (this.#format.channels * SAMPLE_BYTES);
  }

  async close() {
    try {
      if (this.#written !== this.#promised) {
        await this.#file.write(headerOf(this.#written, this.#format), 0, WAV_HEADER_BYTES, 0);
      }
    } finally {
      await this.#file.close();
    }
  }

  /** Leaves the file as it is, for its owner to remove. */
  async abandon() {
    await this.#file.close().catch(() => {});
  }
}

function headerOf(frames: number, { channels, sampleRate }: Format): Buffer {
  if (frames > wavMaxFrames(channels)) throw new Error("the sound is too long for one WAV file");
  return wavHeader(frames, channels, sampleRate);
}
