import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { DebuggerConnection } from "../browser/debugger-pipe.ts";

/** What is quick gets its frames at once; who waits longer, for the network say, as on a screen. */
const EAGER_FRAMES = 20;
const FRAME_MS = 16;

/** How a picture is written: as a PNG, or as a JPEG of this quality, which takes half the time. */
export type PictureFile = "png" | { jpeg: number };

type Screenshot = Protocol.HeadlessExperimental.ScreenshotParams;

/** A page's time stands still but for the frames that it is given here, never two at once. */
export class FrameClock {
  #page: DebuggerConnection;
  #last: Promise<unknown> = Promise.resolve();
  #waiting = 0;
  #isRunning = false;

  constructor(page: DebuggerConnection) {
    this.#page = page;
  }

  /** Lets the page live until the work is done. */
  async during<T>(work: Promise<T>): Promise<T> {
    this.#waiting++;
    if (!this.#isRunning) this.#run();
    try {
      return await work;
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
    for (;;) {
      const { screenshotData } = await this.#frame({ screenshot });
      if (screenshotData) return Buffer.from(screenshotData, "base64");
      await wait(FRAME_MS); // the page has only just begun
    }
  }

  #frame(how: { screenshot?: Screenshot }) {
    const frame = this.#last.then(() => this.#page.call("HeadlessExperimental.beginFrame", how));
    this.#last = frame.catch(() => {});
    return frame;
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
