import { EventEmitter } from "node:events";
import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { logger } from "../log.ts";
import { run } from "../run.ts";
import { bringForward } from "../windows-panels.ts";
import { type Bridge, Page, type PageScript } from "./pages.ts";
import { type Box, workAreas } from "./screens.ts";
import { defaultSession, type Session, type Target } from "./session.ts";

const log = logger("windows");
const LOOK_EVERY_MS = 1000;
const LIST_MS = 1000;

type Size = { width: number; height: number };

/** Where a window stands, or goes back to when it is no longer maximised. */
export type Place = Size & {
  /** Without it the system places the window. */
  position?: { x: number; y: number };
  isMaximized?: boolean;
};

export type WindowOptions = (Place | { place: Promise<Place> } | ({ hidden: true } & Size)) & {
  /** What the user can't make it smaller than. */
  minimum?: Size;
  session?: Session;
  /** For pages of one own origin, where the window then begins. */
  bridge?: Bridge;
  /** What runs in its documents in place of the usual scripts. */
  scripts?: PageScript[];
  /** It is there already: a page has opened it. */
  opened?: Target;
};

type Events = {
  /** The page has been painted for the first time. */
  "ready-to-show": [];
  resize: [];
  move: [];
  closed: [];
};

const open = new Set<Window>();

/**
 * A window of the application. It exists at once; the browser's work follows. A hidden one has a
 * page like any other, and neither keeps the application open nor is asked when that quits.
 */
export class Window extends EventEmitter<Events> {
  readonly page: Page;
  /** Asked before the window closes, unless it is destroyed. */
  mayClose: () => boolean | Promise<boolean> = () => true;
  #opening: Promise<void>;
  #closing?: Promise<boolean>;
  #bounds: Protocol.Browser.Bounds = {};
  #place: Place = { width: 0, height: 0 };

  constructor(options: WindowOptions) {
    super();
    const { session = defaultSession, bridge, scripts, opened } = options;
    const hidden = "hidden" in options ? { hidden: options } : {};
    this.page = new Page({
      session,
      ...hidden,
      ...(bridge && { bridge }),
      ...(scripts && { scripts }),
      ...(opened && { opened }),
    });
    this.page.onCloseRequest = () => {
      this.close().catch((error) => log.warn(`a window stays open: ${error.message}`));
    };
    this.page.once("first-paint", () => this.emit("ready-to-show"));
    this.page.once("destroyed", () => {
      open.delete(this);
      this.emit("closed");
    });
    open.add(this);
    this.#opening = this.#open(options);
    this.#opening.catch(async (error) => {
      const wasClosed = await this.page.ready.then(
        () => this.isDestroyed,
        () => session.isClosing,
      );
      if (!wasClosed) log.error(`a window could not be opened: ${error.message}`);
    });
  }

  async #open(options: WindowOptions) {
    if ("hidden" in options) {
      await this.page.open();
      return;
    }
    const place = Promise.resolve("place" in options ? options.place : options);
    const [{ width, height, position, isMaximized }] = await Promise.all([
      place.then(whole),
      this.page.open(),
    ]);
    const { change } = await this.#frame();
    await change({ width, height, ...(position && { left: position.x, top: position.y }) });
    if (isMaximized) {
      await this.#look();
      await change({ windowState: "maximized" });
    }
    // On a small screen that makes the window larger, which a maximised one wouldn't survive.
    const { minimum } = options;
    if (minimum) this.on("resize", () => this.#growTo(minimum).catch(() => {}));
    await this.#look();
    this.#watch().catch(() => {}); // the window has gone
  }

  get isDestroyed(): boolean {
    return this.page.isDestroyed;
  }

  /** Where it stands now. */
  async place(): Promise<Place> {
    await this.#opening;
    return this.#look();
  }

  async #look(): Promise<Place> {
    const { bounds } = await this.#frame();
    const before = this.#bounds;
    this.#bounds = bounds;
    const { windowState, left: x = 0, top: y = 0, width = 0, height = 0 } = bounds;
    if (windowState === "normal") {
      this.#place = { width, height, position: { x, y }, isMaximized: false };
    } else if (windowState === "maximized") {
      this.#place = { ...this.#place, isMaximized: true };
    }
    if (x !== before.left || y !== before.top) this.emit("move");
    if (width !== before.width || height !== before.height) this.emit("resize");
    return this.#place;
  }

  /** The browser does not say when the user moves or resizes a window. */
  async #watch() {
    const aWhile = () => wait(LOOK_EVERY_MS, undefined, { ref: false });
    for (await aWhile(); !this.isDestroyed; await aWhile()) await this.#look();
  }

  async #growTo(minimum: Size) {
    const { windowState, width = 0, height = 0 } = this.#bounds;
    if (windowState !== "normal") return;
    if (width >= minimum.width && height >= minimum.height) return;
    const { change } = await this.#frame();
    await change({
      width: Math.max(width, minimum.width),
      height: Math.max(height, minimum.height),
    });
  }

  /** How the system shows the window, and what changes it. */
  async #frame() {
    await this.page.ready;
    const { root } = (await this.page.session.start()).browser;
    const { targetId } = this.page;
    const { windowId, bounds } = await root.call("Browser.getWindowForTarget", { targetId });
    const change = (bounds: Protocol.Browser.Bounds) =>
      root.call("Browser.setWindowBounds", { windowId, bounds });
    return { bounds, change };
  }

  /** Brings the window forward, also when it was minimised. */
  async focus(): Promise<void> {
    if (this.page.isHidden) return;
    const { bounds, change } = await this.#frame();
    if (bounds.windowState === "minimized") await change({ windowState: "normal" });
    await this.page.bringToFront();
    if (process.platform !== "win32") return;
    const { pid } = (await this.page.session.start()).browser;
    bringForward(pid).catch((error) => log.info(`a window may stay behind: ${error.message}`));
  }

  async minimize(): Promise<void> {
    const { change } = await this.#frame();
    await change({ windowState: "minimized" });
  }

  /** Its number on an X11 display, before which other programs can then put their questions. */
  async displayId(): Promise<string | undefined> {
    const host = await this.page.ready.then(({ info }) => new URL(info.url).hostname);
    const listed = await run("xwininfo", ["-root", "-tree"], AbortSignal.timeout(LIST_MS));
    return listed
      .toString()
      .split("\n")
      .find((line) => line.includes(`("${host}_`))
      ?.trim()
      .split(" ")[0];
  }

  /** Closes the window if `mayClose` and its page agree, and says whether it did. */
  close(): Promise<boolean> {
    this.#closing ??= this.#close().finally(() => {
      this.#closing = undefined;
    });
    return this.#closing;
  }

  async #close(): Promise<boolean> {
    const { page } = this;
    if (page.isReady && !((await this.mayClose()) && (await page.mayClose()))) return false;
    await this.destroy();
    return true;
  }

  /** Closes the window without asking anybody. */
  destroy(): Promise<void> {
    return this.page.destroy();
  }
}

/** The system places a window, but on a small screen not all of it: there it fills the screen. */
async function whole(place: Place): Promise<Place> {
  if (place.position) return place;
  const [screen] = await workAreas().catch((): Box[] => []);
  if (!screen) return place;
  const width = Math.min(place.width, screen.width);
  const height = Math.min(place.height, screen.height);
  const isWhole = width === place.width && height === place.height;
  return isWhole ? place : { width, height, isMaximized: true };
}

export function allWindows(): Window[] {
  return [...open];
}

export function windowOf(page: Page): Window | undefined {
  return allWindows().find((window) => window.page === page);
}
