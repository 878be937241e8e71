import type { Page } from "../platform/pages.ts";
import type { Session } from "../platform/session.ts";
import { appLocked, isTrustedPageContents } from "./handle.ts";
import { plainAddress, scoped } from "./log.ts";
import { browserUrl, isUiOrigin, navigationVerdict } from "./navigation.ts";
import { DEVTOOLS_ALLOWED } from "./origins.ts";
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

function openOutside(address: string) {
  const url = browserUrl(address);
  if (url === null) return;
  openInBrowser(url).catch((error) => log.warn(`the browser did not open: ${error.message}`));
}
