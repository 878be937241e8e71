import type { Page } from "../platform/pages.ts";
import type { Session } from "../platform/session.ts";
import { powerBlocker } from "../platform/system.ts";
import { appLocked, isTrustedPageContents } from "./handle.ts";
import { openInBrowser, plainAddress, scoped } from "./log.ts";
import { browserUrl, isUiOrigin, navigationVerdict } from "./navigation.ts";
import { DEVTOOLS_ALLOWED } from "./origins.ts";

const log = scoped("security");
const powerLog = scoped("power");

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

const blockers = new Map<number, Set<number>>();

/** Keeps the computer awake for an owner, while the display may sleep. */
export function preventSleep(owner: number, reason: string): number {
  const id = powerBlocker.start(reason);
  const held = blockers.get(owner) ?? new Set();
  blockers.set(owner, held.add(id));
  powerLog.info(`start #${id} (${reason}) owner=${owner}`);
  return id;
}

/** Ends a blocker, if it is the owner's. */
export function allowSleep(owner: number, id: number) {
  if (!blockers.get(owner)?.delete(id)) return;
  if (powerBlocker.isStarted(id)) powerBlocker.stop(id);
  powerLog.info(`stop #${id}`);
}

export function releaseAllFor(owner: number) {
  const held = blockers.get(owner);
  blockers.delete(owner);
  for (const id of held ?? []) {
    if (powerBlocker.isStarted(id)) powerBlocker.stop(id);
  }
  if (held?.size) powerLog.info(`released ${held.size} blocker(s) for owner=${owner}`);
}
