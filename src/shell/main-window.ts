import { fileURLToPath } from "node:url";
import { trustPageContents } from "../core/handle.ts";
import { scoped } from "../core/log.ts";
import { isUiOrigin } from "../core/navigation.ts";
import { startUrl, UI_ORIGIN } from "../core/origins.ts";
import { workForAgents, type workToLose } from "../core/running-work.ts";
import { releaseAllFor } from "../core/sleep-blockers.ts";
import { app } from "../platform/app.ts";
import { createBridge } from "../platform/browser/ipc.ts";
import type { Bridge, Page } from "../platform/browser/pages.ts";
import { defaultSession } from "../platform/browser/session.ts";
import { Window } from "../platform/browser/windows.ts";
import { rememberDevPage } from "./dev-page.ts";
import { FaultLoop } from "./fault-loop.ts";
import { confirmLeave, runGuardedReload } from "./leave-question.ts";
import { loadFault, loadPage } from "./load-page.ts";
import { rescuePage } from "./page-rescue.ts";
import { keepWindowState, restoreWindowState } from "./window-state.ts";

const log = scoped("window");
const MINIMUM_WINDOW_SIZE = { width: 1024, height: 640 };
const SHOW_ANYWAY_MS = 10_000;
const MAINTENANCE_FALLBACK_MS = 3000;

export type WindowDeps = {
  workToLose: typeof workToLose;
  /** The page keeps crashing. True when something has been done about it. */
  crashLoop?(): boolean;
  /** The page has left its document, or has gone with its window. */
  onRendererGone(ownerId: number, windowGone: boolean): void;
  /** Lets the page show pages of outside sites. */
  hostBrowser?(page: Page): void;
  /** There can be no window. */
  failed(error: unknown): void;
};

let bridge: Bridge | undefined;
let mainWindow: Window | undefined;
/** Browsers that ended by themselves and took the window along. */
const losses = new FaultLoop();

/** What gives the pages of the UI origin the application's own object. */
export function pageBridge(): Bridge {
  bridge ??= createBridge(
    defaultSession,
    UI_ORIGIN,
    fileURLToPath(new URL("../bridge/main.ts", import.meta.url)),
  );
  return bridge;
}

export function createMainWindow(deps: WindowDeps, initialUrl = startUrl()): Window {
  const window = new Window({
    place: restoreWindowState(),
    minimum: MINIMUM_WINDOW_SIZE,
    bridge: pageBridge(),
  });
  const { page } = window;
  mainWindow = window;
  trustPageContents(page);
  deps.hostBrowser?.(page);
  const saveState = keepWindowState(window);
  rememberDevPage(window);
  warnWhenLate(window);

  const sweep = (windowGone: boolean) => {
    releaseAllFor(page.id);
    deps.onRendererGone(page.id, windowGone);
  };
  page.on("left", () => sweep(page.isDestroyed && !page.isLost));
  rescuePage(window, { ...deps, sweep: () => sweep(false) });

  page.onReloadRequest = ({ ignoreCache }) => {
    runGuardedReload(window, deps.workToLose, confirmLeave, ignoreCache).catch((error) =>
      log.warn(`the page was not loaded again: ${error.message}`),
    );
  };
  window.mayClose = async () => {
    await saveState();
    const lost = deps.workToLose({ window: page.id });
    return lost.length === 0 || confirmLeave(window, lost);
  };
  let address = initialUrl;
  for (const event of ["did-navigate", "did-navigate-in-page"] as const) {
    page.on(event, (url) => {
      if (isUiOrigin(url)) address = url;
    });
  }
  window.once("closed", () => {
    if (mainWindow === window) mainWindow = undefined;
    if (page.isLost) return openAgain(page, address, deps);
    if (defaultSession.isClosing) return;
    page.ready.then(quitWithoutWindow, (error) => {
      if (!defaultSession.isClosing) deps.failed(error); // and it isn't missed by who quits
    });
  });
  loadPage(page, initialUrl);
  return window;
}

function quitWithoutWindow() {
  if (process.platform !== "darwin") app.quit();
}

/** The browser has ended by itself. What works without a page goes on, and the window comes back. */
function openAgain({ id }: Page, url: string, deps: WindowDeps) {
  if (losses.note()) {
    deps.failed(new Error("the browser ends again and again"));
    return;
  }
  log.warn("the browser has gone; opening the window again");
  workForAgents(id); // no window of its own will ever name this work again
  createMainWindow(deps, url);
}

/** The window is there from the start, but shows nothing until its page has painted. */
function warnWhenLate(window: Window) {
  const late = setTimeout(() => {
    log.warn("the page did not paint in time; showing the window anyway");
  }, SHOW_ANYWAY_MS).unref();
  for (const event of ["ready-to-show", "closed"] as const) {
    window.once(event, () => clearTimeout(late));
  }
}

/** Settles when a window has painted, or takes so long that nothing should wait for it. */
export function whenPainted(window: Window): Promise<void> {
  return new Promise((resolve) => {
    window.once("ready-to-show", () => setImmediate(resolve));
    setTimeout(resolve, MAINTENANCE_FALLBACK_MS).unref();
  });
}

export function getMainWindow(): Window | undefined {
  return mainWindow;
}

/** Brings the main window forward, on another address if one is given, and opens it if need be. */
export function showMainWindow(deps: WindowDeps, url?: string): Window {
  if (!mainWindow) return createMainWindow(deps, url);
  const window = mainWindow;
  window.focus().catch((error) => log.warn(`the window stays behind: ${error.message}`));
  if (url) {
    openInstead(window, url, deps).catch((error) =>
      log.warn(`the page was not left: ${error.message}`),
    );
  }
  return window;
}

async function openInstead(window: Window, url: string, { workToLose }: WindowDeps) {
  const lost = workToLose({ page: window.page.id });
  if (lost.length === 0 || (await confirmLeave(window, lost))) await loadPage(window.page, url);
}

/** Shows the start page without asking, or what stands in its place now. */
export async function reopenMainWindow(): Promise<void> {
  try {
    await mainWindow?.page.loadURL(startUrl());
  } catch (error) {
    scoped("update-rule").info(`did not open the page: ${loadFault(error)}`);
  }
}
