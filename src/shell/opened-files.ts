import { IPC } from "../core/ipc-table.ts";
import { startUrl } from "../core/origins.ts";
import { send } from "../platform/browser/ipc.ts";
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
  const showStart = () => void showMainWindow(deps, startUrl());
  if (lost.length > 0) {
    await leaveFor(sigs, () => confirmLeave(window, lost), showStart);
  } else if (kind === "foreign") {
    showStart();
  } else {
    showMainWindow(deps);
    send(window.page, IPC.openFilesReady);
  }
}

let asking: Promise<boolean> | undefined;

/** The answer holds for all files that come while the creator is asked. Those of a no are dropped. */
export async function leaveFor(sigs: string[], ask: () => Promise<boolean>, leave: () => void) {
  const isFirst = !asking;
  asking ??= ask().finally(() => {
    asking = undefined;
  });
  if (!(await asking)) openFiles.discard(sigs);
  else if (isFirst) leave();
}
