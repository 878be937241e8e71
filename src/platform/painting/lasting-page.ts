import { logger } from "../log.ts";
import { PageStuck } from "./frame-clock.ts";

const log = logger("pages");

/** A page that is opened anew when its browser gets stuck, and then asked the same again. */
export class LastingPage<Page extends { close(): Promise<void> }> {
  #open: () => Promise<Page>;
  #page: Page | undefined;

  private constructor(open: () => Promise<Page>) {
    this.#open = open;
  }

  static async open<Page extends { close(): Promise<void> }>(open: () => Promise<Page>) {
    const lasting = new LastingPage(open);
    await lasting.ask(async () => {});
    return lasting;
  }

  /** What is asked must not build on what was asked before. */
  async ask<T>(work: (page: Page) => Promise<T>): Promise<T> {
    for (let isLast = false; ; isLast = true) {
      try {
        this.#page ??= await this.#open();
        return await work(this.#page);
      } catch (error) {
        if (!(error instanceof PageStuck)) throw error;
        this.#page = undefined;
        if (isLast) throw error;
        log.warn("a browser got stuck as it drew a page, which is opened anew");
      }
    }
  }

  async close() {
    await this.#page?.close();
  }
}
