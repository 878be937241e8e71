import { EventEmitter } from "node:events";
import { type Page, pages } from "./pages.ts";

type Events = {
  /** Another window has the keyboard now, or none of ours. */
  focus: [page: Page | undefined];
};

/** What the user does in the windows of the application. */
class UserPresence extends EventEmitter<Events> {
  #focused: Page | undefined;
  #usedAt = performance.now();

  constructor() {
    super();
    pages.on("created", (page) => {
      if (page.isHidden) return; // it believes to have the keyboard for ever
      page.on("word", (word) => {
        if ("used" in word) this.#usedAt = performance.now();
        if (!("focused" in word)) return;
        if (word.focused) this.#focus(page);
        else if (this.#focused === page) this.#focus(undefined);
      });
      page.once("destroyed", () => {
        if (this.#focused === page) this.#focus(undefined);
      });
    });
  }

  /** The page that gets the user's keys. */
  get focusedPage(): Page | undefined {
    return this.#focused;
  }

  /** Since the last key or movement in one of the windows. */
  get idleSeconds(): number {
    return (performance.now() - this.#usedAt) / 1000;
  }

  #focus(page: Page | undefined) {
    if (page === this.#focused) return;
    this.#focused = page;
    if (page) this.#usedAt = performance.now(); // who turns to a window is there
    this.emit("focus", page);
  }
}

export const userPresence = new UserPresence();
