/*
 * Renders a stretch of a page into numbered picture files, all through one opened page. The frames
 * are captured, written and reported strictly one after the other, and the page is closed however
 * the run ends. Numbers count from the start of the film, so separate runs can fill one folder.
 */
import { join } from "node:path";
import { scoped } from "../../core/log.ts";
import { removeUnfinished } from "../../platform/files/unfinished.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import { openPage } from "./open-page.ts";

const QUALITY = 92;

export type FrameRun = {
  /** Seconds into the film, which count for the frames' numbers too. */
  from: number;
  duration: number;
  fps: number;
  /** The folder that gets them, which is there. */
  out: string;
  transparent: boolean;
};

type Progress = { report(fraction: number): void; signal: AbortSignal };

const log = scoped("render");

/**
 * A stretch under half a frame rounds to none: 0.04 s at 10 fps gives 0.
 */
export const framesIn = ({ duration, fps }: Pick<FrameRun, "duration" | "fps">) =>
  Math.round(duration * fps);

/** Draws a stretch of a page as files, each numbered by its place in the whole film. */
export async function renderFrames(
  url: string,
  { from, duration, fps, out, transparent }: FrameRun,
  { report, signal }: Progress,
) {
  const began = Date.now();
  const count = framesIn({ duration, fps });
  // From 30 s at 30 fps this is 900, so the first file is 00901 and shows the page at 900 / 30 =
  // 30 s.
  const first = Math.round(from * fps);
  const [as, extension] = transparent
    ? (["png", "png"] as const)
    : ([{ jpeg: QUALITY }, "jpg"] as const);
  // Goes up once a frame is written, so a cancelled run can tell how many files it finished.
  let done = 0;
  let page: Awaited<ReturnType<typeof openPage>> | undefined;
  try {
    await removeUnfinished(out, began, false);
    signal.throwIfAborted();
    page = await openPage(url, { transparent, signal });
    for (; done < count; done++) {
      signal.throwIfAborted();
      const picture = await page.capture((first + done) / fps, as);
      const name = `${String(first + done + 1).padStart(5, "0")}.${extension}`;
      await writeAtomic(join(out, name), picture, { sync: false });
      report((done + 1) / count);
    }
    const { width, height } = page;
    const seconds = Math.round((Date.now() - began) / 1000);
    log.info(`rendered ${count} frames (${width}x${height}) in ${seconds}s`);
    return { frames: count, width, height, seconds, leftOut: page.leftOut() };
  } catch (error) {
    // Once the signal has aborted, whatever error ended the loop is told as a cancellation.
    if (!signal.aborted) throw error;
    throw new Error(`cancelled: the render stopped after ${done} of ${count} frames`);
  } finally {
    await page?.close();
  }
}
