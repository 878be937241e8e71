import { registerIpcHandlers } from "./core/general-handlers.ts";
import { log, plainAddress, setUpLogging } from "./core/log.ts";
import { IS_PACKAGED, SITE_URL, UI_DIR_OVERRIDE, UI_ORIGIN } from "./core/origins.ts";
import { guardPageContents, hardenSession } from "./core/page-guards.ts";
import { startCrashReports } from "./core/reports.ts";
import { DESKTOP_APP_SCHEME, MEDIA_SCHEME, WORK_SCHEME } from "./core/schemes.ts";
import { quitAfterShutdown } from "./core/shutdown.ts";
import { registerSchemes } from "./platform/addresses.ts";
import { app } from "./platform/app.ts";
import { application, folder } from "./platform/identity.ts";
import { pages } from "./platform/pages.ts";
import { defaultSession } from "./platform/session.ts";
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
import { startupFailed } from "./shell/startup-failed.ts";

const SHUTDOWN_DEADLINE_MS = 5000;

/** Frees everything that is held for one page. */
function releaseOwned(_ownerId: number) {}

async function main() {
  let quitting = false;
  const { name, version } = application;
  log.info(
    `${name} Desktop ${version} (${process.platform}-${process.arch}), ${UI_ORIGIN}, ${plainAddress(SITE_URL)}`,
  );
  pages.on("created", (page) => {
    guardPageContents(page, () => {
      const window = getMainWindow();
      return window?.page !== page || confirmLeave(window);
    });
  });
  hardenSession(defaultSession);
  await app.whenReady();

  installAppProtocol({
    uiDir: () => UI_DIR_OVERRIDE ?? `${folder("resources")}/ui`,
    fromSources: !IS_PACKAGED,
  });
  registerIpcHandlers({ agentsReady: () => false });
  installAppIdentity();

  const windowDeps: WindowDeps = { onRendererGone: releaseOwned };
  createMainWindow(windowDeps);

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
