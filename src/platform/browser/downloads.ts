import { rm } from "node:fs/promises";
import { logger } from "../log.ts";
import type { DebuggerConnection } from "./debugger-pipe.ts";

const log = logger("session");

/** Lets the browser save files as it does, except for frames that may not. Gives those that still come. */
export function watchDownloads(
  browser: DebuggerConnection,
  mayDownload: (frameId: string) => boolean,
  note: (file: string, isComing: boolean) => void,
): ReadonlySet<string> {
  const coming = new Set<string>();
  const refused = new Set<string>();
  const report = (error: Error) => browser.isBrowserGone || log.warn(error.message);

  browser.on("Browser.downloadWillBegin", ({ guid, frameId, suggestedFilename }) => {
    coming.add(guid);
    if (mayDownload(frameId)) return note(guid, true);
    refused.add(guid);
    log.info(`a page inside a page was not let save "${suggestedFilename}"`);
    browser.call("Browser.cancelDownload", { guid }).catch(report);
  });
  browser.on("Browser.downloadProgress", ({ guid, state, filePath }) => {
    if (state === "inProgress") return;
    coming.delete(guid);
    note(guid, false);
    if (!refused.delete(guid)) return;
    // A small file is there before it can be stopped.
    if (filePath) rm(filePath, { force: true }).catch(report);
  });
  browser.ended.then(() => {
    for (const guid of coming) note(guid, false);
  });
  ruleDownloads(browser).catch(report);
  return coming;
}

/** To be said again after another rule has ended: there is one for the whole browser. */
export async function ruleDownloads(browser: DebuggerConnection) {
  const told = { behavior: "default", eventsEnabled: true } as const;
  await browser.call("Browser.setDownloadBehavior", told);
}
