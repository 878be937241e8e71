import { readFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { breather } from "../breather.ts";
import { type StretchInput, stretchedFrames } from "./stretch.ts";

/** How many frames one step makes. */
const QUANTUM = 128;
const TONALITY_HZ = 8000;
/** The package's text goes on with what only a browser can run. */
const BROWSER_PART = "function registerWorkletProcessor";

type Stretcher = {
  HEAP8: Int8Array;
  _main(): void;
  _presetDefault(channels: number, sampleRate: number): void;
  _inputLatency(): number;
  _outputLatency(): number;
  /** Gives the address of the input buffers, which the output buffers follow. */
  _setBuffers(channels: number, frames: number): number;
  _setTransposeSemitones(semitones: number, tonalityLimit: number): void;
  _setFormantSemitones(semitones: number, isCompensated: boolean): void;
  _setFormantBase(frequency: number): void;
  _seek(frames: number, rate: number): void;
  _process(inputFrames: number, outputFrames: number): void;
};

let factory: Promise<() => Promise<Stretcher>> | undefined;

/** A fresh Signalsmith Stretch. */
export async function loadStretchWasm(): Promise<Stretcher> {
  factory ??= prepare();
  const make = await factory;
  const stretcher = await make();
  stretcher._main();
  return stretcher;
}

async function prepare() {
  const text = await readFile(fileURLToPath(import.meta.resolve("signalsmith-stretch")), "utf8");
  const end = text.indexOf(BROWSER_PART);
  if (end < 0) throw new Error("signalsmith-stretch changed its layout");
  return new Function(`${text.slice(0, end)}\nreturn SignalsmithStretch;`)();
}

/** Changes the speed and keeps the pitch, in this process. */
export async function stretchWithWasm(
  load: () => Promise<Stretcher>,
  { channels, sampleRate, rate }: StretchInput,
  signal?: AbortSignal,
): Promise<Float32Array[]> {
  const frames = channels[0]?.length ?? 0;
  const out = channels.map(() => new Float32Array(stretchedFrames(frames, rate)));
  const length = out[0]?.length ?? 0;
  if (length === 0) return out;

  const stretcher = await load();
  stretcher._presetDefault(channels.length, sampleRate);
  const inputLatency = stretcher._inputLatency();
  const outputLatency = stretcher._outputLatency();
  const held = inputLatency + outputLatency;
  const buffers = stretcher._setBuffers(channels.length, held);
  const bufferAt = (index: number) =>
    new Float32Array(stretcher.HEAP8.buffer as ArrayBuffer, buffers + 4 * held * index, held);
  const breathe = breather(signal);

  // It begins softly: with that in the sound, a line would lose its first consonant.
  const warmUp = QUANTUM * Math.ceil(outputLatency / QUANTUM);
  for (let at = -warmUp; at < length; at += QUANTUM) {
    stretcher._setTransposeSemitones(0, TONALITY_HZ / sampleRate);
    stretcher._setFormantSemitones(0, false);
    stretcher._setFormantBase(0);
    // Each step is given just the input that belongs to it, so that no error adds up.
    const end = Math.round((at + outputLatency) * rate + inputLatency);
    for (const [channel, plane] of channels.entries()) {
      const buffer = bufferAt(channel);
      const from = end - held;
      buffer.fill(0);
      buffer.set(plane.subarray(Math.max(0, from), Math.max(0, end)), Math.max(0, -from));
    }
    stretcher._seek(held, rate);
    stretcher._process(0, QUANTUM);
    if (at < 0) continue;
    for (const [channel, plane] of out.entries()) {
      const made = bufferAt(channels.length + channel);
      plane.set(made.subarray(0, Math.min(QUANTUM, length - at)), at);
    }
    await breathe();
  }
  return out;
}
