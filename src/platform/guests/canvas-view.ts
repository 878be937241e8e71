import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { type DebuggerConnection, noteGone } from "../browser/debugger-pipe.ts";
import { pageSide } from "../browser/page-side.ts";
import type { Page } from "../browser/pages.ts";
import { untilThere } from "../browser/until-answered.ts";
import type { ViewAct, ViewSize } from "../page-side/words.ts";
import type { GuestPage } from "./guest-page.ts";

/** How long after a press or a key a file chooser is taken for the user's wish. */
const WISH_MS = 5000;
const SEEN = { format: "jpeg", quality: 80 } as const;

/** Many sites show where files can be dropped only once some are held over them. */
const SHOWS_PLACE_MS = 100;
/** To copy, link or move: sites choose one, as when files come from a desktop. */
const ANY_USE = 1 | 2 | 16;
/** A view that keeps its size for so long isn't being dragged any more. */
const RESIZED_MS = 100;

type MouseEvent = Protocol.Input.DispatchMouseEventRequest;
/** Among the debugger's modifiers. */
const CTRL = 2;
/** How many points of its view a page's own point takes: the steps of browsers. */
const ZOOMS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3];
/** So far below a place input methods show their choice of words. */
const LINE_PX = 13;
/** Two fingers move a wheel in small steps. */
const WHEEL_STEP = 20;

/** Lets a document have views. To be done for each of its documents. */
export async function prepareViews(host: Page): Promise<void> {
  await host.runBeside(await pageSide("guest-views"));
}

/** Shows a page in a view of another page's document, and passes on what its user does there. */
export class CanvasView implements Disposable {
  #host: Page;
  #number: number;
  #guest: GuestPage;
  #steps = new DisposableStack();
  #size: ViewSize = { width: 0, height: 0 };
  #zoom = 1;
  #wheeled = 0;
  #isSeen = true;
  /** The pictures that are drawn of the page now. */
  #pictures: typeof SEEN | undefined;
  #isEnded = false;

  constructor(host: Page, number: number, guest: GuestPage) {
    this.#host = host;
    this.#number = number;
    this.#guest = guest;
  }

