import { readFile } from "node:fs/promises";
import { WAV_HEADER_BYTES } from "../src/models/runtime/sound/wav.ts";
import { pcm16ToFloat } from "../src/models/runtime/sound/wav-writer.ts";

/** Each channel of a WAV file that the studio wrote. */
export async function soundOf(path: string): Promise<Float32Array[]> {
  const file = await readFile(path);
  if (file.readUInt32LE(40) !== file.length - WAV_HEADER_BYTES) {
    throw new Error("the header tells another length");
  }
  const channels = file.readUInt16LE(22);
  const samples = pcm16ToFloat(file.subarray(WAV_HEADER_BYTES));
  return Array.from({ length: channels }, (_, channel) =>
    samples.filter((_, at) => at % channels === channel),
  );
}

/** How loud some samples are, in dB of full scale. */
export function decibels(samples: Float32Array): number {
  const power = samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length;
  return 10 * Math.log10(power);
}

/** The level between two times. */
export const levelAt = (samples: Float32Array, rate: number, fromSec: number, toSec: number) =>
  decibels(samples.subarray(Math.round(fromSec * rate), Math.round(toSec * rate)));

/** When a sound begins to be louder than a share of full scale, in seconds. */
export const beginOf = (samples: Float32Array, rate: number, share = 0.05) =>
  samples.findIndex((sample) => Math.abs(sample) > share) / rate;
