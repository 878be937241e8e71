/*
 * Connects the pack keeper to the running application: which folder the editor is served from,
 * when windows reload, and when a pack counts as broken. At launch it serves the pack that the
 * keeper chooses. Later offers go to the keeper, and one that is needed now waits here until
 * nobody would lose work by the switch. A page that doesn't report its start in time, or a crash
 * loop, makes the keeper abandon the pack and brings the built-in editor back.
 */
import { join } from "node:path";
import { devEnv } from "../../core/dev-env.ts";
import { appLocked, handle, isTrustedPageContents } from "../../core/handle.ts";
import { IPC } from "../../core/ipc-table.ts";
import { faultMessage, scoped } from "../../core/log.ts";
import { isEditorPage, isUiOrigin } from "../../core/navigation.ts";
import { IS_PACKAGED, startUrl, UI_FROM_DEV_SERVER } from "../../core/origins.ts";
import { reportProblem } from "../../core/reports.ts";
import { workToLose } from "../../core/running-work.ts";
import { type Page, pages } from "../../platform/browser/pages.ts";
import type { SessionRequest } from "../../platform/browser/session-fetch.ts";
import { allWindows } from "../../platform/browser/windows.ts";
import { downloadFile } from "../../platform/download-file.ts";
import { folder } from "../../platform/identity.ts";
import { loadPage } from "../load-page.ts";
import { getMainWindow } from "../main-window.ts";
import type { UiPackRef } from "../site-policy.ts";
import { bundledUiDir, serveUiFrom } from "../ui-files.ts";
import { DESKTOP_SHELL_LEVEL } from "../update-rule.ts";
import { readUiBuild } from "./pack-state.ts";
import { packUrlAllowed, uiPackKeys } from "./ui-pack-signature.ts";
import { UiPacks } from "./ui-packs.ts";

/** How long the pages of a pack may take to say that they have started. */
const READY_MS = Number(devEnv("TAVREN_UI_READY_MS")) || 60_000;
/**
 * The time between two looks at whether a needed pack can be switched to.
 */
const SWITCH_POLL_MS = 15_000;

const log = scoped("ui-pack");

/** Serves the newest editor that works, and takes newer ones as the site offers them. */
export function startUiPacks(fetch: (url: string, init: SessionRequest) => Promise<Response>) {
  const keys = uiPackKeys();
  const packs = new UiPacks({
    root: join(folder("userData"), "ui-packs"),
    builtIn: readUiBuild(bundledUiDir()),
    shellLevel: DESKTOP_SHELL_LEVEL,
    keys,
    allowUrl: (url) => packUrlAllowed(url, IS_PACKAGED),
    download: (url, target, maxBytes) =>
      downloadFile(fetch, url, target, {
        maxBytes,
        tooLarge: "larger than the pack it should be",
      }),
    log: log.info,
    report: reportProblem,
  });
  serveUiFrom(packs.chooseAtLaunch());
  if (keys.length === 0) {
    log.info("no key to check downloaded interfaces with; using the app's own");
  }

  // The keeper's answer makes this happen once per pack: when a late start and a crash loop both
  // report, the second finds no running pack and changes nothing.
  function fallBack(reason: string): boolean {
    if (!packs.abandon(reason)) return false;
    serveUiFrom(null);
    reloadUiWindows();
    return true;
  }
  watchStarts(
    () => packs.runningPack !== null && !appLocked(),
    () => fallBack(`the page did not start within ${Math.round(READY_MS / 1000)} s`),
  );

  // True while a switch is pending, so that repeated offers don't start a second polling loop.
  let isWaiting = false;
  async function switchWhenIdle() {
    if ((await isInUse()) || workToLose("app").length > 0) {
      // The timer is unref'd so that waiting for a switch doesn't keep the process alive.
      setTimeout(switchWhenIdle, SWITCH_POLL_MS).unref();
      return;
    }
    // Cleared before the switch, so a later offer can begin a new wait even when nothing could be
    // taken this time.
    isWaiting = false;
    // Takes whatever pack is current by now, which may be a newer one than the offer that began
    // the wait.
    const dir = packs.takeNow();
    if (!dir) return;
    serveUiFrom(dir);
    log.info(`switched to the downloaded interface ${packs.runningPack?.number} now`);
    reloadUiWindows();
  }

  return {
    /** Looks at what the site offers, in its own time. */
    async offer(ref: UiPackRef | null) {
      if (UI_FROM_DEV_SERVER) return;
      try {
        const outcome = await packs.offer(ref);
        if (outcome.kind === "refused" || outcome.kind === "failed") {
          log.warn(`interface ${ref?.number}: ${outcome.why}`);
        }
        if (outcome.kind !== "switch" || isWaiting) return;
        isWaiting = true;
        // This returns after the first look. When the editor is in use, the switch itself comes
        // later from the timer.
        await switchWhenIdle();
      } catch (error) {
        log.warn(`interface ${ref?.number}: ${faultMessage(error)}`);
      }
    },
    crashLoop: () => fallBack("the page crashed again and again"),
    uiPackNumber: () => packs.runningPack?.number ?? null,
  };
}

/** Whether somebody signs in on a page of the site, or has written what isn't saved yet. */
async function isInUse(): Promise<boolean> {
  const page = getMainWindow()?.page;
  const url = page?.getURL() ?? "";
  // A page of the editor's origin that isn't the editor, such as one for signing in, counts as in
  // use without asking it.
  if (isUiOrigin(url) && !isEditorPage(url)) return true;
  // No page, or one that fails to answer, counts as not in use.
  return (await page?.objectsToLeave().catch(() => false)) ?? false;
}

/** The main window's page has to say that it has started, each time it is loaded. */
function watchStarts(isWatched: () => boolean, isLate: () => void) {
  const watches = new Map<Page, NodeJS.Timeout>();
  const end = (page: Page) => {
    clearTimeout(watches.get(page));
    watches.delete(page);
  };
  pages.on("created", (page) => {
    page.once("destroyed", () => end(page));
    page.on("did-navigate", (url) => {
      // Every navigation ends the wait of the page before it, so each load gets the full time.
      end(page);
      if (!isWatched() || getMainWindow()?.page !== page || !isEditorPage(url)) return;
      const late = () => {
        watches.delete(page);
        // Asked again because the pack may have been abandoned or the application locked since the
        // timer began.
        if (isWatched()) isLate();
      };
      watches.set(page, setTimeout(late, READY_MS).unref());
    });
  });
  // The sender is the page itself, so a report ends only that page's wait.
  handle(IPC.uiReady, ({ sender }) => end(sender));
}

/**
 * Pages on the editor's origin reload in place and get their files from the new folder. A main
 * window that is elsewhere goes to the start page, and other windows elsewhere are left alone.
 */
function reloadUiWindows() {
  for (const { page } of allWindows()) {
    if (page.isDestroyed || !isTrustedPageContents(page)) continue;
    if (isUiOrigin(page.getURL())) {
      page.reload().catch((error) => log.warn(`a page stays as it is: ${faultMessage(error)}`));
    } else if (page === getMainWindow()?.page) {
      void loadPage(page, startUrl());
    }
  }
}
