import { rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { nameWithEnd } from "../../platform/files/file-names.ts";
import { move } from "../../platform/files/move.ts";
import { readUnchanged } from "../../storage/media/read-unchanged.ts";
import { checkEnd, framesEvery } from "../runtime/films/frames.ts";
import { sharedColours } from "../runtime/films/implied-matrix.ts";
import { probeVideo } from "../runtime/films/probe-video.ts";
import { even, framesIn, videoRate } from "../runtime/films/video-rate.ts";
import { fitLongEdge } from "../runtime/picture-size.ts";
import { pointShapeOf } from "./quality/coding.ts";

/** For jobs that make a stretch of a film anew, frame by frame. */

const CUTOUT_LONG_EDGE = 1920;

type Stretch = { path: string; from: number; to: number };
export type MadeFilm = {
  out: string;
  width: number;
  height: number;
  fps: number;
  frames: number;
  durationSec: number;
};
export type NewFilm = Awaited<ReturnType<typeof planNewFilm>>;

/** How many frames there will be, how large, and what is needed to read them. */
export async function planNewFilm(ffprobe: string, stretch: Stretch, signal: AbortSignal) {
  const { path } = stretch;
  const [video, colours] = await Promise.all([
    probeVideo(ffprobe, path, signal),
    sharedColours(ffprobe, path, signal),
  ]);
  if (!video || !(video.duration > 0)) throw new Error("the video could not be read");
  const { duration } = video;
  const [fps, pointShape] = await Promise.all([
    videoRate(ffprobe, path),
    pointShapeOf(ffprobe, path, video.width, signal),
  ]);
  const from = Math.min(duration, Math.max(0, stretch.from));
  const to = Math.min(duration, stretch.to);
  const count = framesIn(to - from, fps);
  const fitted = fitLongEdge(video, CUTOUT_LONG_EDGE);
  const size = { width: even(fitted.width), height: even(fitted.height) };
  return { path, from, fps, count, ...size, pointShape, duration, ...colours };
}

/** Gives each frame of the plan, taken in the middle of its time. */
export async function sourceFrames(
  ffmpeg: string,
  { path, from, fps, count, width, height, duration, matrix }: NewFilm,
  take: (at: number, rgba: Uint8Array) => Promise<unknown>,
  signal: AbortSignal,
  spare?: Uint8Array[],
) {
  const start = from + 0.5 / fps;
  const shape = { width, height };
  const options = { duration, matrix, signal, spare };
  const taken = await framesEvery(ffmpeg, path, start, 1 / fps, count, shape, take, options);
  checkEnd(path, taken, count);
  if (taken === 0) throw new Error("no frame of the video could be read");
}

/** Lets a file get its name when it is whole, and made of a film that stayed the same meanwhile. */
export async function writeBeside(
  { path, out }: { path: string; out: string },
  write: (part: string) => Promise<unknown>,
  signal: AbortSignal,
) {
  const part = join(dirname(out), nameWithEnd(basename(out), ".part"));
  try {
    await readUnchanged([{ path }], () => write(part));
    signal.throwIfAborted();
    await move(part, out);
  } catch (error) {
    await rm(part, { force: true }).catch(() => {});
    signal.throwIfAborted(); // a program that was stopped only says that it failed
    throw error;
  }
}
