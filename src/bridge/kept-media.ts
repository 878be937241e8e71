/*
 * Keeps media through the main process, either by linking a file that has a path or by writing
 * chunks under an id. Kept items are then looked up and removed by `sig`.
 */
import { IPC } from "../core/ipc-table.ts";
import type { MediaKeepOpen } from "../core/payloads/media.ts";
import { invoke } from "./invoke.ts";
import { pathsOf } from "./media.ts";

export const keptMedia = {
  async link(file: File, sig: string): Promise<boolean> {
    const [path] = await pathsOf([file]);
    // Without a path this answers false, and the main process isn't asked.
    return path !== undefined && invoke(IPC.mediaKeepLink, { path, sig });
  },
  open: (meta: MediaKeepOpen) => invoke(IPC.mediaKeepOpen, meta),
  write: (id: string, chunk: Uint8Array) => invoke(IPC.mediaKeepWrite, { id, chunk }),
  finish: (id: string) => invoke(IPC.mediaKeepFinish, { id }),
  abort: (id: string) => invoke(IPC.mediaKeepAbort, { id }),
  has: (sig: string) => invoke(IPC.mediaKeepHas, { sig }),
  remove: (sig: string) => invoke(IPC.mediaKeepRemove, { sig }),
};
