/*
 * Times the same 80-frame export drawn by one window and by two, and returns both medians with
 * their ratio. The schemes, handlers and export service are set up in this process first; then a
 * studio window runs exportFilm, which opens an export, starts its four ranges and waits until it
 * is finished. Requests whose address holds exportPart get the slow page, which draws a range,
 * claims another and stops when there are no more. The session is closed however the run ends.
 */
import { join } from "node:path";
import { registerIpcHandlers } from "../src/core/general-handlers.ts";
import { trustPageContents } from "../src/core/handle.ts";
import { UI_ORIGIN } from "../src/core/origins.ts";
import { registerSchemes } from "../src/platform/addresses.ts";
import { defaultSession } from "../src/platform/browser/session.ts";
import { Window } from "../src/platform/browser/windows.ts";
import { replaceDialogs } from "../src/platform/dialogs.ts";
import { setLogLevels } from "../src/platform/log.ts";
import { startExports } from "../src/render/exports/start-exports.ts";
import { pageBridge } from "../src/shell/main-window.ts";
import { mediansMs } from "../tests/medians.ts";
import { home } from "../tests/own-home.ts";

const ROUNDS = 3;

/** A page that needs 100 ms for each frame. */
const SLOW_PAGE = `<script type="module">
  const { exportPart, nativeExport } = tavrenDesktop;
  const token = new URLSearchParams(location.search).get("exportPart");
  const part = await exportPart.take(token);
  await exportPart.encoder(token, false);
  for (let range = part; range; ) {
    const id = await exportPart.open(token, part.document.size);
    for (let frame = range.startFrame; frame < range.endFrame; frame++) {
      for (const until = performance.now() + 100; performance.now() < until; );
      await nativeExport.frame(id, new Uint8Array(640 * 360 * 4).fill(frame));
    }
    const { more } = await exportPart.finish(token);
    range = more ? await exportPart.claim(token) : null;
  }
</script>`;

/** Four ranges of a film that is slow to draw, by two windows against one. */
export default async function exportWindows(): Promise<string[]> {
  setLogLevels({ console: "warn" });
  registerSchemes([{ scheme: "tavren-app" }]);
  defaultSession.schemes.handle("tavren-app", ({ url }) => {
    // The studio page can stay empty because exportFilm is put into it from here; only the
    // exporting pages need a script.
    const page = url.includes("exportPart") ? SLOW_PAGE : "";
    return new Response(page, { headers: { "content-type": "text/html" } });
  });
  registerIpcHandlers({ agentsReady: () => false });
  startExports({
    ffmpegPath: () => "ffmpeg",
    bridge: pageBridge,
    releaseOwned() {},
    findBySig: async () => null,
    mixExport: async () => {},
  });
  // Nobody is there to answer a save dialog, so this path is the answer for every export.
  replaceDialogs({ saveDialog: async () => join(home, "film.mp4") });
  try {
    const { page } = new Window({ width: 800, height: 600, bridge: pageBridge() });
    trustPageContents(page);
    await page.loadURL(`${UI_ORIGIN}/en/studio`);
    // The function goes into the page as source text, so exportFilm can reach only its argument
    // and the page's globals, not this module's constants.
    const by = (workers: number) => () => page.run(`(${exportFilm})(${workers})`);
    const [oneMs = 0, twoMs = 0] = await mediansMs(ROUNDS, by(1), by(2));
    // Drawing 80 frames of 100 ms takes one window 8 s and two that share evenly 4 s, so about 2
    // is the best to expect.
    return [
      `one window: ${oneMs.toFixed(0)} ms`,
      `two windows: ${twoMs.toFixed(0)} ms`,
      `ratio: ${(oneMs / twoMs).toFixed(2)} (at least 1.5)`,
    ];
  } finally {
    await defaultSession.close();
  }
}

declare const tavrenDesktop: {
  nativeExport: {
    open(spec: object): Promise<{ exportId: string }>;
    partsStart(id: string, request: object): Promise<boolean>;
    partsDone(id: string): Promise<void>;
    finish(id: string): Promise<unknown>;
  };
};

async function exportFilm(workers: number) {
  const { nativeExport } = tavrenDesktop;
  const size = { width: 640, height: 360, fps: 30 };
  const { exportId } = await nativeExport.open({ suggestedName: "film", format: "h264", ...size });
  // A range leaves out its endFrame: 0 to 20, 20 to 40, 40 to 60 and 60 to 80, so no frame belongs
  // to two ranges.
  const hasBegun = await nativeExport.partsStart(exportId, {
    projectId: "slow",
    document: { size },
    render: { res: 360, fps: 30, format: "h264" },
    parts: [0, 20, 40, 60].map((startFrame) => ({ startFrame, endFrame: startFrame + 20 })),
    workers,
  });
  // A refused start has to fail the run, since its time would say nothing about drawing.
  if (!hasBegun) throw new Error("the windows did not begin");
  await nativeExport.partsDone(exportId);
  await nativeExport.finish(exportId);
}
