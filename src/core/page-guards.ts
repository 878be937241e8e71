import type { Page } from "../platform/browser/pages.ts";
import type { Session } from "../platform/browser/session.ts";
import { appLocked, isTrustedPageContents } from "./handle.ts";
import { plainAddress, scoped } from "./log.ts";
import { browserUrl, isUiOrigin, navigationVerdict, showsToolHostProject } from "./navigation.ts";
import { DEVTOOLS_ALLOWED, UI_ORIGIN } from "./origins.ts";
import { openInBrowser } from "./system-browser.ts";

const log = scoped("security");

const ALLOWED_PERMISSIONS = new Set([
  "media",
  "clipboard-read",
  "clipboard-sanitized-write",
  "fullscreen",
  "notifications",
]);

/** Only the application's own pages may use the devices and services of this computer. */
export function hardenSession(session: Session) {
  session.mayUse = (address, permission) =>
    isUiOrigin(address) && ALLOWED_PERMISSIONS.has(permission);
  session.allowsDevTools = DEVTOOLS_ALLOWED;
}

/**
 * Keeps the application's windows from becoming a web browser. `askToLeave` asks the creator, and
 * only about the main window's page: every other one is left without a question.
 */
export function guardPageContents(
  page: Page,
  askToLeave: (page: Page) => boolean | Promise<boolean>,
) {
  page.rules = {
    mayNavigate(address) {
      const verdict = navigationVerdict(address, isTrustedPageContents(page));
      if (verdict === "allow") return true;
      log.info(`blocked navigation to ${plainAddress(address)}`);
      if (verdict === "browser") openOutside(address);
      return false;
    },
    wantsWindow(address) {
      if (isTrustedPageContents(page)) openOutside(address);
    },
    mayLeave: () => appLocked() !== undefined || askToLeave(page),
  };
}

/** Tells where a page that nobody sees has gone when it no longer shows its project. */
export function onProjectLeft(page: Page, projectId: string, left: (path?: string) => void) {
  for (const event of ["did-navigate", "did-navigate-in-page"] as const) {
    page.on(event, (url) => {
      if (!showsToolHostProject(url, UI_ORIGIN, projectId)) left(URL.parse(url)?.pathname);
    });
  }
}

function openOutside(address: string) {
  const url = browserUrl(address);
  if (url === null) return;
  openInBrowser(url).catch((error) => log.warn(`the browser did not open: ${error.message}`));
}
