/*
 * Draws web pages frame by frame for capture sessions, each owned by a numbered owner and backed
 * by one open page. Opening a session resolves the entry to an address, opens the page with its
 * context, fits its stage to the output size and stores the result under a session id. A frame
 * request finds that stage by owner and id, waits its turn, draws the time, captures the picture
 * and converts it to RGBA at the output size. An id must therefore come from an open that has
 * finished.
 */
import { isDeepStrictEqual } from "node:util";
import { scoped } from "../../core/log.ts";
import type { CodeStageCaptureOpen } from "../../core/payloads/stages.ts";
import { LastingPage } from "../../platform/painting/lasting-page.ts";
import type { CapturedImage } from "../../platform/painting/picture.ts";
import { queueByKey } from "../../platform/queue.ts";
import { type Making, OwnedSessions } from "../capture/owned-sessions.ts";
import { normalizeCodeStageBitmapToRgba } from "../capture/pixels.ts";
import type { WorkFolders } from "../work-folders/work-folders.ts";
import { type Complaints, DrawnPage } from "./drawn-page.ts";

const DEFAULT_MAX_SESSIONS = 16;
const CACHE_CLEAR_INTERVAL_FRAMES = 600;
const BLACK = { r: 0, g: 0, b: 0, a: 1 };

/**
 * Exported because the IPC side throws the same text when an open ends without a session id.
 */
export const CAPTURE_CLOSED = "code stage capture session was closed";

type Size = { width: number; height: number };
type Stage = {
  id: string;
  page: LastingPage<DrawnPage>;
  output: Size;
  frameCount: number;
};
type Host = {
  resolveCaptureTarget(
    folderKey: string,
    projectId: string,
    entry: string,
    query?: string,
  ): Promise<{ url: string }>;
};

type Deps = { host: Host; workFolders: WorkFolders; maxSessions?: number };

const log = scoped("code-stage-render");

/**
 * With no "undrawn" text here, a page that sets window.__ready but has nothing to draw with gets
 * the "neverReady" text too.
 */
const COMPLAINTS: Complaints = {
  loading: "code stage page did not finish loading in time",
  answering: "code stage page did not answer in time",
  neverReady: "code stage page never set window.__ready and window.frameAt",
  errors: (texts) => `code stage page reported errors before ready: ${texts.join("; ")}`,
  drawing: "code stage frame draw timed out",
  picturing: "code stage frame capture timed out",
};

/** Draws the pages that agents write for a film, frame by frame. */
export class CodeStageRenderer {
  #deps: Deps;
  #sessions = new OwnedSessions<Stage>(CAPTURE_CLOSED);
  #inTurn = queueByKey();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Gives the id of a session that draws this page, unless it is given up meanwhile. */
  async open(ownerId: number, spec: CodeStageCaptureOpen, givenUp?: AbortSignal): Promise<string> {
    // The limit is checked before anything is made, so a refused open has resolved no address and
    // opened no page.
    const { maxSessions = DEFAULT_MAX_SESSIONS } = this.#deps;
    if (this.#sessions.count >= maxSessions) {
      throw new Error(`too many concurrent code stage capture sessions (limit ${maxSessions})`);
    }
    return this.#sessions.open(ownerId, (making) => this.#open(ownerId, spec, making), givenUp);
  }

