import { EventEmitter } from "node:events";
import { askInWindow } from "./browser/box-window.ts";
import { pages } from "./browser/pages.ts";
import { defaultSession } from "./browser/session.ts";
import { allWindows } from "./browser/windows.ts";
import { setFallbackBox } from "./dialogs.ts";
import { closePartitions } from "./guests/partition.ts";
import { type Arrival, type Claim, claimInstance } from "./single-instance.ts";

type Events = {
  "all-windows-closed": [];
  /** The windows have closed. The application ends now, unless this quit is held. */
  "will-quit": [event: { hold(): void }];
};

/** The life of the application. */
class App extends EventEmitter<Events> {
  #claim?: Claim;
  #arrivals: Arrival[] = [];
  #onArrival: (arrival: Arrival) => void = (arrival) => {
    this.#arrivals.push(arrival);
  };
  #quitting?: Promise<void>;

  constructor() {
    super();
    pages.on("created", (page) => {
      if (page.isHidden) return;
      const closed = () => visibleWindows().length === 0 && this.emit("all-windows-closed");
      // Nobody has closed a window that never opened, or went with the browser.
      page.once("destroyed", () => page.isLost || page.ready.then(closed, () => {}));
    });
  }

  /**
   * Whether this is the only copy, waiting for one that is just ending. Another one is given this
   * copy's arguments.
   */
  async requestSingleInstance(): Promise<boolean> {
    this.#claim = await claimInstance((arrival) => this.#onArrival(arrival));
    return this.#claim !== undefined;
  }

  /** Hears of what other copies were started with, also before this was called. */
  takeArrivals(take: (arrival: Arrival) => void) {
    this.#onArrival = take;
    for (const arrival of this.#arrivals.splice(0)) take(arrival);
  }

  /** Settles when windows can be made. They open when the browser has started. */
  async whenReady(): Promise<void> {
    await defaultSession.open();
  }

  /** Fails when the browser could not start. */
  async browserVersion(): Promise<string> {
    return (await defaultSession.start()).browser.version;
  }

  /** Closes every window, which may be refused, and then ends. Settles also when it is refused. */
  quit(): Promise<void> {
    // A question of the first try may be open still, though its window has gone.
    if (this.#quitting && visibleWindows().length > 0) return this.#quitting;
    this.#quitting = this.#quit().finally(() => {
      this.#quitting = undefined;
    });
    return this.#quitting;
  }

  async #quit() {
    for (const window of visibleWindows()) {
      if (!(await window.close())) return;
    }
    await this.#end();
  }

  async #end() {
    this.#claim?.close();
    let isHeld = false;
    this.emit("will-quit", {
      hold() {
        isHeld = true;
      },
    });
    if (!isHeld) await this.exit(0);
  }

  /** Ends without asking anybody. */
  async exit(code: number): Promise<never> {
    await Promise.all([defaultSession.close(), closePartitions()]);
    this.#claim?.release();
    process.exit(code);
  }

  /**
   * Ctrl+C and the system's wish to end close the windows in order. Who asks again does not want to
   * be asked back, and the third time it ends at once.
   */
  quitOnSignals() {
    let asked = 0;
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
      process.on(signal, async () => {
        asked++;
        if (asked === 1) return this.quit();
        if (asked > 2) process.exit(1); // the browser notices, and ends too
        await Promise.all(visibleWindows().map((window) => window.destroy()));
        await this.#end();
      });
    }
  }
}

function visibleWindows() {
  return allWindows().filter(({ page }) => !page.isHidden);
}

export const app = new App();
setFallbackBox(askInWindow);
