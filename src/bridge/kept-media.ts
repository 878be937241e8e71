import { IPC } from "../core/ipc-table.ts";
import type { MediaKeepOpen } from "../core/payloads/media.ts";
import { invoke } from "../platform/page-side/bridge-world.ts";
import { pathsOf } from "./media.ts";

export const keptMedia = {
  async link(file: File, sig: string): Promise<boolean> {
    const [path] = await pathsOf([file]);
    return path !== undefined && (invoke(IPC.mediaKeepLink, { path, sig }) as Promise<boolean>);
  },
  open: (meta: MediaKeepOpen) => invoke(IPC.mediaKeepOpen, meta) as Promise<string>,
  write: (id: string, chunk: Uint8Array) => invoke(IPC.mediaKeepWrite, { id, chunk }),
  finish: (id: string) => invoke(IPC.mediaKeepFinish, { id }) as Promise<boolean>,
  abort: (id: string) => invoke(IPC.mediaKeepAbort, { id }),
  has: (sig: string) => invoke(IPC.mediaKeepHas, { sig }) as Promise<boolean>,
  remove: (sig: string) => invoke(IPC.mediaKeepRemove, { sig }),
};
