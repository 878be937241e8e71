import { IPC } from "../core/ipc-table.ts";
import { startUrl } from "../core/origins.ts";
import { send } from "../platform/ipc.ts";
import { classifyPageForOpenFiles, openFiles } from "./arrivals.ts";
import { confirmLeave } from "./leave-question.ts";
import { getMainWindow, showMainWindow, type WindowDeps } from "./main-window.ts";

/** Brings the editor to take files that have just been opened, on the start page if need be. */
export async function showOpenedFiles(sigs: string[], deps: WindowDeps): Promise<void> {
  const window = getMainWindow();
  const url = window?.page.getURL();
  const kind = url && classifyPageForOpenFiles(url);
  if (!window || !kind || kind === "auth-or-welcome") {
    showMainWindow(deps); // the files wait for its next page
    return;
  }
  const lost = kind === "other" ? deps.workToLose({ page: window.page.id }) : [];
  if (lost.length > 0 && !(await confirmLeave(window, lost))) {
    openFiles.discard(sigs);
  } else if (lost.length > 0 || kind === "foreign") {
    showMainWindow(deps, startUrl());
  } else {
    showMainWindow(deps);
    send(window.page, IPC.openFilesReady);
  }
}