  async begin(size: ViewSize, chooseFiles: (isMulti: boolean) => Promise<string[] | undefined>) {
    const { debugger: page } = await this.#guest.page.ready;
    if (this.#isEnded) return;
    const stop = page.on("Page.screencastFrame", ({ data, sessionId }) => {
      if (this.#pictures !== SEEN) return; // without an answer no more of them are sent
      // The next picture comes when this one has arrived: a busy document gets fewer.
      this.#draw(data).finally(() => {
        page.call("Page.screencastFrameAck", { sessionId }).catch(noteGone);
      });
    });
    this.#steps.defer(stop);
    let told = "";
    this.#guest.onPointer = ({ cursor, tip }) => {
      const look = `${JSON.stringify(cursor)}, ${JSON.stringify(tip)}`;
      if (look === told) return;
      told = look;
      this.#host.runBeside(`guestViews.point(${this.#number}, ${look})`).catch(noteGone);
    };
    this.#guest.onWriting = (composes) => {
      this.#host.runBeside(`guestViews.write(${this.#number}, ${composes})`).catch(noteGone);
    };
    this.#guest.onComposed = ({ x, y }) => {
      const at = `${x * this.#zoom}, ${y * this.#zoom - LINE_PX}`;
      this.#host.runBeside(`guestViews.place(${this.#number}, ${at})`).catch(noteGone);
    };
    this.#guest.onFileRequest = async ({ isMulti, give }) => {
      if (performance.now() - this.#guest.usedAt > WISH_MS) return; // whoever drives the page sees to it
      const paths = await chooseFiles(isMulti).catch(() => undefined);
      if (paths?.length) await give(paths).catch(noteGone);
    };
    this.#guest.onPutAway = () => this.#showAnew();
    this.#guest.onZoom = (step) => this.#zoomBy(step);
    this.#guest.onMenu = () => {
      this.#host.runBeside(`guestViews.menu(${this.#number})`).catch(noteGone);
    };
    this.#steps.defer(() => {
      this.#guest.onPutAway = () => {};
      this.#guest.onZoom = () => {};
      this.#guest.onMenu = () => {};
      this.#guest.onFileRequest = () => {};
      this.#guest.onPointer = () => {};
      this.#guest.onWriting = () => {};
      this.#guest.onComposed = () => {};
    });
    await this.#resize(size);
  }

  async #draw(picture: string) {
    if (this.#isEnded) return;
    await this.#host.runBeside(`guestViews.draw(${this.#number}, "${picture}")`).catch(noteGone);
  }

  /** Does what the user did in the view. */
  take(act: ViewAct) {
    this.#take(act).catch(noteGone);
  }

  async #take(act: ViewAct) {
    const { page } = this.#guest;
    const { debugger: connection } = await page.ready;
    if (act.does === "size") {
      await this.#resize(act.size);
      await wait(RESIZED_MS);
      // Another size alone often brings no picture of a page that stands still.
      if (this.#size === act.size) await this.#choosePictures({ isAnew: true });
    } else if (act.does === "seen") {
      this.#isSeen = act.isSeen;
      await this.#choosePictures();
    } else if (act.does === "mouse") {
      if (/Pressed|Released/.test(act.event.type)) this.#guest.usedAt = performance.now();
      await this.#mouse(connection, act.event);
    } else if (act.does === "key") {
      this.#guest.usedAt = performance.now();
      await connection.call("Input.dispatchKeyEvent", act.event);
    } else if (act.does === "insert") await connection.call("Input.insertText", { text: act.text });
    else if (act.does === "edit") {
      const commands = [act.command];
      await connection.call("Input.dispatchKeyEvent", { type: "rawKeyDown", commands });
    } else if (act.does === "compose") {
      const { text, selected = [text.length, text.length] } = act;
      const [selectionStart, selectionEnd] = selected;
      await connection.call("Input.imeSetComposition", { text, selectionStart, selectionEnd });
    } else if (act.does === "drop") await this.#drop(act);
    else if (act.does === "go") await this.#go(act.where);
  }

  async #mouse(page: DebuggerConnection, event: MouseEvent) {
    const [x, y] = [event.x / this.#zoom, event.y / this.#zoom];
    const how = { ...event, x, y };
    if (event.type === "mouseWheel") {
      if ((event.modifiers ?? 0) & CTRL && (await this.#zoomByWheel(how))) return;
      how.deltaX = (event.deltaX ?? 0) / this.#zoom;
      how.deltaY = (event.deltaY ?? 0) / this.#zoom;
    }
    await page.call("Input.dispatchMouseEvent", how);
  }

  /** Maps and drawings have a use of their own for it. One in a frame of the page gets it as any other. */
  async #zoomByWheel({ x, y, deltaX = 0, deltaY = 0 }: MouseEvent): Promise<boolean> {
    const about = { clientX: x, clientY: y, deltaX, deltaY, ctrlKey: true };
    const user = await this.#guest.runApart(`(() => {
      const at = document.elementFromPoint(${x}, ${y});
      if (at?.localName === "iframe") return "frame";
      const how = { bubbles: true, cancelable: true, composed: true, ...${JSON.stringify(about)} };
      return at?.dispatchEvent(new WheelEvent("wheel", how)) ? "browser" : "page";
    })()`);
    if (user === "browser") {
      this.#wheeled += deltaY;
      if (Math.abs(this.#wheeled) >= WHEEL_STEP) this.#zoomBy(this.#wheeled < 0 ? 1 : -1);
    }
    return user !== "frame";
  }

  #zoomBy(step: number) {
    this.#wheeled = 0;
    const next = ZOOMS[ZOOMS.indexOf(this.#zoom) + step] ?? this.#zoom;
    this.#zoom = step ? next : 1;
    this.#showAnew();
  }

  /** Also where nothing but the page's size has changed. */
  #showAnew() {
    this.take({ does: "size", size: { ...this.#size } });
  }

  async #drop({ x, y, files: count }: Extract<ViewAct, { does: "drop" }>) {
    const files: string[] = [];
    for (let file = 0; file < count; file++) {
      const path = await this.#host.pathOfFile(`guestViews.dropped(${this.#number}, ${file})`);
      if (path) files.push(path);
    }
    if (!files.length) return;
    const { debugger: page } = await this.#guest.page.ready;
    const data = { items: [], files, dragOperationsMask: ANY_USE };
    const at = { x: x / this.#zoom, y: y / this.#zoom };
    for (const type of ["dragEnter", "dragOver", "drop"] as const) {
      await page.call("Input.dispatchDragEvent", { type, ...at, data });
      await wait(SHOWS_PLACE_MS);
    }
  }

  async #go(where: Extract<ViewAct, { does: "go" }>["where"]) {
    const { page } = this.#guest;
    if (where === "reload") {
      await page.reload();
      return;
    }
    const { debugger: connection } = await page.ready;
    const { currentIndex, entries } = await connection.call("Page.getNavigationHistory");
    const entry = entries[currentIndex + (where === "back" ? -1 : 1)];
    if (entry) await connection.call("Page.navigateToHistoryEntry", { entryId: entry.id });
  }

  /** A view without a size is hidden. Its page is heard once it has been seen, as a browser's tab is. */
  async #resize(size: ViewSize) {
    this.#size = size;
    const { debugger: page } = await this.#guest.page.ready;
    if (this.#hasSize) {
      this.#guest.isHeard = true;
      const zoom = this.#zoom;
      const scale = zoom === 1 ? 0 : zoom * (await this.#screenScale());
      if (size !== this.#size) return; // another one has come meanwhile
      const metrics: Protocol.Emulation.SetDeviceMetricsOverrideRequest = {
        width: Math.round(size.width / zoom),
        height: Math.round(size.height / zoom),
        // As many points as the screen has: 0 takes them from the browser.
        deviceScaleFactor: scale,
        mobile: false,
      };
      await page.call("Emulation.setDeviceMetricsOverride", metrics);
    }
    await this.#choosePictures();
  }

  async #screenScale(): Promise<number> {
    return Number((await this.#host.runBeside("devicePixelRatio"))?.value || 1);
  }

  get #hasSize(): boolean {
    return this.#size.width > 0 && this.#size.height > 0;
  }

  async #choosePictures({ isAnew = false } = {}) {
    const { debugger: page } = await this.#guest.page.ready;
    const wanted = this.#hasSize && this.#isSeen && !this.#isEnded ? SEEN : undefined;
    const before = this.#pictures;
    if (wanted === before && !isAnew) return;
    this.#pictures = wanted;
    if (before) await page.call("Page.stopScreencast");
    if (!wanted) return;
    const start = () => page.call("Page.startScreencast", wanted);
    await untilThere(start, () => this.#pictures === wanted);
  }

  /** The page lives on, unseen. */
  [Symbol.dispose]() {
    if (this.#isEnded) return;
    this.#isEnded = true;
    this.#steps.dispose();
    this.#guest.isHeard = false;
    if (!this.#pictures) return;
    this.#pictures = undefined;
    this.#guest.page.ready
      .then(({ debugger: page }) => page.call("Page.stopScreencast"))
      .catch(noteGone);
  }
}
