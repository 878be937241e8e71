/*
 * Times the lane's voice cleaning on five minutes of generated noise against ffmpeg's `afftdn` on
 * the same file, and returns both medians with their ratio. The denoise graphs are written before
 * the lane starts, because the lane is given their folder.
 */
import { run } from "../src/platform/run.ts";
import { startLane } from "../tests/lanes.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { mediansMs } from "../tests/medians.ts";
import { writeDenoiseGraphs } from "../tests/sound-graphs.ts";

/** A voice that a model leaves as it is, against ffmpeg's own filter for noise on the same file. */
export default async function cleanVoice(): Promise<string[]> {
  await using media = await mediaFolder();
  const denoiseDir = await writeDenoiseGraphs(media.path("dfn3"), 1);
  await using lane = startLane({ denoiseDir });
  const noise = ["-f", "lavfi", "-i", "anoisesrc=r=48000:d=300:a=0.3:seed=1"];
  const path = await media.make("voice.wav", ...noise, "-ac", "2");
  const job = { path, strength: 1, wet: null, wetOut: null, mixOut: media.path("ours.wav") };
  // `-y` lets ffmpeg overwrite the output of the round before, which it would otherwise refuse.
  const plain = ["-y", "-v", "error", "-i", path, "-af", "afftdn", media.path("plain.wav")];
  const [ours = 0, theirs = 0] = await mediansMs(
    7,
    () => lane.cleanVoice(job),
    () => run("ffmpeg", plain, AbortSignal.timeout(120_000)),
  );
  return [
    `five minutes of a voice: ${ours.toFixed(0)} ms, ffmpeg's afftdn ${theirs.toFixed(0)} ms`,
    `ratio: ${(ours / theirs).toFixed(2)} (at most 2)`,
  ];
}
