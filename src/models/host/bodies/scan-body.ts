/*
 * Runs a body model over a still picture or a stretch of film and packs its findings into one
 * chunk. Both paths go through `read`, which gives every call the same `tracking` object and
 * writes the values at a place computed from the frame number. A still fills a chunk of one frame.
 * A film gets a chunk for the wanted count up front, `take` fills it as frames arrive, and it is
 * cut if fewer came.
 */
import {
  type BodyScanChunk,
  cutChunk,
  emptyChunk,
  HAND_VALUES,
  MAX_HANDS,
  POSE_VALUES,
  putValues,
} from "../../body-scan-chunk.ts";
import type { BodyModel, BodyTracking } from "../../runtime/bodies/body-model.ts";
import { checkEnd, framesEvery } from "../../runtime/films/frames.ts";
import { probeVideo } from "../../runtime/films/probe-video.ts";
import { readStill } from "../../runtime/films/still-picture.ts";
import { fitLongEdge, type Picture } from "../../runtime/picture-size.ts";

export type BodyJob = {
  /** In seconds. */
  from: number;
  step: number;
  /** How many frames. */
  count: number;
  /** It is a picture, not a film. */
  still?: boolean;
};
type Tools = { ffmpeg: string; ffprobe: string; body: BodyModel };

const BODY_LONG_EDGE = 960;
const ALMOST_DONE = 0.99;

/** Follows the body and the hands through a stretch of a film; null where there is no picture. */
export async function scanBody(
  { ffmpeg, ffprobe, body }: Tools,
  path: string,
  { from, step, count: wanted, still }: BodyJob,
  progress: (fraction: number) => void,
  signal: AbortSignal,
): Promise<BodyScanChunk | null> {
  const tracking: BodyTracking = { hands: [], pose: null };
  const read = async (chunk: BodyScanChunk, frame: number, picture: Picture) => {
    const { hands, pose } = await body.read(picture, tracking, MAX_HANDS);
    if (pose) putValues(chunk.pose, frame * POSE_VALUES, pose.points);
    for (const { slot, points, right, presence } of hands) {
      // Ordered by frame, then by slot: slot 1 of frame 3 begins after 3 * MAX_HANDS + 1 blocks of
      // HAND_VALUES. A slot that the model does not report is left as `emptyChunk` made it.
      const at = (frame * MAX_HANDS + slot) * HAND_VALUES;
      putValues(chunk.hands, at, [...points, right, presence]);
    }
  };

  if (still) {
    const picture = await readStill(ffmpeg, ffprobe, path, BODY_LONG_EDGE);
    if (!picture) return null;
    const { width, height } = picture;
    const chunk = emptyChunk({ from, step, count: 1, width, height });
    await read(chunk, 0, picture);
    return chunk;
  }
  const video = await probeVideo(ffprobe, path, signal);
  if (!video) return null;
  const shape = fitLongEdge(video, BODY_LONG_EDGE);
  // At least one frame, so that the progress below never divides by zero.
  const count = Math.max(1, wanted);
  const chunk = emptyChunk({ from, step, count, ...shape });
  let frames = 0;
  async function take(frame: number, data: Uint8Array) {
    await read(chunk, frame, { ...shape, data });
    frames = frame + 1;
    // Stays at 0.99 even after the last frame, as the end check and the cut are still to come.
    progress(Math.min(ALMOST_DONE, frames / count));
  }
  const options = { duration: video.duration, signal };
  await framesEvery(ffmpeg, path, from, step, count, shape, take, options);
  checkEnd(path, frames, count);
  if (frames === 0) return null;
  return frames < count ? cutChunk(chunk, frames) : chunk;
}
