import { roundedTo } from "../../models/runtime/rounded.ts";

/** Has ffmpeg tell of each picture that differs much from the one a sixth of a second before it. */
export const SHOT_FILTER = "fps=6,scale=192:-2,select='gt(scene,0.32)',showinfo";

const SHOWN = /showinfo[^\]]*\]\s*n:\s*\d+\s+pts:\s*-?\d+\s+pts_time:(-?[\d.]+)/g;

const hundredths = roundedTo(2);

/** The moments in seconds that ffmpeg tells under `SHOT_FILTER`. */
export function parseShotChanges(log: string, offset = 0): number[] {
  return Array.from(log.matchAll(SHOWN), ([, at]) => hundredths(Number(at) + offset));
}
