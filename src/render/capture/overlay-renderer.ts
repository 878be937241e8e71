/*
 * Turns an overlay's document into a browser page and gives its pixels for the times asked.
 * Opening writes the document to a scratch folder, publishes that folder under the work scheme and
 * loads it in a page, noting a clean-up step for each thing acquired. A frame request finds the
 * session by owner, waits for its turn, has the page take a pose, then captures it and converts
 * the result. The `Overlay` record carries the last known pixels from one frame to the next, so an
 * unchanged page needs no new capture.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { scoped } from "../../core/log.ts";
import type { OverlayCaptureOpen } from "../../core/payloads/stages.ts";
import { WORK_SCHEME } from "../../core/schemes.ts";
import { bundle } from "../../platform/bundle.ts";
import { deadline } from "../../platform/deadline.ts";
import { scratchFolder } from "../../platform/files/scratch-folder.ts";
import { LastingPage } from "../../platform/painting/lasting-page.ts";
import { PaintedPage } from "../../platform/painting/painted-page.ts";
import { queueByKey } from "../../platform/queue.ts";
import type { WorkFolders } from "../work-folders/work-folders.ts";
import { prepareOverlayHtml } from "./overlay-document.ts";
import type { OverlayPose } from "./overlay-pose.ts";
import { type LoadAnimationLibrary, overlaySession } from "./overlay-session.ts";
import { type Making, OwnedSessions } from "./owned-sessions.ts";
import { normalizeBitmapToRgba } from "./pixels.ts";

const PAGE_LOAD_MS = 30_000;
const READY_MS = 30_000;
const STEP_MS = 20_000;
const CAPTURE_MS = 15_000;
/**
 * A page that keeps failing can't fill the memory: ten messages are kept, and the first three go
 * into the error.
 */
const ERRORS_KEPT = 10;
const ERRORS_TOLD = 3;

type Overlay = {
  page: LastingPage<PaintedPage>;
  size: { width: number; height: number };
  /**
   * Set once a step has finished, even if the capture after it fails. It only decides whether a
   * timeout is told as the initial one.
   */
  drawn: boolean;
  /** What the page shows, as far as that is known. */
  lastRgba?: Uint8Array | undefined;
};

const log = scoped("overlay-render");

/** Draws the editor's titles and graphics frame by frame, to be laid over a picture. */
export class OverlayRenderer {
  #deps: { workFolders: WorkFolders; loadAnimationLibrary: LoadAnimationLibrary };
  #sessions = new OwnedSessions<Overlay>("overlay capture session was closed");
  #inTurn = queueByKey();
  /**
   * The promise is kept, not the text, so pages opened at the same time share one build.
   */
  #script: Promise<string> | undefined;

  constructor(deps: { workFolders: WorkFolders; loadAnimationLibrary: LoadAnimationLibrary }) {
    this.#deps = deps;
  }

  /** Gives the id of a session that draws this document. */
  open(ownerId: number, spec: OverlayCaptureOpen): Promise<string> {
    return this.#sessions.open(ownerId, (making) => this.#open(ownerId, spec, making));
  }

