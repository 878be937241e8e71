/*
 * Opens a page, captures it at evenly spaced times and pipes the pictures through ffmpeg into a
 * WebM film with an alpha channel. The signal is looked at before the page opens and before each
 * capture, and an opened page is closed however the encoding ends.
 */
import { ALPHA_ENCODE, colourTags } from "../../models/host/cut-out/encoder-args.ts";
import { encodeFrames } from "../../models/runtime/films/frame-pipe.ts";
import type { Size } from "../../models/runtime/picture-size.ts";
import { openPage } from "../pages/open-page.ts";

type Film = Size & { frames: number; fps: number; out: string };
type Making = { ffmpeg: string; report(fraction: number): void; signal: AbortSignal };

/**
 * Draws a page into a film that is transparent where the page paints nothing. Gives the size of the
 * page's stage, which fills the picture, and what was left out.
 */
export async function renderTransparent(
  url: string,
  { frames, fps, width, height, out }: Film,
  { ffmpeg, report, signal }: Making,
): Promise<{ stage: Size; leftOut: { note?: string } }> {
  signal.throwIfAborted();
  const page = await openPage(url, { transparent: true, signal });
  const colours = "out_color_matrix=bt709:out_range=tv";
  // PNG carries the transparency into the pipe, and `yuva420p` keeps it as a plane of its own,
  // which `yuv420p` would drop.
  const args = [
    ...["-hide_banner", "-loglevel", "error", "-y"],
    ...["-f", "image2pipe", "-framerate", String(fps), "-c:v", "png", "-i", "pipe:0"],
    ...["-vf", `scale=${width}:${height}:flags=lanczos:${colours},format=yuva420p`],
    ...[...ALPHA_ENCODE, ...colourTags({}), "-an", "-f", "webm", out],
  ];
  const draw = async (write: (frame: Uint8Array) => Promise<void>) => {
    // Time comes from the frame's number and not from a clock, so slow captures don't change the
    // film: at 30 fps, frame 45 is the page at 1.5 seconds.
    for (let frame = 0; frame < frames; frame++) {
      signal.throwIfAborted();
      await write(await page.capture(frame / fps));
      report((frame + 1) / frames);
    }
  };
  try {
    await encodeFrames(ffmpeg, args, draw, signal);
    // The page is asked here, before `finally` closes it.
    return { stage: { width: page.width, height: page.height }, leftOut: page.leftOut() };
  } finally {
    await page.close();
  }
}
