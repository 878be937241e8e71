/*
 * Pictures a page at the given times as JPEGs no higher than a limit, and measures its motion on
 * the same opened page if asked. The page is closed even when a picture fails.
 */
import type { MotionWindow } from "../motion/film-motion.ts";
import { type OpenedPage, openPage } from "./open-page.ts";
import { scanPageMotion } from "./page-motion.ts";

const QUALITY = 85;

export type Still = { t: number; jpeg: Buffer; width: number; height: number };

/** Pictures a page at some times, and measures how it moves if that is asked. */
export async function renderStills(
  url: string,
  { times, mostHeight, motion }: { times: number[]; mostHeight: number; motion?: MotionWindow },
  signal: AbortSignal,
) {
  signal.throwIfAborted();
  const page = await openPage(url, { signal });
  try {
    const stills: Still[] = [];
    for (const t of times) {
      signal.throwIfAborted();
      stills.push(await stillOf(page, t, mostHeight));
    }
    // This comes before leftOut is read, so that the note covers the motion frames too.
    const moved = motion && (await scanPageMotion(page, motion, signal));
    return { stills, motion: moved, leftOut: page.leftOut() };
  } finally {
    await page.close();
  }
}

async function stillOf(page: OpenedPage, t: number, mostHeight: number): Promise<Still> {
  const { width, height } = page;
  if (height <= mostHeight) {
    return { t, jpeg: await page.capture(t, { jpeg: QUALITY }), width, height };
  }
  // A lossless picture comes first, so that JPEG loss happens once. Given just a height, sharp
  // keeps the proportions: 1080x1920 limited to 960 becomes 540x960.
  const png = await page.capture(t);
  const { default: sharp } = await import("sharp"); // large, and most pages need none of it
  const scaled = sharp(png).resize({ height: mostHeight }).jpeg({ quality: QUALITY });
  const { data, info } = await scaled.toBuffer({ resolveWithObject: true });
  return { t, jpeg: data, width: info.width, height: info.height };
}