  /** The overlay at a time, as straight RGBA. Without `blockIds` it has all of its blocks. */
  async captureFrame(
    ownerId: number,
    sessionId: string,
    t: number,
    blockIds?: string[],
  ): Promise<Uint8Array> {
    // Also undefined for another owner's session, and for one that is still being opened.
    const overlay = this.#sessions.find(ownerId, sessionId);
    if (!overlay) throw new Error("unknown or closed overlay capture session");
    // Frames of one session share a page and `lastRgba`, so they are queued under its id. `during`
    // looks the session up when the turn comes, so a frame that waited while it was closed gets
    // the closed message.
    return this.#inTurn(sessionId, () =>
      this.#sessions.during(sessionId, () => this.#renderFrame(overlay, t, blockIds)),
    );
  }

  close(ownerId: number, sessionId: string): Promise<void> {
    return this.#sessions.close(ownerId, sessionId);
  }

  closeAllFor(ownerId: number): Promise<void> {
    return this.#sessions.closeAllFor(ownerId);
  }

  closeAll(): Promise<void> {
    return this.#sessions.closeAll();
  }

  async #open(ownerId: number, spec: OverlayCaptureOpen, { id, steps, signal }: Making) {
    const { outputWidth = spec.width, outputHeight = spec.height } = spec;
    const { workFolders } = this.#deps;
    // The steps are undone in reverse: the page closes first, then the folder's token, and the
    // folder itself goes last. A failed opening undoes as many as it had reached.
    const scratch = steps.use(await scratchFolder("tavren-overlay", "page"));
    const document = prepareOverlayHtml({ ...spec, outputWidth, outputHeight });
    await writeFile(join(scratch.path, "index.html"), document);
    const folderKey = `overlay-${id}`;
    const token = workFolders.open(folderKey, scratch.path);
    steps.defer(() => workFolders.close(folderKey));

    const size = { width: outputWidth, height: outputHeight };
    const address = `${WORK_SCHEME}://${token}/index.html`;
    const page = await LastingPage.open(async (how) => {
      const opened = await this.#openPage(address, { ...size, ...how, signal });
      opened.on("gone", () => {
        // Closing aborts the signal before it ends the page, so a page that goes because of that
        // is neither logged nor closed again.
        if (signal.aborted) return;
        log.warn(`overlay capture window ${id} render process gone`);
        void this.close(ownerId, id);
      });
      return opened;
    });
    steps.defer(() => page.close());
    return { page, size, drawn: false };
  }

  async #openPage(address: string, options: Parameters<typeof PaintedPage.open>[1]) {
    // Closes the page if loading or the readiness check fails.
    await using steps = new AsyncDisposableStack();
    const session = overlaySession(this.#deps.loadAnimationLibrary);
    const page = await PaintedPage.open(session, options);
    steps.defer(() => page.close());
    const errors: string[] = [];
    // Listens before the load, so that errors from the document's own start can be told below.
    page.on("console-error", (text) => errors.length < ERRORS_KEPT && errors.push(text));
    await deadline(
      page.load(address),
      PAGE_LOAD_MS,
      "overlay capture page did not finish loading in time",
    );
    this.#script ??= bundle(fileURLToPath(new URL("../page-side/overlay.ts", import.meta.url)));
    // The script is awaited before the deadline starts, so the time to bundle it doesn't count.
    const isReady = await deadline(
      page.run(`${await this.#script}; __hfOverlayReady`),
      READY_MS,
      "overlay capture page did not become ready in time",
    );
    if (!isReady) {
      const told = errors.length ? `: ${errors.slice(0, ERRORS_TOLD).join("; ")}` : "";
      throw new Error(`overlay capture document missing #root or preview runtime${told}`);
    }
    // Empties the stack without running it, so the page outlives this method and belongs to the
    // caller.
    steps.move();
    return page;
  }

  async #renderFrame(overlay: Overlay, t: number, blockIds?: string[]): Promise<Uint8Array> {
    const { size, drawn, lastRgba } = overlay;
    // The page may answer that nothing changed only while the pixels of the last frame are known.
    // Null stands for all blocks.
    const pose: OverlayPose = { t, blocks: blockIds ?? null, mayStay: lastRgba !== undefined };
    overlay.lastRgba = undefined; // should this fail, the page may show anything
    const tooLate = `overlay ${drawn ? "" : "initial "}frame draw timed out`;
    overlay.lastRgba = await overlay.page.ask(async (page, { isLast }) => {
      const step = page.run(`__hfOverlayStep(${JSON.stringify(pose)})`);
      const hasChanged = await deadline(step, STEP_MS, tooLate);
      overlay.drawn = true;
      // Hands out the same array as for the frame before, so callers must not write into it.
      if (!hasChanged && lastRgba) return lastRgba;
      const image = await page.inTime(page.capture(), {
        waitMs: CAPTURE_MS,
        tooLate: "overlay frame capture timed out",
        isLast,
      });
      return normalizeBitmapToRgba(image, size.width, size.height);
    });
    return overlay.lastRgba;
  }
}
