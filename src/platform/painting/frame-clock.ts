import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { type DebuggerConnection, noteGone } from "../browser/debugger-pipe.ts";
import type { PaintProgram } from "./paint-program.ts";

/** What is quick gets its frames at once; who waits longer, for the network say, as on a screen. */
const EAGER_FRAMES = 20;
const FRAME_MS = 16;

/** How often is looked what the browser does that owes a frame, and how often it may do nothing. */
const LOOK_MS = 1500;
const MOST_IDLE_LOOKS = 3;
/** Of a processor's time. A slow page gets more of it, also on a busy computer. */
const IDLE_SHARE = 0.15;

/** Whose browser draws so many and has no picture, because it sees nothing new in the page, never gets one. */
const MOST_EMPTY_FRAMES = 2000;

/** How a picture is written: as a PNG, or as a JPEG of this quality, which takes half the time. */
export type PictureFile = "png" | { jpeg: number };

type Program = Pick<PaintProgram, "isTold" | "workedSeconds" | "close">;
type Screenshot = Protocol.HeadlessExperimental.ScreenshotParams;

/** The browser would never have drawn the page any further, and was ended. */
export class PageStuck extends Error {
  constructor() {
    super(
      "the browser got stuck as it drew this page: leave out what moves by itself, such as films, frames with other pages and workers that draw",
    );
  }
}

/** A page's time stands still but for the frames that it is given here, never two at once. */
export class FrameClock {
  #page: DebuggerConnection;
  #program: Program;
  /** Whether its browser was ended because it had stopped for good. */
  isStuck = false;
  /** What a browser that draws by itself gives a picture of: else the whole page. */
  part?: Protocol.Page.Viewport;
  #last: Promise<unknown> = Promise.resolve();
  #waiting = 0;
  #isRunning = false;

  constructor(page: DebuggerConnection, program: Program) {
    this.#page = page;
    this.#program = program;
  }

  /** Lets the page live until the work is done. */
  async during<T>(work: Promise<T>): Promise<T> {
    this.#waiting++;
    if (!this.#isRunning && this.#program.isTold) this.#run();
    try {
      return await work;
    } catch (error) {
      throw this.isStuck ? new PageStuck() : error;
    } finally {
      this.#waiting--;
    }
  }

  /** Draws the page as it is now. */
  async picture(as: PictureFile = "png"): Promise<Buffer> {
    const screenshot: Screenshot =
      as === "png"
        ? { format: "png", optimizeForSpeed: true }
        : { format: "jpeg", quality: as.jpeg };
    for (let frames = 0; frames < MOST_EMPTY_FRAMES; frames++) {
      const { screenshotData } = await this.#frame({ screenshot });
      if (screenshotData) return Buffer.from(screenshotData, "base64");
      await wait(FRAME_MS); // the page has only just begun
    }
    await this.giveUp();
    throw new PageStuck();
  }

  /** Ends the browser, since it would never get any further. */
  async giveUp() {
    this.isStuck = true;
    await this.#program.close();
  }

  #frame(how: { screenshot?: Screenshot }) {
    const frame = this.#last.then(async () => {
      const answered = new AbortController();
      const tooLong = setTimeout(() => this.#look(answered.signal).catch(noteGone), LOOK_MS);
      try {
        if (this.#program.isTold)
          return await this.#page.call("HeadlessExperimental.beginFrame", how);
        const { data } = await this.#page.call("Page.captureScreenshot", {
          ...how.screenshot,
          ...(this.part && { clip: this.part }),
        });
        return { screenshotData: data };
      } catch (error) {
        throw this.isStuck ? new PageStuck() : error;
      } finally {
        clearTimeout(tooLong);
        answered.abort();
      }
    });
    this.#last = frame.catch(() => {});
    return frame;
  }

  /** Some pages keep their browser from ever answering. Then it does nothing, though the page is awake. */
  async #look(answered: AbortSignal) {
    let before = await this.#program.workedSeconds();
    for (let idle = 0; idle < MOST_IDLE_LOOKS; ) {
      await wait(LOOK_MS);
      const awake = this.#page.call("Runtime.evaluate", { expression: "1" });
      const isAwake = await Promise.race([awake.then(() => true), wait(LOOK_MS, false)]);
      const now = await this.#program.workedSeconds();
      if (answered.aborted) return;
      const isIdle = isAwake && now - before < (IDLE_SHARE * LOOK_MS) / 1000;
      idle = isIdle ? idle + 1 : 0;
      before = now;
    }
    await this.giveUp();
  }

  async #run() {
    this.#isRunning = true;
    for (let frames = 0; this.#waiting; frames++) {
      const drawn = await this.#frame({}).catch(() => null);
      if (!drawn) break; // the page has gone, and so do those who wait
      await wait(frames < EAGER_FRAMES ? 0 : FRAME_MS);
    }
    this.#isRunning = false;
  }
}
