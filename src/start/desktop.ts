/*
 * Brings up the visible studio: identity and menu, main window, opened files and links, updates
 * and the app rule. Work the first page can do without waits until that page is painted.
 * `isQuitting` is shared by the callbacks here, so that nothing shows a window or starts late work
 * once quitting has begun.
 */
import type { AgentHost } from "../agents/host/agent-host.ts";
import { hostBrowser } from "../browser/app-browser/app-browser.ts";
import { handle } from "../core/handle.ts";
import { IPC } from "../core/ipc-table.ts";
import { log, plainAddress, scoped } from "../core/log.ts";
import { IS_PACKAGED, SITE_URL, UI_ORIGIN } from "../core/origins.ts";
import { workEndedFor, workToLose } from "../core/running-work.ts";
import { quitAfterShutdown, SHUTDOWN_DEADLINE_MS } from "../core/shutdown.ts";
import { installVideoFetcher } from "../kits/web/start-video-downloader.ts";
import { app } from "../platform/app.ts";
import { application } from "../platform/identity.ts";
import { toPublic } from "../render/public-media.ts";
import { installAppIdentity } from "../shell/app-identity.ts";
import { firstPage, onDeepLink, openFiles, pageOf } from "../shell/arrivals.ts";
import { lastDevPage } from "../shell/dev-page.ts";
import {
  createMainWindow,
  reopenMainWindow,
  showMainWindow,
  type WindowDeps,
  whenPainted,
} from "../shell/main-window.ts";
import { expandOpenPaths } from "../shell/open-paths.ts";
import { showOpenedFiles } from "../shell/opened-files.ts";
import { startupFailed } from "../shell/startup-failed.ts";
import { startAppRule } from "../shell/update-rule.ts";
import type { Updater } from "../shell/updates/updater.ts";
import { ALL_MEDIA_KINDS, extensionsFor, kindFor } from "../storage/media/media-kinds.ts";
import type { Dreamina } from "./dreamina.ts";
import { startMaintenance } from "./maintenance.ts";
import type { Models } from "./models.ts";
import type { Site } from "./site.ts";
import type { Skills } from "./skills.ts";
import type { StudioStorage } from "./storage.ts";

type Needs = {
  site: Site;
  skills: Skills;
  storage: StudioStorage;
  account: { ask(): Promise<void> };
  updater: Updater;
  models: Models;
  dreamina: Dreamina;
  agents: AgentHost | null;
  /** Frees all that is held for a page. */
  releaseOwned(pageId: number): void;
};

/** Opens the studio for its creator: menu, main window, and what was opened with the application. */
export async function openDesktop(needs: Needs) {
  const { site, skills, storage, account, updater, models, dreamina, agents, releaseOwned } = needs;
  let isQuitting = false;
  const windowDeps: WindowDeps = {
    workToLose,
    crashLoop: site.uiPacks.crashLoop,
    // Holdings of a page are freed whenever its renderer goes. Only when the window is gone as
    // well is its work ended and are its agent sessions closed; otherwise they are kept.
    onRendererGone(pageId, windowGone) {
      releaseOwned(pageId);
      if (!windowGone) return;
      workEndedFor(pageId, "window");
      void agents?.closeOwnedBy(pageId);
    },
    hostBrowser,
    failed: startupFailed,
  };
  const bringForward = () => {
    if (!isQuitting) showMainWindow(windowDeps);
  };

  installAppIdentity({
    updater,
    checkPolicy: () => site.appRule.checkPolicy(),
    openFiles: (paths) => openFiles.enqueue(paths),
    mediaExtensions: extensionsFor(ALL_MEDIA_KINDS),
    projectFolderOf: storage.projectFolder,
    showMainWindow: bringForward,
    uiPackNumber: site.uiPacks.uiPackNumber,
  });
  // Draining hands over the waiting files and is the page's way to fetch them, as opposed to being
  // sent them.
  handle(IPC.openFilesTake, () => openFiles.drain());
  const mainWindow = createMainWindow(windowDeps, firstPage() ?? lastDevPage());
  // `once`, so a later window doesn't count as another launch. `performance.now()` gives the
  // milliseconds since about the start of the process.
  mainWindow.once("ready-to-show", () => site.telemetry.launch(performance.now()));
  // What the first page can do without would only make it late.
  const painted = whenPainted(mainWindow);
  painted.then(() => {
    // Quitting can begin before the first paint, and then none of this may start.
    if (isQuitting) return;
    void account.ask();
    void dreamina.begin();
    void installVideoFetcher();
    // The list itself isn't used here, and a failure is ignored, since nothing on this path
    // depends on it.
    agents?.agents.listAgents().catch(() => {});
    startMaintenance({ storage, models, skills }, () => isQuitting);
  });

  openFiles.attach({
    // Only names with a known media kind are kept; `kindFor` gives null for the rest.
    expand: (paths) => expandOpenPaths(paths, (name) => kindFor(name) !== null),
    register: async (path) => toPublic(await storage.registry.register(path)),
    log: scoped("open-files"),
    onReady: (sigs) => !isQuitting && showOpenedFiles(sigs, windowDeps),
    onEmpty: bringForward,
  });
  // Without a link the window is just brought forward and no page is asked for.
  onDeepLink((link) => {
    if (!isQuitting) showMainWindow(windowDeps, link ? pageOf(link) : undefined);
  });
  // The flag is set before the queue is disposed of, so callbacks that still arrive find it set.
  quitAfterShutdown(app, SHUTDOWN_DEADLINE_MS, () => {
    isQuitting = true;
    openFiles.dispose();
  });

  await logVersions();
  app.on("all-windows-closed", () => {
    // On macOS an application usually stays open without windows, so there it doesn't quit.
    if (process.platform !== "darwin") app.quit();
  });
  updater.start();
  // Gets `painted` too, so that it can tell when the first page is there.
  startAppRule(site.appRule, {
    painted,
    updater,
    reopenMainWindow,
    onPolicy: ({ pack }) => site.uiPacks.offer(pack),
  });
}

async function logVersions() {
  const { name, version } = application;
  // The version is only for the log, so a failure becomes a word in that line and doesn't stop the
  // start.
  const browser = await app.browserVersion().catch(() => "missing"); // the window says why
  const system = `${process.platform}-${process.arch}, Chromium ${browser}`;
  log.info(`${name} Desktop ${version} (${system}), ${UI_ORIGIN}, ${plainAddress(SITE_URL)}`);
  if (!IS_PACKAGED) log.info("dev mode: updates off, devtools on");
}
