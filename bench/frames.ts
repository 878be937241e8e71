/*
 * Times reading 100 frames at the start of an hour-long film, the same at its end, and an ffmpeg
 * command piped into cat, then returns the medians with two ratios. The second ratio shows whether
 * the place in the film matters: a reader that decoded everything before its start would be far
 * slower at the end.
 */
import { execFileSync } from "node:child_process";
import { framesEvery } from "../src/models/runtime/films/frames.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { mediansMs } from "../tests/medians.ts";

const SHAPE = { width: 1280, height: 720 };
const STEP_SEC = 0.1;
const FRAMES = 100;

/** Frames against the same program that nobody reads, and a film's end against its beginning. */
export default async function frames(): Promise<string[]> {
  await using media = await mediaFolder();
  const minute = await media.make(
    "minute.mp4",
    ...["-f", "lavfi", "-i", "testsrc2=s=1280x720:r=25:d=60", "-preset", "veryfast"],
  );
  // Looping 59 more times plays the minute 60 times.
  const hour = await media.make("hour.mp4", "-stream_loop", "59", "-i", minute, "-c", "copy");

  const read = (start: number) => async () => {
    let bytes = 0;
    const count = await framesEvery("ffmpeg", hour, start, STEP_SEC, FRAMES, SHAPE, (_, rgba) => {
      bytes += rgba.length;
    });
    // One frame may be missing, so 99 are enough; with fewer, a short read would pass for a fast
    // one.
    if (count < FRAMES - 1) throw new Error(`only ${count} frames of ${bytes} bytes came`);
  };
  const filters = "fps=fps=10:start_time=0:round=up,scale=1280:720:flags=bilinear";
  const output = `-fps_mode passthrough -frames:v ${FRAMES} -f rawvideo -pix_fmt rgba pipe:1`;
  const plainly = async () => {
    const command = `ffmpeg -v error -i "$0" -an -sn -vf ${filters} ${output} | cat > /dev/null`;
    execFileSync("sh", ["-c", command, hour]);
  };
  // 100 steps of 0.1 s are ten seconds, so 3590 begins the last ten of the 3600.
  const [first = 0, last = 0, plain = 0] = await mediansMs(7, read(0), read(3590), plainly);
  return [
    `the first ten seconds of an hour: ${first.toFixed(0)} ms, ffmpeg into cat ${plain.toFixed(0)} ms`,
    `ratio: ${(first / plain).toFixed(2)} (at most 1.5)`,
    `the last ten seconds: ${last.toFixed(0)} ms`,
    `ratio to the first: ${(last / first).toFixed(2)} (at most 1.5)`,
  ];
}
