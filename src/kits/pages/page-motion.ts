/*
 * Checks a request for motion measurements and carries it out on an opened page. The request in
 * seconds becomes a window of whole frames, which are drawn in order into one analysis. The first
 * frame is then drawn once more and compared with its earlier self, which shows whether a picture
 * depends on what was drawn before it.
 */
import { asRecord } from "../../agents/runtimes/loosely.ts";
import { num, obj } from "../../studio/tool-schemas/builders.ts";
import type { MotionWindow } from "../motion/film-motion.ts";
import { MotionAnalysis } from "../motion/motion-analysis.ts";
import { measuredPart, parseRegion, regionSchema } from "../motion/motion-region.ts";
import type { OpenedPage } from "./open-page.ts";

const PAGE_LIMIT = 120;
const USUAL_FPS = 30;
/** By so much the colours of a pixel differ together when a time is drawn anew otherwise. */
const OTHER_COLOURS = 24;
/**
 * Of 10,000 pixels, more than 20 must differ to count as a mismatch.
 */
const OTHER_SHARE = 0.002;

export const pageMotionSchema = obj(
  {
    from: num(undefined, { min: 0 }),
    duration: { type: "number", exclusiveMinimum: 0 },
    fps: { type: "number", minimum: 1, maximum: 60, default: USUAL_FPS },
    region: regionSchema,
  },
  ["from", "duration"],
  "Motion statistics over 2–120 consecutive frames in page seconds. seek.mismatch indicates a different picture on return to the start of the interval.",
);

/** The frames that a call wants measured, if it does. They begin at a whole one. */
export function pageMotion(value: unknown): MotionWindow | undefined {
  if (value === undefined) return undefined;
  const { from, duration, fps = USUAL_FPS, region } = asRecord(value) as Record<string, number>;
  const numbers = [from, duration, fps];
  // One value that isn't a finite number, a text such as "1" included, brings in the defaults -1,
  // 0 and 0, which the check below refuses.
  const [start = -1, length = 0, rate = 0] = numbers.every(Number.isFinite) ? numbers : [];
  // A start of 1.02 s at 30 fps is 30.6 frames, so the window begins at frame 31.
  const first = Math.round(start * rate);
  const isUsable = start >= 0 && length > 0 && rate >= 1 && rate <= 60;
  if (!isUsable || !Number.isSafeInteger(first + PAGE_LIMIT)) {
    throw new Error(
      "motion needs a non-negative from and positive duration in seconds, and fps between 1 and 60",
    );
  }
  const frames = Math.round(length * rate);
  // The rounded count is what matters: 4.01 s at 30 fps is 120 frames and passes, 4.02 s is 121
  // and doesn't.
  if (frames < 2 || frames > PAGE_LIMIT) {
    throw new Error("motion must span 2–120 frames at the output fps. Adjust duration.");
  }
  const part = parseRegion(region);
  return { from: first / rate, frames, fps: rate, ...(part && { region: part }) };
}

/** Measures how a page moves, and whether it draws the same again when it goes back. */
export async function scanPageMotion(
  page: OpenedPage,
  { from, frames, fps, region }: MotionWindow,
  signal: AbortSignal,
) {
  const { default: sharp } = await import("sharp"); // large, and seldom needed
  const { crop, shape } = measuredPart(page, region);
  // Rounding brings back the whole frame number, which dividing by the rate may have blurred.
  const first = Math.round(from * fps);
  // Gives four bytes a pixel, alpha included, which is the step that shareOfOthers walks in.
  const draw = async (frame: number) => {
    signal.throwIfAborted();
    const { x: left, y: top, width, height } = crop;
    return sharp(await page.capture((first + frame) / fps))
      .extract({ left, top, width, height })
      .resize(shape.width, shape.height, { fit: "fill" })
      .ensureAlpha()
      .raw()
      .toBuffer();
  };
  const analysis = new MotionAnalysis({ ...shape, fps, from });
  const begin = await draw(0);
  analysis.push(begin);
  for (let frame = 1; frame < frames; frame++) analysis.push(await draw(frame));
  // The page now stands at the last frame, so this is a real jump back.
  const changedRatio = shareOfOthers(begin, await draw(0));
  return {
    ...analysis.finish(),
    ...(region && { region }),
    seek: { at: from, changedRatio, mismatch: changedRatio > OTHER_SHARE },
  };
}

function shareOfOthers(one: Uint8Array, other: Uint8Array): number {
  let count = 0;
  const off = (at: number) => Math.abs((one[at] as number) - (other[at] as number));
  for (let at = 0; at < one.length; at += 4) {
    // Alpha is left out. Three colours off by 8 each make 24, which still counts as the same.
    if (off(at) + off(at + 1) + off(at + 2) > OTHER_COLOURS) count++;
  }
  return count / (one.length / 4);
}
