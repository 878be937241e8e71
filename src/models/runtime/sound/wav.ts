import type { FileHandle } from "node:fs/promises";

/** The file's own size has to fit into 32 bits as well. */
const WAV_MAX_DATA_BYTES = 2 ** 32 - 1 - 36;
export const WAV_HEADER_BYTES = 44;
const BLOCK_FRAMES = 48_000;

/** How many 16-bit frames a WAV file can hold. */
export const wavMaxFrames = (channels: number) => Math.floor(WAV_MAX_DATA_BYTES / (channels * 2));

/** The header of 16-bit sound. */
export function wavHeader(frames: number, channels: number, sampleRate: number): Buffer {
  const frameBytes = channels * 2;
  const header = Buffer.alloc(WAV_HEADER_BYTES);
  header.write("RIFF", 0);
  header.writeUInt32LE(36 + frames * frameBytes, 4);
  header.write("WAVEfmt ", 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20); // plain samples
  header.writeUInt16LE(channels, 22);
  header.writeUInt32LE(sampleRate, 24);
  header.writeUInt32LE(sampleRate * frameBytes, 28);
  header.writeUInt16LE(frameBytes, 32);
  header.writeUInt16LE(16, 34);
  header.write("data", 36);
  header.writeUInt32LE(frames * frameBytes, 40);
  return header;
}

/** Appends frames `from` to `to` of the channels; full scale below zero is -32768. */
export async function appendPcm16(
  file: FileHandle,
  channels: Float32Array[],
  from: number,
  to: number,
) {
  for (let at = from; at < to; at += BLOCK_FRAMES) {
    const frames = Math.min(BLOCK_FRAMES, to - at);
    const samples = new Int16Array(frames * channels.length);
    for (const [channel, plane] of channels.entries()) {
      for (let k = 0; k < frames; k++) {
        const sample = Math.min(1, Math.max(-1, plane[at + k] ?? 0));
        samples[k * channels.length + channel] = Math.round(sample * (sample < 0 ? 32768 : 32767));
      }
    }
    await file.writeFile(new Uint8Array(samples.buffer));
  }
}
