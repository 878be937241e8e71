/*
 * Lets the creator connect a generation account from the editor. An installer keeps the program
 * under the user-data folder, a service runs it, and page requests are passed to that service.
 * State travels the other way: each change the service reports is sent to the main window's page.
 * The caller gets the service and a pair, `begin` and `begun`, by which other work can wait for
 * the first page.
 */
import { basename, join } from "node:path";
import { handle } from "../core/handle.ts";
import { IPC } from "../core/ipc-table.ts";
import { scoped } from "../core/log.ts";
import { onShutdown } from "../core/shutdown.ts";
import { openInBrowser } from "../core/system-browser.ts";
import { fetchDownload } from "../generation/dreamina/download.ts";
import { createDreaminaInstaller } from "../generation/dreamina/installer.ts";
import { createDreaminaCli } from "../generation/dreamina/program.ts";
import { dreaminaReleases } from "../generation/dreamina/releases.ts";
import { createDreaminaService } from "../generation/dreamina/service.ts";
import { send } from "../platform/browser/ipc.ts";
import { defaultSession } from "../platform/browser/session.ts";
import { folder } from "../platform/identity.ts";
import { getMainWindow } from "../shell/main-window.ts";
import type { StudioStorage } from "./storage.ts";

export type Dreamina = ReturnType<typeof startDreamina>;

/** The creator's own account at a generation service, which they connect in the editor. */
export function startDreamina({ projectFolder }: StudioStorage) {
  const root = join(folder("userData"), "dreamina");
  const { info: log } = scoped("dreamina");
  const installer = createDreaminaInstaller({
    root,
    releases: dreaminaReleases(log),
    download: fetchDownload(defaultSession.fetch),
    log,
  });
  const service = createDreaminaService({
    root,
    installer,
    run: createDreaminaCli({ root, binary: installer.path, log }),
    openBrowser: openInBrowser,
    // The last part of the project's folder path serves as the title, so a folder ending in
    // "films/Trip" gives "Trip". An id without a folder throws, so no work goes on under an empty
    // name.
    async projectTitle(id) {
      const place = await projectFolder(id);
      if (!place) throw new Error("no project folder for this id");
      return basename(place);
    },
    log,
  });

  // The window is looked up at every change because it can be closed or replaced meanwhile. A
  // change that finds no live page is dropped, and a page that comes later asks by
  // `dreaminaState`.
  service.subscribe((state) => {
    const page = getMainWindow()?.page;
    if (page && !page.isDestroyed) send(page, IPC.dreaminaChanged, state);
  });
  handle(IPC.dreaminaState, () => service.state());
  handle(IPC.dreaminaConnect, (_call, { region }) => service.connect(region));
  handle(IPC.dreaminaCancel, () => service.cancel());
  handle(IPC.dreaminaDisconnect, () => service.disconnect());
  handle(IPC.dreaminaModels, (_call, { kind }) => service.models(kind));
  handle(IPC.dreaminaVoices, (_call, { model }) => service.voices(model));
  onShutdown("dreamina", () => service.cancel());

  const begun = Promise.withResolvers<void>();
  return {
    service,
    /** Settles when the first page is there: until then the account can wait. */
    begun: begun.promise,
    // Resolves before it reads the state, so those waiting on `begun` go on even when that read is
    // slow or fails.
    async begin() {
      begun.resolve();
      await service.state();
    },
  };
}
