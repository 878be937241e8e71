/*
 * Times a film export that starts in a page and compares it with feeding the same frames straight
 * to ffmpeg. Raw frames are made once, kept in memory here and fetched into the page before timing
 * starts. Both sides then go through them in the same order, waiting for each frame to be taken
 * before handing over the next. What the ratio shows is thus mainly the way from the page to the
 * encoder.
 */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { registerIpcHandlers } from "../src/core/general-handlers.ts";
import { trustPageContents } from "../src/core/handle.ts";
import { UI_ORIGIN } from "../src/core/origins.ts";
import { registerSchemes } from "../src/platform/addresses.ts";
import { defaultSession } from "../src/platform/browser/session.ts";
import { Window } from "../src/platform/browser/windows.ts";
import { replaceDialogs } from "../src/platform/dialogs.ts";
import { FfmpegRun } from "../src/platform/ffmpeg-run.ts";
import { setLogLevels } from "../src/platform/log.ts";
import { encodeArgs } from "../src/render/exports/encode-args.ts";
import { startExports } from "../src/render/exports/start-exports.ts";
import { pageBridge } from "../src/shell/main-window.ts";
import { mediansMs } from "../tests/medians.ts";
import { home } from "../tests/own-home.ts";

const SIZE = { width: 1920, height: 1080, fps: 30 };
/**
 * Four bytes a pixel: 1920 × 1080 × 4 = 8,294,400 bytes a frame.
 */
const FRAME_BYTES = SIZE.width * SIZE.height * 4;
const FRAMES = 120;
/**
 * Twelve frames take about 95 MiB. All 120 would take ten times that, here and once more in the
 * page.
 */
const DIFFERENT_FRAMES = 12;
const ROUNDS = 3;

/** 120 frames from a page to the finished film against ffmpeg alone that is fed with the same. */
export default async function exportFrames(): Promise<string[]> {
  setLogLevels({ console: "warn" });
  const raw = join(home, "frames.rgba");
  // Noise that changes with time makes the frames differ in detail, so the encoder has real work
  // to do.
  const grainy = `testsrc2=s=${SIZE.width}x${SIZE.height},noise=alls=6:allf=t,format=rgba`;
  const few = ["-frames:v", String(DIFFERENT_FRAMES), "-f", "rawvideo", raw];
  execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", grainy, ...few]);
  const frames = readFileSync(raw);

  registerSchemes([{ scheme: "tavren-app" }]);
  // One handler serves both the raw frames and the page that fetches them, so the two share an
  // origin.
  defaultSession.schemes.handle("tavren-app", ({ url }) =>
    url.endsWith("/frames")
      ? new Response(frames)
      : new Response("<title>Film</title>", { headers: { "content-type": "text/html" } }),
  );
  registerIpcHandlers({ agentsReady: () => false });
  startExports({
    ffmpegPath: () => "ffmpeg",
    bridge: pageBridge,
    releaseOwned() {},
    findBySig: async () => null,
    mixExport: async () => {},
  });
  // Answers the save dialog at once, as nobody is there to choose a file.
  replaceDialogs({ saveDialog: async () => join(home, "film.mp4") });

  async function alone() {
    const spec = { ...SIZE, format: "h264", platform: process.platform } as const;
    const args = encodeArgs({ ...spec, out: join(home, "alone.mp4") });
    const encoder = new FfmpegRun("ffmpeg", args, { takesInput: true });
    for (let i = 0; i < FRAMES; i++) {
      // Frame 13 is the second picture again: 13 % 12 = 1, so it starts at byte 8,294,400.
      // subarray gives a view and copies nothing.
      const at = (i % DIFFERENT_FRAMES) * FRAME_BYTES;
      await encoder.feed(frames.subarray(at, at + FRAME_BYTES));
    }
    await encoder.finish();
  }

  try {
    const { page } = new Window({ width: 800, height: 600, bridge: pageBridge() });
    trustPageContents(page);
    await page.loadURL(`${UI_ORIGIN}/en/studio`);
    // Kept in the page's window, so that fetching them is not part of the timed export.
    await page.run(`fetch("/frames").then(async (answer) => {
      window.frames_ = new Uint8Array(await answer.arrayBuffer());
    })`);
    // The function travels as its source text and runs in the page. It can use its two arguments
    // and the page's globals, but no constant or import of this module.
    const fromPage = () => page.run(`(${exportFilm})(${JSON.stringify(SIZE)}, ${FRAMES})`);
    const [pageMs = 0, aloneMs = 0] = await mediansMs(ROUNDS, fromPage, alone);
    return [
      `${FRAMES} frames from a page to the finished film: ${pageMs.toFixed(0)} ms`,
      `ffmpeg alone: ${aloneMs.toFixed(0)} ms`,
      `ratio: ${(pageMs / aloneMs).toFixed(2)} (at most 1.3)`,
    ];
  } finally {
    await defaultSession.close();
  }
}

/**
 * These exist in the page, where exportFilm runs, and not in this process.
 */
declare const frames_: Uint8Array;
declare const tavrenDesktop: {
  nativeExport: {
    open(spec: object): Promise<{ exportId: string }>;
    frame(id: string, rgba: Uint8Array): Promise<void>;
    finish(id: string): Promise<unknown>;
  };
};

/**
 * Opens an export, hands over the frames in order and finishes it. The id from open ties the calls
 * together, and the await in the loop keeps one frame on its way at a time.
 */
async function exportFilm(size: { width: number; height: number }, count: number) {
  const { nativeExport } = tavrenDesktop;
  const spec = { suggestedName: "film", format: "h264", ...size };
  const { exportId } = await nativeExport.open(spec);
  const bytes = size.width * size.height * 4;
  for (let i = 0; i < count; i++) {
    // Starts over after the last different frame: frame 12 begins at byte 0 again. This needs the
    // length to be a whole number of frames, or a slice at the end would come out short.
    const at = (i * bytes) % frames_.length;
    await nativeExport.frame(exportId, frames_.subarray(at, at + bytes));
  }
  await nativeExport.finish(exportId);
}
