/*
 * Hands the frames of a film at chosen times to a callback and gathers what it returns. The film
 * is probed first, because its shape fixes the frame size and its duration goes to the frame
 * reader, and the cleaned times decide which frames are asked for.
 */
import { fitLongEdge, type Picture } from "../picture-size.ts";
import { thousandths } from "../rounded.ts";
import { framesAt } from "./frames.ts";
import { pageColours } from "./page-colours.ts";
import { probeVideo } from "./probe-video.ts";

type Tools = { ffmpeg: string; ffprobe: string };

/** The times that can be read: each once, in order. */
export function stampsOf(times: readonly number[]): number[] {
  // NaN, infinite and negative times go first. Duplicates are dropped only after rounding, so
  // 1.0001 and 1.0002 become one stamp.
  const usable = times.filter((time) => Number.isFinite(time) && time >= 0);
  return [...new Set(usable.map(thousandths))].sort((a, b) => a - b);
}

/** Reads something in each of a film's frames at some times; null where there is none. */
export async function readFrames<Reading>(
  { ffmpeg, ffprobe }: Tools,
  path: string,
  times: readonly number[],
  longEdge: number,
  read: (time: number, frame: Picture) => Reading | Promise<Reading>,
  signal: AbortSignal,
): Promise<Reading[] | null> {
  const video = await probeVideo(ffprobe, path, signal);
  if (!video) return null;
  const shape = fitLongEdge(video, longEdge);
  const stamps = stampsOf(times);
  const readings: Reading[] = [];
  const take = async (at: number, data: Uint8Array) => {
    // `at` is a place in `stamps`, not in `times`, which may be unsorted or hold more entries.
    readings.push(await read(stamps[at] as number, { ...shape, data }));
  };
  const colours = await pageColours(ffprobe, path, signal);
  const options = { duration: video.duration, colours, signal };
  await framesAt(ffmpeg, path, stamps, shape, take, options);
  return readings.length > 0 ? readings : null;
}
