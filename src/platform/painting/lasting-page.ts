import { logger } from "../log.ts";
import { PageStuck } from "./frame-clock.ts";

const log = logger("pages");

/** Whether nothing in the page is to move by itself. */
type Open<Page> = (how: { isStill: boolean }) => Promise<Page>;

/**
 * A page that is opened anew when its browser gets stuck, and then asked the same again. It is what moves
 * by itself that mostly got it stuck.
 */
export class LastingPage<Page extends { close(): Promise<void> }> {
  #open: Open<Page>;
  #isStill = false;
  #isClosed = false;
  #page: Page | undefined;

  private constructor(open: Open<Page>) {
    this.#open = open;
  }

  static async open<Page extends { close(): Promise<void> }>(open: Open<Page>) {
    const lasting = new LastingPage(open);
    await lasting.ask(async () => {});
    return lasting;
  }

  /** Whether it had to be opened anew, without what moves by itself. */
  get isStill(): boolean {
    return this.#isStill;
  }

  /** What is asked must not build on what was asked before. It is asked no page after the last. */
  async ask<T>(work: (page: Page, how: { isLast: boolean }) => Promise<T>): Promise<T> {
    for (let isLast = false; ; isLast = true) {
      try {
        const page = this.#page ?? (await this.#open({ isStill: this.#isStill }));
        this.#page = page;
        if (this.#isClosed) await page.close(); // somebody did so while it was opened anew
        return await work(page, { isLast });
      } catch (error) {
        if (!(error instanceof PageStuck)) throw error;
        this.#page = undefined;
        if (isLast) throw error;
        this.#isStill = true;
        log.warn(
          "a browser got stuck as it drew a page, which is opened anew without GIFs that move and animations in SVG",
        );
      }
    }
  }

  async close() {
    this.#isClosed = true;
    await this.#page?.close();
  }
}
