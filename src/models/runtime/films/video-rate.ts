import { thousandths } from "../rounded.ts";
import { probeStream } from "./probe-stream.ts";

const USUAL_RATE = 30;
const MAX_RATE = 60;

type Stream = { r_frame_rate?: string; avg_frame_rate?: string };

/** How many frames a second are made of a video: its own rate, at most 60. */
export async function videoRate(ffprobe: string, path: string): Promise<number> {
  const found = await probeStream<Stream>(ffprobe, path, "v:0");
  if (!found) throw new Error("the video could not be read");
  const { r_frame_rate = "", avg_frame_rate = "" } = found.stream;
  const rates = [r_frame_rate, avg_frame_rate].map(quotient);
  const rate = rates.find((value) => value > 1 && value <= 240) ?? USUAL_RATE;
  return Math.min(MAX_RATE, thousandths(rate));
}

/** A rate as it is written: 30000/1001. 0 for one that says nothing. */
export function quotient(rate: string): number {
  const [above, below] = rate.split("/").map(Number);
  return above && below ? above / below : 0;
}

/** How many frames a stretch has. Its length and rate are rounded, which mustn't cost the last one. */
export const framesIn = (seconds: number, fps: number) =>
  Math.max(1, Math.floor(seconds * fps * 1.000001 + 0.0001));

/** Encoders want even sides. */
export const even = (side: number) => Math.max(2, Math.round(side / 2) * 2);
