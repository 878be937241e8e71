import { FfmpegRun } from "../../platform/ffmpeg-run.ts";
import { DEVICES } from "./devices.ts";
import type { WebPage } from "./web-page.ts";

/** Of the whole film, at either end. */
const HOLD_SHARE = 0.08;
const MAX_HOLD_SEC = 0.8;
/** The share of the way's time in which it gets up to speed. */
const RAMP = 0.25;

type Recording = {
  /** Screens. Without `to` it ends at the bottom of the page. */
  from: number;
  to: number | undefined;
  seconds: number;
  fps: number;
  /** Where the film goes. */
  out: string;
  ffmpeg: string;
  signal: AbortSignal;
  report(fraction: number): void;
};

/** Films how a page scrolls from one screen to another, one picture for each frame. */
export async function recordScroll(page: WebPage, recording: Recording) {
  const { from, to = Number.POSITIVE_INFINITY, seconds, fps, out, signal, report } = recording;
  const { css, video } = DEVICES[page.device];
  const bottom = await page.bottom();
  const start = Math.min(from * css.height, bottom);
  const end = Math.min(to * css.height, bottom);
  const frames = Math.round(seconds * fps);
  const hold = Math.min(HOLD_SHARE * seconds, MAX_HOLD_SEC) / seconds;

  await page.setScale(video.width / css.width);
  const args = ["-hide_banner", "-loglevel", "error", "-y"];
  // It begins with the first picture, and doesn't keep any for later.
  args.push("-probesize", "32", "-analyzeduration", "0");
  args.push("-f", "image2pipe", "-c:v", "png", "-framerate", String(fps), "-i", "-");
  args.push("-vf", `scale=${video.width}:${video.height}:out_color_matrix=bt709:out_range=tv`);
  args.push("-c:v", "libx264", "-preset", "veryfast", "-tune", "zerolatency", "-crf", "17");
  args.push("-pix_fmt", "yuv420p");
  args.push("-colorspace", "bt709", "-color_primaries", "bt709", "-color_trc", "bt709");
  args.push("-movflags", "+faststart", out);
  const film = new FfmpegRun(recording.ffmpeg, args, { takesInput: true });
  try {
    let shown: { top: number; picture: Buffer } | undefined;
    let fed = Promise.resolve();
    for (let frame = 0; frame < frames; frame++) {
      signal.throwIfAborted();
      const done = (frame / (frames - 1) - hold) / (1 - 2 * hold);
      const top = start + (end - start) * eased(Math.min(Math.max(done, 0), 1));
      if (shown?.top !== top) shown = { top, picture: await page.captureAt(top) };
      await fed;
      fed = film.feed(shown.picture);
      fed.catch(() => {}); // the next frame hears of it
      report(frame / frames);
    }
    await fed;
    await film.finish("the recording");
  } finally {
    await film.kill();
  }
  return { ...video, seconds: frames / fps };
}

/** How far it has come: it sets off and stops gently, and moves evenly between. */
function eased(done: number): number {
  const speed = 1 / (1 - RAMP);
  if (done < RAMP) return (speed * done * done) / (2 * RAMP);
  if (done > 1 - RAMP) return 1 - eased(1 - done);
  return speed * (done - RAMP / 2);
}
