/*
 * Puts together the object through which an editor page reaches the application, and exposes it if
 * the page has the right origin. The computer's abilities are asked for first, since they decide
 * which members exist. The model packages and the lanes are set up next, because the live model
 * calls are built on both. Packages stay current through pushes, and lanes open with their first
 * request.
 */
import type { ModelPackageState } from "../core/answers/models.ts";
import type { DesktopInfo } from "../core/desktop-info.ts";
import { IPC } from "../core/ipc-table.ts";
import { askNow, expose, on } from "../platform/page-side/bridge-world.ts";
import { agents } from "./agents.ts";
import { beats } from "./beats.ts";
import { browser } from "./browser.ts";
import { cache } from "./cache.ts";
import { codeStage } from "./code-stage.ts";
import { connectors } from "./connectors.ts";
import { documents } from "./documents.ts";
import { dreamina } from "./dreamina.ts";
import { exportPart } from "./export-part.ts";
import { fonts } from "./fonts.ts";
import { hostVideo } from "./host-video.ts";
import { invoke } from "./invoke.ts";
import { keptMedia } from "./kept-media.ts";
import { createLanes, type LaneName, type LanePort } from "./lanes.ts";
import { liveModels, visionMattes } from "./live-models.ts";
import { localSpeech } from "./local-speech.ts";
import { media } from "./media.ts";
import { menu } from "./menu.ts";
import { modelStore } from "./model-store.ts";
import { nativeExport } from "./native-export.ts";
import { openFiles } from "./open-files.ts";
import { overlayCapture } from "./overlay-capture.ts";
import { ModelPackages } from "./packages.ts";
import { people } from "./people.ts";
import { projects } from "./projects.ts";
import { frameScans, frameSearchIndex, scans } from "./scans.ts";
import { skills } from "./skills.ts";
import { system } from "./system.ts";
import { telemetry } from "./telemetry.ts";
import { videoQuality } from "./video-quality.ts";
import { voice } from "./voice.ts";

/**
 * Asked synchronously, because the bridge below is built from the answer while this module loads.
 */
const info = askNow(IPC.getInfo) as DesktopInfo;
const { uiOrigin, appVersion, siteOrigin, platform, arch } = info;

/**
 * Starts from the rows in info, or from none when there is no model store. The callback lets the
 * packages request downloads by id.
 */
const packages = new ModelPackages(info.modelStore ?? [], (ids) =>
  invoke(IPC.modelStoreDownload, { ids }),
);
// Feeds later states into the same object that the live models and the model store use, so both
// see a change.
on(IPC.modelStoreChanged, (rows) => packages.take(rows as ModelPackageState[]));

/**
 * Joins the lanes to IPC. The answer to connect doesn't carry the port, which arrives as a push of
 * its own.
 */
const askModel = createLanes({
  connect: (lane) => invoke(IPC.modelsConnect, { lane }),
  onPort: (listener) =>
    on(IPC.modelsPort, (push, port?: LanePort) => {
      // The port comes beside the message as a second argument; a push without one is ignored.
      if (port) listener((push as { lane: LaneName }).lane, port);
    }),
  // When `again` is true, requests still waiting in the lost lane are put once more to a new one;
  // otherwise they are rejected.
  onLost: (listener) =>
    on(IPC.modelsLost, (push) => {
      const { lane, again } = push as { lane: LaneName; again: boolean };
      listener(lane, again);
    }),
});
const live = liveModels(askModel, packages);
/**
 * Decides on personMatte in three ways: "app" takes the frames lane, any other non-empty value
 * takes the vision channel, and without a value the member is absent.
 */
const { person } = info;

/** All that an editor page can reach of the application. What this computer can't do is not there. */
const bridge = {
  ...(person && {
    personMatte: person === "app" ? live.personMatte : visionMattes.personMatte,
  }),
  ...((platform === "darwin" || platform === "win32") && {
    subjectCutout: visionMattes.subjectCutout,
  }),
  ...(info.portrait && { portrait: live.portrait, portraitTrack: live.portraitTrack }),
  ...(info.objects && { objectMatte: live.objectMatte }),
  ...(info.denoise && { denoise: live.denoise }),
  ...(info.clipText && { frameSearchText: live.frameSearchText }),
  ...(info.clipImage && { frameSearchImage: live.frameSearchImage, frameSearchIndex }),
  ...(info.faces && { frameScans, faceModels: live.faceModels }),
  ...(info.modelStore && { modelStore: modelStore(packages) }),
  ...(info.videoQuality.length > 0 && { videoQuality: videoQuality(info.videoQuality) }),
  ...(info.beats && { beats }),
  ...(info.people && { people }),
  ...(info.agents && { agents }),

  appVersion,
  siteOrigin,
  platform,
  arch,
  nativeExport,
  exportPart,
  overlayCapture,
  codeStage,
  ...scans,
  ...media,
  openFiles,
  ...system,
  projects,
  documents,
  keptMedia,
  dreamina,
  connectors,
  localSpeech,
  browser,
  fonts,
  cache,
  voice: voice(info),
  hostVideo,
  skills,
  telemetry,
  menu,
};
/**
 * Members that are spread in under a condition become optional in this type, so code that uses it
 * has to check that they exist.
 */
export type Bridge = typeof bridge;

// Pages of any other origin get no bridge at all. location.origin has no path or closing slash, so
// uiOrigin has to be written the same way to match.
if (location.origin === uiOrigin) expose("tavrenDesktop", bridge);
