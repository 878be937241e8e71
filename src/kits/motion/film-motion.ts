import { consecutiveFrames } from "../../models/runtime/films/frames.ts";
import type { Size } from "../../models/runtime/picture-size.ts";
import { MotionAnalysis } from "./motion-analysis.ts";
import { measuredPart, type Region } from "./motion-region.ts";

/** Consecutive frames, from a time in seconds on. */
export type MotionWindow = { from: number; frames: number; fps: number; region?: Region };

/** Measures how a film moves. `size` is that of its picture. */
export async function scanVideoMotion(
  { ffmpeg, path, size }: { ffmpeg: string; path: string; size: Size },
  { from, frames, fps, region }: MotionWindow,
  signal: AbortSignal,
) {
  const { crop, shape } = measuredPart(size, region);
  const analysis = new MotionAnalysis({ ...shape, fps, from });
  const take = (frame: Uint8Array) => analysis.push(frame);
  // A film's time stamps are rounded, and its first frame may seem to lie just before its time.
  const start = Math.max(0, from - 1 / fps / 4);
  const read = await consecutiveFrames(ffmpeg, path, start, frames, crop, shape, take, signal);
  if (read === 0) throw new Error("No video frames decoded in this range.");
  return {
    ...analysis.finish(),
    ...(region && { region }),
    ...(read < frames && { incomplete: true, expectedFrames: frames }),
  };
}
