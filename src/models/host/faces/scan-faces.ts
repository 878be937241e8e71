/*
 * Finds the faces in evenly spaced frames of a film, or in a single picture, and joins them into
 * tracks. Each frame goes through `faceSightings` into one `FaceTracker`, whose tracks are
 * collected by `finish` after the last frame. Progress stays below 1 until the whole scan has
 * succeeded.
 */
import { checkEnd, framesEvery } from "../../runtime/films/frames.ts";
import { probeVideo } from "../../runtime/films/probe-video.ts";
import { readStill } from "../../runtime/films/still-picture.ts";
import { fitLongEdge } from "../../runtime/picture-size.ts";
import { thousandths } from "../../runtime/rounded.ts";
import { faceSightings, type IdentityTools } from "./face-sightings.ts";
import { type FaceTrack, FaceTracker } from "./face-tracker.ts";
import { PEOPLE_FACE_LONG_EDGE } from "./scan-people.ts";

export type FaceScan = {
  /** 0 for a picture. */
  durationSec: number;
  /** How far the frames are apart that were read. */
  stepSec: number;
  frames: number;
  tracks: FaceTrack[];
};
type Tools = IdentityTools & { ffmpeg: string; ffprobe: string };
type Progress = (fraction: number) => void;

const STEP_SEC = 0.5;
/**
 * Films of more than 30 minutes get a wider step instead of more frames: two hours are read every
 * 2 seconds.
 */
const MAX_FRAMES = 3600;
/**
 * One missed frame leaves sightings 2 steps apart, which still joins them; two missed frames make
 * 3 steps and end the track.
 */
const GAP_STEPS = 2.5;
const ALMOST_DONE = 0.99;

/** Follows the faces of a film, or finds those of a picture; null where there is nothing to see. */
export async function scanFaces(
  tools: Tools,
  path: string,
  still: boolean,
  progress: Progress,
  signal: AbortSignal,
): Promise<FaceScan | null> {
  const scan = await (still ? scanPicture(tools, path) : scanFilm(tools, path, progress, signal));
  if (scan) progress(1);
  return scan;
}

async function scanPicture(tools: Tools, path: string): Promise<FaceScan | null> {
  const picture = await readStill(tools.ffmpeg, tools.ffprobe, path, PEOPLE_FACE_LONG_EDGE);
  if (!picture) return null;
  const tracker = new FaceTracker(0);
  tracker.add(0, await faceSightings(picture, tools));
  return { durationSec: 0, stepSec: STEP_SEC, frames: 1, tracks: tracker.finish() };
}

async function scanFilm(
  tools: Tools,
  path: string,
  progress: Progress,
  signal: AbortSignal,
): Promise<FaceScan | null> {
  const video = await probeVideo(tools.ffprobe, path, signal);
  if (!video) return null;
  const { duration } = video;
  const step = Math.max(STEP_SEC, duration / MAX_FRAMES);
  // A film shorter than one step still gets one frame.
  const count = Math.max(1, Math.floor(duration / step));
  const shape = fitLongEdge(video, PEOPLE_FACE_LONG_EDGE);
  const tracker = new FaceTracker(GAP_STEPS * step);
  let frames = 0;
  async function take(at: number, data: Uint8Array) {
    // `at` counts frames, so it becomes seconds by way of the step.
    tracker.add(thousandths(at * step), await faceSightings({ ...shape, data }, tools));
    frames++;
    progress(Math.min(ALMOST_DONE, (at + 1) / count));
  }
  await framesEvery(tools.ffmpeg, path, 0, step, count, shape, take, { duration, signal });
  // Comes before the test for no frames, so that a failure here isn't passed off as a film with
  // nothing to see.
  checkEnd(path, frames, count);
  if (frames === 0) return null;
  return { durationSec: duration, stepSec: step, frames, tracks: tracker.finish() };
}
