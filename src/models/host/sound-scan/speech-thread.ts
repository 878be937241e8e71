/*
 * Answers each part of a long sound with its speech frames, less those of the warm-up: 240000
 * samples are 500 frames.
 */
import { parentPort } from "node:worker_threads";
import type { SpeechPart } from "./long-speech.ts";
import { FRAME_SAMPLES, speechActivityReader } from "./speech-activity.ts";

parentPort?.on("message", async ({ mono, first, warmUp }: SpeechPart) => {
  const reader = await speechActivityReader(first);
  reader.push(mono);
  parentPort?.postMessage(reader.finish().frames.slice(warmUp / FRAME_SAMPLES));
});
