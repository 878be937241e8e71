import { registerIpcHandlers } from "./core/general-handlers.ts";
import { log, plainAddress, setUpLogging } from "./core/log.ts";
import { registerMediaHandlers } from "./core/media-handlers.ts";
import { isUiOrigin } from "./core/navigation.ts";
import { IS_PACKAGED, SITE_URL, UI_DIR_OVERRIDE, UI_ORIGIN } from "./core/origins.ts";
import { guardPageContents, hardenSession } from "./core/page-guards.ts";
import { startCrashReports } from "./core/reports.ts";
import { workEndedFor } from "./core/running-work.ts";
import { DESKTOP_APP_SCHEME, MEDIA_SCHEME, WORK_SCHEME } from "./core/schemes.ts";
import { onShutdown, quitAfterShutdown } from "./core/shutdown.ts";
import { scheduleMaintenance } from "./maintenance.ts";
import { registerSchemes } from "./platform/addresses.ts";
import { app } from "./platform/app.ts";
import { application, folder } from "./platform/identity.ts";
import { pages } from "./platform/pages.ts";
import { defaultSession } from "./platform/session.ts";
import { registerPaths, toPublic } from "./render/public-media.ts";
import { installAppIdentity } from "./shell/app-identity.ts";
import { installAppProtocol } from "./shell/app-protocol.ts";
import { acquireSingleInstance, onDeepLink } from "./shell/arrivals.ts";
import {
  confirmLeave,
  createMainWindow,
  getMainWindow,
  showMainWindow,
  type WindowDeps,
} from "./shell/main-window.ts";
import { installMediaProtocol } from "./shell/media-scheme.ts";
import { startupFailed } from "./shell/startup-failed.ts";
import { extensionsFor } from "./storage/media-kinds.ts";
import { createStorage } from "./storage/storage.ts";
import { registerStorageIpc } from "./storage/storage-ipc.ts";

const SHUTDOWN_DEADLINE_MS = 5000;

async function main() {
  let quitting = false;
  pages.on("created", (page) => {
    guardPageContents(page, () => {
      const window = getMainWindow();
      return window?.page !== page || confirmLeave(window);
    });
  });
  hardenSession(defaultSession);
  await app.whenReady();
  const { name, version } = application;
  const system = `${process.platform}-${process.arch}, Chromium ${await app.browserVersion()}`;
  log.info(`${name} Desktop ${version} (${system}), ${UI_ORIGIN}, ${plainAddress(SITE_URL)}`);

  installAppProtocol({
    uiDir: () => UI_DIR_OVERRIDE ?? `${folder("resources")}/ui`,
    fromSources: !IS_PACKAGED,
  });
  const storage = createStorage();
  const { registry } = storage;
  onShutdown("media registry", () => registry.flush());
  installMediaProtocol(registry, { isAllowedRequester: isUiOrigin, uiOrigin: UI_ORIGIN });

  registerIpcHandlers({ agentsReady: () => false });
  registerMediaHandlers({
    extensionsFor,
    register: (paths, anyFile) => registerPaths(registry, paths, anyFile),
    async findBySig(sig) {
      const entry = await registry.resolveBySig(sig);
      return entry && toPublic(entry);
    },
  });
  registerStorageIpc(storage);
  installAppIdentity();

  /** Frees everything that is held for one page. */
  function releaseOwned(ownerId: number) {
    workEndedFor(ownerId, "page");
    storage.media.abortAllFor(ownerId);
  }
  const windowDeps: WindowDeps = {
    onRendererGone(ownerId, windowGone) {
      releaseOwned(ownerId);
      if (windowGone) workEndedFor(ownerId, "window");
    },
  };
  scheduleMaintenance(createMainWindow(windowDeps), storage, () => quitting);

  onDeepLink(() => {
    if (!quitting) showMainWindow(windowDeps);
  });
  app.on("all-windows-closed", () => {
    if (process.platform !== "darwin") app.quit();
  });
  quitAfterShutdown(app, SHUTDOWN_DEADLINE_MS, () => {
    quitting = true;
  });
  if (!IS_PACKAGED) log.info("dev mode: updates off, devtools on");
}

setUpLogging();
startCrashReports();
registerSchemes([
  { scheme: MEDIA_SCHEME },
  { scheme: WORK_SCHEME },
  { scheme: DESKTOP_APP_SCHEME, codeCache: true },
]);
app.quitOnSignals();
if (acquireSingleInstance()) {
  main().catch(startupFailed);
} else {
  if (!IS_PACKAGED) {
    console.log(
      "Tavren is already open, so this copy is closing. Quit the running copy, which may have no window left, and start again.",
    );
  }
  app.quit();
}
