import { EventEmitter } from "node:events";
import { logger } from "./log.ts";
import { type Bridge, Page } from "./pages.ts";
import { defaultSession, type Session } from "./session.ts";

const log = logger("windows");

export type WindowOptions = {
  width: number;
  height: number;
  /** Only together; without them the system places the window. */
  position?: { x: number; y: number };
  background?: string;
  session?: Session;
  /** For pages of one own origin, where the window then begins. */
  bridge?: Bridge;
};

type Events = { "ready-to-show": []; closed: [] };

const open = new Set<Window>();

/** A window of the application. It exists at once; the browser's work follows. */
export class Window extends EventEmitter<Events> {
  readonly page: Page;
  /** Asked before the window closes, unless it is destroyed. */
  mayClose: () => boolean | Promise<boolean> = () => true;
  #closing?: Promise<boolean>;

  constructor(options: WindowOptions) {
    super();
    const { session = defaultSession, bridge, background = "#ffffff" } = options;
    this.page = new Page({ session, background, ...(bridge && { bridge }) });
    this.page.onCloseRequest = () => this.close();
    this.page.once("destroyed", () => {
      open.delete(this);
      this.emit("closed");
    });
    open.add(this);
    this.#open(options).catch((error) => {
      log.error(`a window could not be opened: ${error.message}`);
    });
  }

  async #open({ width, height, position }: WindowOptions) {
    await this.page.open();
    const place = position ? { left: position.x, top: position.y } : {};
    const { root } = (await this.page.session.start()).browser;
    const { targetId } = this.page;
    const { windowId } = await root.call("Browser.getWindowForTarget", { targetId });
    const bounds = { width, height, ...place };
    await root.call("Browser.setWindowBounds", { windowId, bounds });
    this.page.once("dom-ready", () => this.emit("ready-to-show"));
  }

  get isDestroyed(): boolean {
    return this.page.isDestroyed;
  }

  /** Brings the window forward, also when it was minimised. */
  async focus(): Promise<void> {
    await this.page.ready;
    const { root } = (await this.page.session.start()).browser;
    const { targetId } = this.page;
    const { windowId, bounds } = await root.call("Browser.getWindowForTarget", { targetId });
    if (bounds.windowState === "minimized") {
      await root.call("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
    }
    await this.page.bringToFront();
  }

  /** Closes the window if its page and `mayClose` agree, and says whether it did. */
  close(): Promise<boolean> {
    this.#closing ??= this.#close().finally(() => {
      this.#closing = undefined;
    });
    return this.#closing;
  }

  async #close(): Promise<boolean> {
    if (!(await this.page.mayClose()) || !(await this.mayClose())) return false;
    await this.destroy();
    return true;
  }

  /** Closes the window without asking anybody. */
  destroy(): Promise<void> {
    return this.page.destroy();
  }
}

export function allWindows(): Window[] {
  return [...open];
}

export function windowOf(page: Page): Window | undefined {
  return allWindows().find((window) => window.page === page);
}
