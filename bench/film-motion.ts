/*
 * Times scanVideoMotion over a whole test film and a bare ffmpeg decoding of the same file, then
 * returns both medians with their ratio. The same constants shape the film that is made and the
 * window that is scanned, so the two stay in step.
 */
import { scanVideoMotion } from "../src/kits/motion/film-motion.ts";
import { run } from "../src/platform/run.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { mediansMs } from "../tests/medians.ts";

const SECONDS = 60;
const FPS = 30;
const ROUNDS = 5;
const SIZE = { width: 1280, height: 720 };

/** How a minute of film moves, against the same program decoding the same frames for nobody. */
export default async function measureMotion(): Promise<string[]> {
  await using media = await mediaFolder();
  const source = `testsrc2=s=${SIZE.width}x${SIZE.height}:r=${FPS}:d=${SECONDS}`;
  const path = await media.make(
    "film.mp4",
    "-f",
    "lavfi",
    "-i",
    source,
    "-preset",
    "ultrafast",
    "-pix_fmt",
    "yuv420p",
  );
  const { signal } = new AbortController();
  // 60 s at 30 fps are 1800 frames, the film from its first to its last.
  const window = { from: 0, frames: SECONDS * FPS, fps: FPS };
  const args = ["-v", "error", "-i", path, "-map", "0:v:0", "-vf", "scale=160:90:flags=area"];
  // The null output drops each frame after it is scaled and converted to rgba, so no time goes
  // into a reader.
  const unread = ["-fps_mode", "passthrough", "-pix_fmt", "rgba", "-f", "null", "-"];
  const [motionMs = 0, aloneMs = 0] = await mediansMs(
    ROUNDS,
    () => scanVideoMotion({ ffmpeg: "ffmpeg", path, size: SIZE }, window, signal),
    () => run("ffmpeg", [...args, ...unread], signal),
  );
  return [
    `the motion of a minute of film: ${motionMs.toFixed(0)} ms, its decoding alone: ${aloneMs.toFixed(0)} ms`,
    `ratio: ${(motionMs / aloneMs).toFixed(2)} (at most 1.2)`,
  ];
}
