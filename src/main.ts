import { join } from "node:path";
import { ProjectTurns } from "./agents/host/project-turns.ts";
import { resolveLoginPath } from "./agents/runtimes/search-path.ts";
import { registerIpcHandlers } from "./core/general-handlers.ts";
import { handle } from "./core/handle.ts";
import { IPC } from "./core/ipc-table.ts";
import { log, plainAddress, scoped } from "./core/log.ts";
import { registerMediaHandlers } from "./core/media-handlers.ts";
import { isUiOrigin } from "./core/navigation.ts";
import { IS_PACKAGED, SITE_ORIGIN, SITE_URL, UI_ORIGIN } from "./core/origins.ts";
import { guardPageContents, hardenSession } from "./core/page-guards.ts";
import { workEndedFor, workToLose } from "./core/running-work.ts";
import { registerScanHandlers } from "./core/scan-handlers.ts";
import { APP_UI_ORIGIN } from "./core/schemes.ts";
import { onShutdown, quitAfterShutdown, SHUTDOWN_DEADLINE_MS } from "./core/shutdown.ts";
import { registerNotices } from "./core/third-party-notices.ts";
import { startAgents } from "./desktop-agents.ts";
import { startMaintenance } from "./maintenance.ts";
import { startBodies } from "./models/bodies/start-bodies.ts";
import { startMediaEngine } from "./models/media-engine/start-media-engine.ts";
import { startPeople } from "./models/people/start-people.ts";
import { startQuality } from "./models/quality/start-quality.ts";
import { startSeparations } from "./models/separations/start-separations.ts";
import { startModels } from "./models/start-models.ts";
import { createModelStore } from "./models/store/create-model-store.ts";
import { table } from "./models/store/model-pins.ts";
import { VisionHelper } from "./models/vision-helper.ts";
import { app } from "./platform/app.ts";
import { application, folder } from "./platform/identity.ts";
import { pages } from "./platform/pages.ts";
import { defaultSession } from "./platform/session.ts";
import { projectWorkspace } from "./project-workspace.ts";
import { startExports } from "./render/exports/start-exports.ts";
import { mediaHandleOf, registerPaths, toPublic } from "./render/public-media.ts";
import { startStages } from "./render/start-stages.ts";
import { createStills } from "./render/stills.ts";
import { WorkFolders } from "./render/work-folders/work-folders.ts";
import { installWorkProtocol } from "./render/work-folders/work-scheme.ts";
import { appFilesHandler } from "./shell/app-files.ts";
import { installAppIdentity } from "./shell/app-identity.ts";
import { installAppProtocol } from "./shell/app-scheme.ts";
import { appToolsDir, ffmpegPath, ffprobePath, visionHelperPath } from "./shell/app-tools.ts";
import { firstPage, installArrivals, onDeepLink, openFiles, pageOf } from "./shell/arrivals.ts";
import { lastDevPage } from "./shell/dev-page.ts";
import { registerFontHandlers } from "./shell/fonts/computer-fonts.ts";
import { confirmLeave } from "./shell/leave-question.ts";
import {
  createMainWindow,
  getMainWindow,
  pageBridge,
  reopenMainWindow,
  showMainWindow,
  type WindowDeps,
  whenPainted,
} from "./shell/main-window.ts";
import { installMediaProtocol } from "./shell/media-scheme.ts";
import { expandOpenPaths } from "./shell/open-paths.ts";
import { showOpenedFiles } from "./shell/opened-files.ts";
import { startUiPacks } from "./shell/packs/start-ui-packs.ts";
import { watchProcesses } from "./shell/process-watch.ts";
import { startupFailed } from "./shell/startup-failed.ts";
import { startTelemetry, watchAccount } from "./shell/telemetry/start-telemetry.ts";
import { currentUiDir } from "./shell/ui-files.ts";
import { createAppRule, startAppRule } from "./shell/update-rule.ts";
import { createUpdater, registerUpdateHandlers } from "./shell/updates/updater.ts";
import { fontCache } from "./shell/web-fonts.ts";
import { ALL_MEDIA_KINDS, extensionsFor, kindFor, mimeFor } from "./storage/media/media-kinds.ts";
import { startBeats } from "./storage/start-beats.ts";
import { createStorage, pathForSig } from "./storage/storage.ts";
import { registerStorageIpc } from "./storage/storage-ipc.ts";

