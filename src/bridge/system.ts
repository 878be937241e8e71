/*
 * Joins the page to the application around it, with its updates, sleep, language and log. Calls
 * that have an answer go through invoke; uiReady and log go through forget.
 */
import { IPC } from "../core/ipc-table.ts";
import type { Locale } from "../core/locales.ts";
import { on } from "../platform/page-side/bridge-world.ts";
import { forget, invoke } from "./invoke.ts";

export const system = {
  getUpdateState: () => invoke(IPC.updateGet),
  // The state comes as unknown, so the listener has to check its shape before use.
  onUpdateState: (listener: (state: unknown) => void) => on(IPC.updateState, listener),
  checkForUpdates: () => invoke(IPC.updateCheck),
  installUpdate: () => invoke(IPC.updateInstall),
  uiReady: () => forget(IPC.uiReady),
  preventSleep: (reason: string) => invoke(IPC.powerPrevent, { reason }),
  allowSleep: (id: number) => invoke(IPC.powerAllow, { id }),
  openExternal: (url: string) => invoke(IPC.openExternal, { url }),
  thirdPartyNotices: () => invoke(IPC.thirdPartyNotices),
  setLanguage: (locale: Locale) => invoke(IPC.appLanguage, { locale }),
  log: (scope: string, message: string) => forget(IPC.appLog, { scope, message }),
};
