/*
 * Separates 3 and then 30 minutes of noise, each in a lane of its own, and compares the peak
 * memory of their workers. A ratio near 1 means that memory does not grow with the length.
 */
import { readFile } from "node:fs/promises";
import { startLane } from "../tests/lanes.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { writeSeparationGraph } from "../tests/sound-graphs.ts";

/** The most memory that a worker ever has while it separates a long sound, against a short one. */
export default async function separationMemory(): Promise<string[]> {
  await using media = await mediaFolder();
  const separationModel = media.path("voice.onnx");
  await writeSeparationGraph(separationModel, [50]);

  async function peakMib(minutes: number) {
    // VmHWM never falls while a process lives, so a shared worker would carry one length's peak
    // into the other.
    await using lane = startLane({ separationModel });
    const noise = `anoisesrc=r=44100:d=${minutes * 60}:a=0.3:seed=1`;
    const path = await media.make(`${minutes}.wav`, "-f", "lavfi", "-i", noise);
    const [voiceOut, backgroundOut] = [media.path("voice.wav"), media.path("background.wav")];
    await lane.separateVoice({ path, voiceOut, backgroundOut });
    // Read after the separation but before the lane is disposed of, as the entry in /proc goes
    // with the process.
    const status = await readFile(`/proc/${(await lane.worker()).pid}/status`, "utf8");
    // The kernel gives kB: 512000 becomes 500 MiB. Without a match the result is NaN.
    return Number(/VmHWM:\s+(\d+)/.exec(status)?.[1]) / 1024;
  }
  const [short, long] = [await peakMib(3), await peakMib(30)];
  return [
    `3 minutes: ${short.toFixed(0)} MiB, 30 minutes: ${long.toFixed(0)} MiB`,
    `ratio: ${(long / short).toFixed(2)} (at most 1.2)`,
  ];
}