/** Creates every service, connects them, and opens the main window. */
export async function main() {
  let quitting = false;
  void resolveLoginPath();
  installArrivals();
  pages.on("created", (page) => {
    guardPageContents(page, () => {
      const window = getMainWindow();
      return window?.page !== page || confirmLeave(window);
    });
  });
  hardenSession(defaultSession);
  await app.whenReady();
  watchProcesses();

  const { fetch } = defaultSession;
  const appRule = createAppRule(fetch);
  const telemetry = startTelemetry(appRule.fetch);
  const fonts = fontCache((url, init) => fetch(url, { ...init, pastOwnSchemes: true }));
  const modelStore = createModelStore({ siteFetch: appRule.fetch, fetch });
  const uiPacks = startUiPacks(fetch);
  installAppProtocol({
    uiOrigin: APP_UI_ORIGIN,
    siteOrigin: SITE_ORIGIN,
    uiDir: currentUiDir,
    files: appFilesHandler({ store: modelStore, fonts }),
    rule: appRule,
    fetch,
    mimeFor,
    fromSources: !IS_PACKAGED,
  });
  const storage = createStorage();
  const { registry } = storage;
  onShutdown("media registry", () => registry.flush());
  installMediaProtocol(registry, { isAllowedRequester: isUiOrigin, uiOrigin: UI_ORIGIN });
  const workFolders = new WorkFolders();
  installWorkProtocol(workFolders, { mimeFor });

  const { projects } = storage;
  const projectTurns = new ProjectTurns();
  const account = watchAccount({
    siteFetch: appRule.fetch,
    cookies: defaultSession.cookies,
    telemetry,
    signedIn: () => models.prefetch.resume(),
  });
  const models = startModels(modelStore, account.isSignedIn);
  const agentHost = await startAgents({
    telemetry,
    siteFetch: appRule.fetch,
    cookies: defaultSession.cookies,
    projectFolder: (id) => projects.folderOf(id),
    projectDataFolder: (id) => projects.dataDirOf(id),
    registerMedia: (paths, anyFile) => registerPaths(registry, paths, anyFile),
    pathForSig: (sig) => pathForSig(storage, sig),
    projectTurns,
    checkpoint: (id, turnAt) => projects.checkpoint(id, turnAt),
    knownProjects: () => projects.known(),
    releaseOwned,
  });

  const updater = createUpdater(fetch);
  registerIpcHandlers({ agentsReady: () => agentHost !== null, models: models.info });
  registerUpdateHandlers(updater);
  registerFontHandlers();
  const vision = new VisionHelper(visionHelperPath(), (line) => log.warn(`vision: ${line}`));
  onShutdown("vision helper", () => vision.close());
  const mediaEngine = await startMediaEngine(registry);
  const publicBySig = async (sig: string) => {
    const entry = await registry.resolveBySig(sig);
    return entry && toPublic(entry);
  };
  registerMediaHandlers({
    extensionsFor,
    register: (paths, anyFile) => registerPaths(registry, paths, anyFile),
    findBySig: publicBySig,
    stillOf: createStills({ folder: join(folder("userData"), "stills"), registry, vision }),
  });
  registerScanHandlers({
    models: models.lanes.models,
    frames: models.lanes.frames,
    vision,
    findBySig: (sig) => registry.resolveBySig(sig),
    findByAddress: (address) => registry.resolve(mediaHandleOf(address) ?? ""),
    notes: {
      shots: (sig, cuts) => projects.noteShots(sig, cuts),
      sound: (sig, scan) => projects.noteSound(sig, scan),
    },
  });
  const exports = startExports({
    ffmpegPath,
    bridge: pageBridge,
    releaseOwned,
    findBySig: (sig) => registry.resolveBySig(sig),
    mixExport: (...mix) => models.lanes.models.mixExport(...mix),
    telemetry,
  });
  const stages = startStages({
    workFolders,
    workspaceOf: projectWorkspace(agentHost),
    uiDir: currentUiDir,
  });
  registerNotices(table, appToolsDir());
  registerStorageIpc(storage, {
    models: models.lanes.models,
    removed: async (id) => agentHost?.removeWorkspaces(id),
    turnActive: (id) => projectTurns.active(id),
  });
  const made = {
    findBySig: publicBySig,
    register: async (path: string) => (await registerPaths(registry, [path]))[0] ?? null,
    projectFolder: (id: string) => projects.folderOf(id),
  };
  startSeparations({ lane: models.lanes.models, store: storage.media, ...made });
  startQuality({ lane: models.lanes.video, ffprobe: ffprobePath, ...made });
  startBeats(storage, models.lanes.models);
  startBodies(models.lanes.models);
  startPeople({
    lane: models.lanes.models,
    dataDirOf: (id) => projects.dataDirOf(id),
    pathForSig: (sig) => pathForSig(storage, sig),
  });

  /** Frees everything that is held for one page. */
  function releaseOwned(ownerId: number) {
    workEndedFor(ownerId, "page");
    storage.media.abortAllFor(ownerId);
    exports.abortAllFor(ownerId);
    stages.release(ownerId);
    mediaEngine?.closeAllFor(ownerId);
  }
  const windowDeps: WindowDeps = {
    workToLose,
    crashLoop: uiPacks.crashLoop,
    onRendererGone(ownerId, windowGone) {
      releaseOwned(ownerId);
      if (!windowGone) return;
      workEndedFor(ownerId, "window");
      void agentHost?.closeOwnedBy(ownerId);
    },
    failed: startupFailed,
  };
  const bringForward = () => {
    if (!quitting) showMainWindow(windowDeps);
  };
  installAppIdentity({
    updater,
    checkPolicy: () => appRule.checkPolicy(),
    openFiles: (paths) => openFiles.enqueue(paths),
    mediaExtensions: extensionsFor(ALL_MEDIA_KINDS),
    projectFolderOf: async (id) => projects.folderOf(id),
    showMainWindow: bringForward,
    uiPackNumber: uiPacks.uiPackNumber,
  });
  handle(IPC.openFilesTake, () => openFiles.drain());
  const mainWindow = createMainWindow(windowDeps, firstPage() ?? lastDevPage());
  mainWindow.once("ready-to-show", () => telemetry.launch(performance.now()));
  // What the first page can do without would only make it late.
  const painted = whenPainted(mainWindow);
  painted.then(() => {
    if (quitting) return;
    void account.ask();
    agentHost?.agents.listAgents().catch(() => {});
    startMaintenance({ storage, models }, () => quitting);
  });

  openFiles.attach({
    expand: (paths) => expandOpenPaths(paths, (name) => kindFor(name) !== null),
    register: async (path) => toPublic(await registry.register(path)),
    log: scoped("open-files"),
    onReady: (sigs) => !quitting && showOpenedFiles(sigs, windowDeps),
    onEmpty: bringForward,
  });
  onDeepLink((link) => {
    if (!quitting) showMainWindow(windowDeps, link ? pageOf(link) : undefined);
  });
  quitAfterShutdown(app, SHUTDOWN_DEADLINE_MS, () => {
    quitting = true;
    openFiles.dispose();
  });

  const { name, version } = application;
  const browser = await app.browserVersion().catch(() => "missing"); // the window says why
  const system = `${process.platform}-${process.arch}, Chromium ${browser}`;
  log.info(`${name} Desktop ${version} (${system}), ${UI_ORIGIN}, ${plainAddress(SITE_URL)}`);
  app.on("all-windows-closed", () => {
    if (process.platform !== "darwin") app.quit();
  });
  updater.start();
  startAppRule(appRule, {
    painted,
    updater,
    reopenMainWindow,
    onPolicy: ({ pack }) => uiPacks.offer(pack),
  });
  if (!IS_PACKAGED) log.info("dev mode: updates off, devtools on");
}
