import { checkEnd, framesEvery } from "../../runtime/films/frames.ts";
import { probeVideo } from "../../runtime/films/probe-video.ts";
import { videoRate } from "../../runtime/films/video-rate.ts";
import { fitLongEdge } from "../../runtime/picture-size.ts";
import { PORTRAIT_FRAME_LONG, type PortraitFace } from "../../runtime/portrait/look.ts";
import { type PortraitModel, readInTurn } from "../../runtime/portrait/portrait-model.ts";
import { encodeChunk } from "./portrait-chunk.ts";
import { encodeReading } from "./portrait-reading.ts";

export type PortraitTools = { ffmpeg: string; ffprobe: string; read: PortraitModel["read"] };

export const PORTRAIT_CHUNK_SEC = 10;

/** Ten seconds of a film from `base` on, and the face in the frame before, if that is known. */
type Part = { path: string; base: number; before: PortraitFace | null };

/**
 * Reads each frame of a part of a film, and gives the file of it; null where there is no film. Before
 * each frame it waits for its turn.
 */
export async function readAhead(
  { ffmpeg, ffprobe, read }: PortraitTools,
  { path, base, before }: Part,
  turn: () => Promise<void>,
): Promise<Buffer | null> {
  const video = await probeVideo(ffprobe, path);
  if (!video || base >= video.duration) return null;
  const { duration } = video;
  const fps = await videoRate(ffprobe, path);
  const seconds = Math.min(duration, base + PORTRAIT_CHUNK_SEC) - base;
  const count = Math.max(1, Math.ceil(seconds * fps - 0.000001));
  const shape = fitLongEdge(video, PORTRAIT_FRAME_LONG, 1);
  const readings: Promise<Buffer>[] = [];
  const readNext = readInTurn(read, before);
  async function take(_frame: number, rgba: Uint8Array) {
    await turn();
    const reading = await readNext(rgba, shape.width, shape.height, true);
    if (!reading) throw new Error("the portrait models are not installed");
    const last = readings.at(-1);
    readings.push(encodeReading(reading)); // while the model reads the next frame
    await last;
  }
  await framesEvery(ffmpeg, path, base + 0.5 / fps, 1 / fps, count, shape, take, { duration });
  checkEnd(path, readings.length, count);
  return readings.length > 0 ? encodeChunk(fps, base, await Promise.all(readings)) : null;
}
