import { IPC } from "../core/ipc-table.ts";
import { on } from "../platform/page-side/bridge-world.ts";
import { invoke } from "./invoke.ts";
import { filesOf } from "./media.ts";

/** Files that the creator opened with the application from outside. */
export const openFiles = {
  /** Gives those that wait, and nobody gets them again. */
  take: async () => filesOf(await invoke(IPC.openFilesTake)),
  onReady: (listener: () => void) => on(IPC.openFilesReady, () => listener()),
};
