/*
 * Prepares the process in a fixed order: language first, then arrivals and page guards, then the
 * wait for the browser, and last the watch on processes.
 */
import { resolveLoginPath } from "../agents/runtimes/search-path.ts";
import { guardPageContents, hardenSession } from "../core/page-guards.ts";
import { appLanguage, chosenLanguage } from "../core/settings.ts";
import { writeUsersLetters } from "../core/stored-language.ts";
import { app } from "../platform/app.ts";
import { pages } from "../platform/browser/pages.ts";
import { defaultSession } from "../platform/browser/session.ts";
import { setChosenLanguage } from "../platform/identity.ts";
import { installArrivals } from "../shell/arrivals.ts";
import { confirmLeave } from "../shell/leave-question.ts";
import { getMainWindow } from "../shell/main-window.ts";
import { watchProcesses } from "../shell/process-watch.ts";

/** Takes what this copy was opened with, guards all pages to come, and waits for the browser. */
export async function startPlatform() {
  setChosenLanguage(chosenLanguage);
  appLanguage().onChange(writeUsersLetters);
  // Not awaited, so a slow login shell can't delay the start.
  void resolveLoginPath();
  installArrivals();
  // Listens before the browser is ready, so that pages made later get their guards on creation.
  pages.on("created", (page) => {
    guardPageContents(page, () => {
      const window = getMainWindow();
      // Only the main window's page asks before it is left; for another page, or without a main
      // window, the answer is true at once.
      return window?.page !== page || confirmLeave(window);
    });
  });
  hardenSession(defaultSession);
  await app.whenReady();
  watchProcesses();
}
