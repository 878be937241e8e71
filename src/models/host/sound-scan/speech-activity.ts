import type { SpeechActivity, SpeechFrame } from "../../../core/answers/scans.ts";

/** The build that works outside browsers and hears no voices in noise; it comes without types. */
const LIBRARY: string = "@jitsi/rnnoise-wasm/dist/rnnoise-sync.js";

/** What speech is looked for in, mono. */
export const SPEECH_ACTIVITY_RATE = 48_000;
export const FRAME_SAMPLES = 480;
const FULL_SCALE = 32_767;

type RnNoise = {
  HEAPF32: Float32Array;
  _malloc(bytes: number): number;
  _free(address: number): void;
  _rnnoise_create(): number;
  _rnnoise_destroy(state: number): void;
  _rnnoise_process_frame(state: number, output: number, input: number): number;
};

let loading: Promise<RnNoise> | undefined;

/** Says of every 10 ms of a sound how likely somebody speaks there. Its times begin at a sample. */
export async function speechActivityReader(firstSample = 0) {
  loading ??= loadRnNoise();
  const library = await loading;
  const state = library._rnnoise_create();
  const input = library._malloc(4 * FRAME_SAMPLES);
  const output = library._malloc(4 * FRAME_SAMPLES);
  const frames: SpeechFrame[] = [];
  let samples = firstSample;
  let filled = 0;
  let squares = 0;
  let isFinished = false;

  function endFrame() {
    const first = input / 4;
    library.HEAPF32.fill(0, first + filled, first + FRAME_SAMPLES);
    frames.push({
      fromSec: (samples - filled) / SPEECH_ACTIVITY_RATE,
      toSec: samples / SPEECH_ACTIVITY_RATE,
      voiceProbability: library._rnnoise_process_frame(state, output, input),
      rms: Math.sqrt(squares / filled),
    });
    filled = 0;
    squares = 0;
  }

  /** Frees the library's memory: nothing can be pushed any more. */
  function finish(): SpeechActivity {
    if (!isFinished) {
      if (filled > 0) endFrame();
      for (const address of [input, output]) library._free(address);
      library._rnnoise_destroy(state);
      isFinished = true;
    }
    return { durationSec: (samples - firstSample) / SPEECH_ACTIVITY_RATE, frames };
  }

  return {
    push(mono: Float32Array) {
      for (const sample of mono) {
        library.HEAPF32[input / 4 + filled] = sample * FULL_SCALE;
        squares += sample * sample;
        filled++;
        samples++;
        if (filled === FRAME_SAMPLES) endFrame();
      }
    },
    finish,
    [Symbol.dispose]: finish,
  };
}

async function loadRnNoise(): Promise<RnNoise> {
  const { default: create } = await import(LIBRARY);
  return create().ready;
}
