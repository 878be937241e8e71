import { fileURLToPath } from "node:url";
import { trustPageContents } from "../core/handle.ts";
import { scoped } from "../core/log.ts";
import { startUrl, UI_ORIGIN } from "../core/origins.ts";
import { releaseAllFor } from "../core/page-guards.ts";
import { shellLanguage } from "../core/settings.ts";
import type { ShellMessageKey } from "../core/shell-messages/en.ts";
import { shellText } from "../core/shell-messages.ts";
import { messageBox } from "../platform/dialogs.ts";
import { createBridge } from "../platform/ipc.ts";
import type { Bridge } from "../platform/pages.ts";
import { defaultSession } from "../platform/session.ts";
import { Window } from "../platform/windows.ts";

const log = scoped("window");
const DEFAULT_WINDOW_SIZE = { width: 1440, height: 900 };
const BACKGROUND = "#0c0c0e";
const CONFIRMED_FOR_MS = 5000;
const STAY = 1;

export type WindowDeps = {
  /** The page has left its document, or has gone with its window. */
  onRendererGone(ownerId: number, windowGone: boolean): void;
};

let bridge: Bridge | undefined;
let mainWindow: Window | undefined;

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
    ...DEFAULT_WINDOW_SIZE,
    background: BACKGROUND,
    bridge: pageBridge(),
  });
  const { page } = window;
  mainWindow = window;
  trustPageContents(page);

  const sweep = (windowGone: boolean) => {
    releaseAllFor(page.id);
    deps.onRendererGone(page.id, windowGone);
  };
  page.on("did-navigate", () => sweep(false));
  page.once("destroyed", () => sweep(true));
  window.once("closed", () => {
    if (mainWindow === window) mainWindow = undefined;
  });
  load(window, initialUrl);
  return window;
}

export function getMainWindow(): Window | undefined {
  return mainWindow;
}

/** Brings the main window forward, on another address if one is given, and opens it if need be. */
export function showMainWindow(deps: WindowDeps, url?: string): Window {
  if (!mainWindow) return createMainWindow(deps, url);
  mainWindow.focus().catch((error) => log.warn(`the window stays behind: ${error.message}`));
  if (url) load(mainWindow, url);
  return mainWindow;
}

const confirmed = new WeakMap<Window, number>();

/** Asks the creator whether to leave the window's page. An answer holds for a moment. */
export async function confirmLeave(window: Window): Promise<boolean> {
  if (Date.now() - (confirmed.get(window) ?? 0) < CONFIRMED_FOR_MS) return true;
  await window.focus();
  const text = (key: ShellMessageKey) => shellText(shellLanguage(), key);
  const answer = await messageBox({
    parent: window,
    type: "question",
    message: text("leave.title"),
    detail: text("leave.detail"),
    buttons: [text("leave.leave"), text("leave.stay")],
    defaultId: STAY,
    cancelId: STAY,
  });
  if (answer === STAY) return false;
  confirmed.set(window, Date.now());
  return true;
}

function load(window: Window, url: string) {
  window.page.loadURL(url).catch((error) => {
    log.info(`did not open ${URL.parse(url)?.pathname}: ${error.code ?? error.message}`);
  });
}
