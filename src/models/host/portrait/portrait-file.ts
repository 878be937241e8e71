import { rename, rm } from "node:fs/promises";
import { withinPatience } from "../../../platform/within-patience.ts";
import { framePipe } from "../../runtime/frame-pipe.ts";
import { checkEnd, framesEvery } from "../../runtime/frames.ts";
import { fitLongEdge } from "../../runtime/picture-size.ts";
import {
  normalizePortrait,
  type PortraitReading,
  portraitWantsFace,
} from "../../runtime/portrait/look.ts";
import { probeVideo } from "../../runtime/probe-video.ts";
import { thousandths } from "../../runtime/rounded.ts";
import { even, videoRate } from "../../runtime/video-rate.ts";
import { FrameDrawers } from "./frame-drawers.ts";
import { portraitEncodeArgs } from "./portrait-coding.ts";

const LONG_EDGE = 1920;

export type PortraitJob = {
  path: string;
  /** The MP4 to make. */
  out: string;
  /** The stretch, in seconds of the source. */
  from: number;
  to: number;
  /** The film with the look, or in grey how near everything in it is. */
  output: "video" | "depth";
  look?: unknown;
};

export type PortraitFilm = {
  out: string;
  width: number;
  height: number;
  fps: number;
  frames: number;
  durationSec: number;
  /** The number of frames with a face. */
  facesSeen: number;
};

type Tools = {
  ffmpeg: string;
  ffprobe: string;
  read(
    rgba: Uint8Array,
    width: number,
    height: number,
    wantsFace: boolean,
  ): Promise<PortraitReading | null>;
};

/** Makes a copy of a stretch of a film with a portrait look, or a film of its depth. */
export async function portraitFile(
  { ffmpeg, ffprobe, read }: Tools,
  job: PortraitJob,
  progress: (fraction: number) => void,
  signal: AbortSignal,
): Promise<PortraitFilm> {
  const { path, out } = job;
  const look = job.output === "video" ? normalizePortrait(job.look) : null;
  if (job.output === "video" && !look) throw new Error("no portrait effect is on");
  const video = await probeVideo(ffprobe, path, signal);
  if (!video || !(video.duration > 0)) throw new Error("the video could not be read");
  const { duration } = video;
  const fps = await videoRate(ffprobe, path);
  const from = Math.min(duration, Math.max(0, job.from));
  const to = Math.min(job.to, duration);
  const count = Math.max(1, Math.floor((to - from) * fps + 1e-6));
  const fitted = fitLongEdge(video, LONG_EDGE);
  const size = { width: even(fitted.width), height: even(fitted.height) };

  const part = `${out}.part`;
  const source = look && { path, from };
  const film = { ...size, fps, frames: count, source, part };
  const encoder = framePipe(ffmpeg, portraitEncodeArgs(film, process.platform));
  await using drawers = new FrameDrawers(size);
  try {
    let frames = 0;
    let facesSeen = 0;
    const writeNext = async () => {
      signal.throwIfAborted();
      await encoder.write(await drawers.next());
      progress(++frames / count);
    };
    const take = async (_: number, rgba: Uint8Array) => {
      signal.throwIfAborted();
      const wantsFace = look !== null && portraitWantsFace(look);
      const reading = await read(rgba, size.width, size.height, wantsFace);
      if (!reading) throw new Error("the portrait models are not installed");
      if (reading.face) facesSeen++;
      drawers.add({ ...size, reading, shown: look && { rgba: new Uint8Array(rgba), look } });
      if (drawers.isFull) await writeNext();
    };
    const start = from + 0.5 / fps;
    const options = { duration, signal };
    const taken = await framesEvery(ffmpeg, path, start, 1 / fps, count, size, take, options);
    checkEnd(path, taken, count);
    while (!drawers.isEmpty) await writeNext();
    if (frames === 0) throw new Error("no frame of the video could be read");
    await withinPatience(encoder.finish(), { signal });
    signal.throwIfAborted();
    await rename(part, out);
    return { out, ...size, fps, frames, durationSec: thousandths(frames / fps), facesSeen };
  } catch (error) {
    await encoder.kill();
    await rm(part, { force: true }).catch(() => {});
    throw error;
  }
}
