import { plainAddress, scoped } from "../core/log.ts";
import { startUrl } from "../core/origins.ts";
import { reportProblem } from "../core/reports.ts";
import type { Window } from "../platform/browser/windows.ts";
import { FaultLoop } from "./fault-loop.ts";
import { askAboutHang, watchHangs } from "./hang-watch.ts";
import { loadPage, offlinePage, pageName } from "./load-page.ts";

const log = scoped("window");
const HANG_GRACE_MS = 3000;

/** Pages that ended and should not have. It outlives the window. */
const crashTimes = new FaultLoop();

/** Brings the window's page back when it hangs, crashes or can't be loaded. */
export function rescuePage(
  window: Window,
  needs: {
    /** Frees what the page held. */
    sweep(): void;
    /** The page keeps crashing. True when something has been done about it. */
    crashLoop?(): boolean;
  },
) {
  const { page } = window;
  let isHangReload = false;
  const reload = () => {
    // A process can end before it has shown anything.
    const isBack = page.getURL() ? page.reload() : loadPage(page, startUrl());
    isBack.catch((error) => log.warn(`the page stays away: ${error.message}`));
  };

  watchHangs(page, {
    graceMs: HANG_GRACE_MS,
    ask: (signal) => askAboutHang(window, signal),
    stopped() {
      const stuck = pageName(page.getURL());
      log.warn(`the page stopped responding (${stuck})`);
      reportProblem("the page stopped responding", { page: stuck });
    },
    recovered: (ms) => log.info(`the page responds again after ${Math.round(ms / 1000)} s`),
    reload() {
      log.warn("reloading the page that stopped responding");
      isHangReload = true;
      page.forceCrash();
    },
  });

  page.on("did-fail-load", ({ code, description, url }) => {
    log.warn(`load failed ${code} ${description} ${plainAddress(url)}`);
    loadPage(page, offlinePage());
  });

  page.on("process-gone", ({ reason, exitCode }) => {
    needs.sweep();
    if (reason === "clean-exit") return;
    if (isHangReload) {
      isHangReload = false;
      reload();
      return;
    }
    log.error(`renderer gone: ${reason} (exit ${exitCode})`);
    if (!crashTimes.note()) {
      reload();
    } else if (needs.crashLoop?.()) {
      crashTimes.forget();
    } else {
      log.error("crash loop; showing offline page instead of reloading");
      reportProblem("the page kept crashing", { reason, exitCode });
      loadPage(page, offlinePage());
    }
  });
}
