import { parentPort } from "node:worker_threads";
import type { Cleaning } from "./denoise-model.ts";
import type { FromThread, ToThread } from "./threaded-enhancer.ts";
import { VoiceEnhancer } from "./voice-enhancer.ts";

/** One voice's spectra in a thread: they hold up whoever works them out. All goes in its order. */

const port = parentPort;
const tell = (told: FromThread, ...arrays: Float32Array[]) =>
  port?.postMessage(told, arrays.map(({ buffer }) => buffer) as ArrayBuffer[]);

const waiting: ((cleaning: Cleaning) => void)[] = [];
const enhancer = new VoiceEnhancer((erb, spec, frames) => {
  tell({ features: [erb, spec, frames] }, erb, spec);
  return new Promise((resolve) => waiting.push(resolve));
});

port?.on("message", async (asked: ToThread) => {
  if ("cleaning" in asked) {
    waiting.shift()?.(asked.cleaning);
  } else {
    const cleaned = await enhancer.enhanceCore(asked.samples);
    tell({ cleaned }, cleaned);
  }
});
