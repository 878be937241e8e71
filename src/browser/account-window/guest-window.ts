import { noteGone } from "../../platform/browser/debugger-pipe.ts";
import { Window } from "../../platform/browser/windows.ts";
import { openDialog } from "../../platform/dialogs.ts";
import { CanvasView, prepareViews } from "../../platform/guests/canvas-view.ts";
import type { GuestPage } from "../../platform/guests/guest-page.ts";
import type { ViewSize } from "../../platform/page-side/words.ts";
import { WORKBENCH_BAR_HEIGHT } from "./top-bar.ts";

const SIZE = { width: 1280, height: 860 };
export const MINIMUM = { width: 900, height: 620 };

/** A window that is a bar, with the page of an outside site below it. */
export class GuestWindow {
  readonly window = new Window({ ...SIZE, minimum: MINIMUM });
  #guest: GuestPage | undefined;
  #bar = "";
  #shown: { number: number; view: CanvasView } | undefined;
  /** The sizes that views have told of, which may be sooner than their pages are there. */
  #sizes = new Map<number, ViewSize>();

  constructor(needs: {
    /** Whether the bar may go to an address: its links are its buttons. */
    mayNavigate(address: string): boolean;
    /** The creator closes the window. */
    closing(): void;
    closed(): void;
  }) {
    const { window } = this;
    const { page } = window;
    page.rules = { mayNavigate: needs.mayNavigate, wantsWindow() {}, mayLeave: () => true };
    window.mayClose = () => {
      needs.closing();
      return true;
    };
    window.once("closed", () => {
      this.#hide();
      needs.closed();
    });
    page.on("dom-ready", () => this.#place().catch(noteGone));
    page.on("word", (word, frame) => {
      if (!("view" in word) || !frame.isMain) return;
      const { view: number, act } = word;
      if (act.does === "size") this.#sizes.set(number, act.size);
      if (this.#shown?.number === number) this.#shown.view.take(act);
    });
  }

  async show(bar: string, guest: GuestPage): Promise<void> {
    const { page } = this.window;
    const isNew = bar !== this.#bar || guest !== this.#guest;
    this.#guest = guest;
    this.#bar = bar;
    if (isNew) await page.loadURL(bar).catch(noteGone); // a later bar takes its place
    await this.window.focus().catch(noteGone);
  }

  /** Each document of the bar gets the page anew. */
  async #place() {
    const { page } = this.window;
    this.#hide();
    await prepareViews(page);
    const placed = await page.runBeside(`guestViews.below(${WORKBENCH_BAR_HEIGHT})`);
    const number = placed?.value;
    if (typeof number !== "number" || !this.#guest || page.isDestroyed) return;
    const view = new CanvasView(page, number, this.#guest);
    this.#shown = { number, view };
    const size = this.#sizes.get(number) ?? { width: 0, height: 0 };
    await view.begin(size, (multi) => openDialog({ parent: this.window, files: true, multi }));
  }

  #hide() {
    this.#shown?.view[Symbol.dispose]();
    this.#shown = undefined;
    this.#sizes.clear();
  }
}
