/*
 * Registers handlers for what concerns the application as a whole: its info, sleep blocking,
 * opening links and the page log. The info is answered directly through `answerNow`, while the
 * others go through `handle`, which checks the page, the update lock and the payload first.
 */
import { answerNow } from "../platform/browser/ipc.ts";
import { application } from "../platform/identity.ts";
import type { DesktopInfo, ModelInfo } from "./desktop-info.ts";
import { handle } from "./handle.ts";
import { IPC } from "./ipc-table.ts";
import { scoped } from "./log.ts";
import { SITE_ORIGIN, UI_ORIGIN } from "./origins.ts";
import { allowSleep, preventSleep } from "./sleep-blockers.ts";
import { isExternalOpenable, openInBrowser } from "./system-browser.ts";

/**
 * Used where no `models` service is given, so that a page still finds the required fields of
 * `ModelInfo`.
 */
const NO_MODELS: ModelInfo = {
  denoise: false,
  clipText: false,
  clipImage: false,
  faces: false,
  objects: false,
  separation: false,
  stems: false,
  beats: false,
  people: false,
  portrait: false,
  videoQuality: [],
  person: null,
  modelStore: null,
};

/** Answers what pages ask of the application itself. */
export function registerIpcHandlers(services: {
  agentsReady: () => boolean;
  models?: () => ModelInfo;
}) {
  answerNow(
    IPC.getInfo,
    (): DesktopInfo => ({
      uiOrigin: UI_ORIGIN,
      siteOrigin: SITE_ORIGIN,
      agents: services.agentsReady(),
      appVersion: application.version,
      platform: process.platform,
      arch: process.arch,
      ...(services.models?.() ?? NO_MODELS),
    }),
  );

  // Blockers are kept under the id of the calling page, which comes from the call and not from the
  // payload.
  handle(IPC.powerPrevent, ({ ownerId }, { reason }) => preventSleep(ownerId, reason));
  handle(IPC.powerAllow, ({ ownerId }, { id }) => allowSleep(ownerId, id));

  handle(IPC.openExternal, async (_call, { url }) => {
    if (!isExternalOpenable(url)) throw new Error("only http(s) URLs can be opened");
    await openInBrowser(url);
  });
  handle(IPC.appLog, ({ ownerId }, { scope, message }) => {
    scoped(`page:${scope}`).info(`#${ownerId} ${message}`);
  });
}