  /** The page at a time, as straight RGBA. */
  async frame(ownerId: number, sessionId: string, t: number): Promise<Uint8Array> {
    const stage = this.#sessions.find(ownerId, sessionId);
    if (!stage) throw new Error("unknown or closed code stage capture session");
    // Frames of one session share one page, and drawing and capturing are separate steps. Run side
    // by side, a request for t=1 could capture what t=2 had just drawn. The key is the session id,
    // so other sessions don't wait in this queue.
    return this.#inTurn(sessionId, () =>
      this.#sessions.during(sessionId, () => this.#renderFrame(stage, t)),
    );
  }

  close(ownerId: number, sessionId: string): Promise<void> {
    return this.#sessions.close(ownerId, sessionId);
  }

  release(ownerId: number): Promise<void> {
    return this.#sessions.closeAllFor(ownerId);
  }

  closeAll(): Promise<void> {
    return this.#sessions.closeAll();
  }

  async #open(ownerId: number, spec: CodeStageCaptureOpen, making: Making): Promise<Stage> {
    const { id, steps, signal } = making;
    const { host, workFolders } = this.#deps;
    const { projectId, entry, query, transparent = true } = spec;
    const folderKey = `code-stage-render:${id}`;
    // Deferred before the address is asked for, so the folder's cleanup is already noted if
    // resolving fails.
    steps.defer(() => workFolders.close(folderKey));
    const { url } = await host.resolveCaptureTarget(folderKey, projectId, entry, query);

    const size = { width: spec.width, height: spec.height };
    // Each side falls back by itself: a 1280 by 720 spec with only outputWidth 1920 gives an
    // output of 1920 by 720.
    const { outputWidth = size.width, outputHeight = size.height } = spec;
    const output = { width: outputWidth, height: outputHeight };
    // Within the context, the spec's own entries come last and so replace the size or "playing" if
    // they have the same names.
    const options = {
      session: "tavren-code-stage-render",
      complaints: COMPLAINTS,
      setUp: { context: { ...size, playing: false, ...spec.context }, isTransparent: transparent },
      ...size,
      ...(!transparent && { background: BLACK }),
      signal,
    };
    const openPage = async (how: { isStill: boolean }) => {
      // Closes the page if fitting it throws; the move() before the return takes the page out of
      // this stack, so that it stays open for the caller.
      await using opening = new AsyncDisposableStack();
      const page = await DrawnPage.open(url, { ...options, ...how });
      opening.defer(() => page.close());
      await fit(page, size, output);
      page.painted.on("gone", () => {
        if (signal.aborted) return;
        log.warn(`code stage capture window ${id} render process gone`);
        // Closing removes the session whose page has died. The event handler can't wait for it, so
        // the promise is left to itself.
        void this.close(ownerId, id);
      });
      opening.move();
      return page;
    };
    const page = await LastingPage.open(openPage);
    steps.defer(() => page.close());
    return { id, page, output, frameCount: 0 };
  }

  async #renderFrame(stage: Stage, t: number): Promise<Uint8Array> {
    const { output } = stage;
    const image = await stage.page.ask((page, how) => draw(page, t, how));
    const rgba = await normalizeCodeStageBitmapToRgba(image, output.width, output.height);
    stage.frameCount++;
    // Counts only frames that were converted, so the cache is cleared after the 600th, the 1200th
    // and so on. The clearing isn't awaited and its failure is dropped, so it can't fail a
    // finished frame.
    if (stage.frameCount % CACHE_CLEAR_INTERVAL_FRAMES === 0)
      stage.page.ask(({ painted }) => painted.clearCache()).catch(() => {});
    return rgba;
  }
}

async function draw(page: DrawnPage, t: number, how: { isLast: boolean }): Promise<CapturedImage> {
  // Emptied in place, as the page's listener pushes to this same array. Without this, older errors
  // would be told as this frame's, and a full list would take no new ones.
  page.frameConsoleErrors.splice(0);
  const errors = await page.draw(t);
  if (errors.length) throw new Error(`code stage frame error at t=${t}: ${errors.join("; ")}`);
  // Console errors are only logged and the frame is still captured, unlike the errors that draw()
  // returns, which fail it.
  if (page.frameConsoleErrors.length) {
    const texts = page.frameConsoleErrors.slice(0, 3).join("; ");
    log.warn(`code stage console error at t=${t}: ${texts}`);
  }
  return page.picture((painted) => painted.capture(), how);
}

/** Makes the page's stage fill the frames. */
async function fit(page: DrawnPage, size: Size, output: Size) {
  const found = await page.measure();
  const whole = { x: 0, y: 0, ...size };
  const stage = found ?? whole;
  // A stage that already covers the whole page, at an output equal to the page size, needs no new
  // layout or scaling.
  if (isDeepStrictEqual([stage, output], [whole, size])) return;
  // The layout grows to hold a stage larger than the page: 1280 by 720 with a stage 1920 wide and
  // 600 high becomes 1920 by 720.
  const layout = {
    width: Math.max(size.width, stage.width),
    height: Math.max(size.height, stage.height),
  };
  // The larger ratio makes the picture at least as big as the output on both sides. A 1000 by 1000
  // stage for 1920 by 1080 gets 1.92, so a picture of 1920 by 1920.
  const scale = Math.max(output.width / stage.width, output.height / stage.height);
  // Of another shape, the stage is drawn in its own, and its picture is stretched.
  const picture = {
    width: sideOf(stage.width * scale, output.width),
    height: sideOf(stage.height * scale, output.height),
  };
  await page.fill(stage, { layout, picture });
}

/**
 * Takes up the small excess of a nearly equal shape. A 1366 by 768 stage for 1920 by 1080 is
 * scaled by 1.40625, giving a width of about 1920.94, which becomes 1920 where rounding would give
 * 1921.
 */
const sideOf = (exact: number, wanted: number) =>
  Math.abs(exact - wanted) < 1 ? wanted : Math.round(exact);
