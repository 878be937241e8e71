import { IPC } from "../core/ipc-table.ts";
import { given, invoke } from "./invoke.ts";

/** Films and sounds that the browser can't read, as the media engine reads them. */
export const hostVideo = {
  open: (sig: string) => invoke(IPC.hostVideoOpen, { sig }),
  frame: (source: string, time: number, ticket: string, near?: boolean) =>
    invoke(IPC.hostVideoFrame, { source, time, ticket, ...given({ near }) }),
  close: (source: string) => invoke(IPC.hostVideoClose, { source }),
  probe: (sig: string) => invoke(IPC.hostVideoProbe, { sig }),
  openSound: (sig: string) => invoke(IPC.hostSoundOpen, { sig }),
  readSound: (source: string, time: number, seconds: number) =>
    invoke(IPC.hostSoundRead, { source, time, seconds }),
};
