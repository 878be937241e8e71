import { IPC } from "../core/ipc-table.ts";
import { forget, invoke } from "./invoke.ts";

type PictureSize = { width: number; height: number; fps: number };

/** For the hidden windows that draw a part of a film, each under the token of its address. */
export const exportPart = {
  take: (token: string) => invoke(IPC.exportPartTake, { token }),
  open: (token: string, size: PictureSize) => invoke(IPC.exportPartOpen, { token, ...size }),
  encoder: (token: string, ready: boolean) => invoke(IPC.exportPartEncoder, { token, ready }),
  progress: (token: string, done: number) => forget(IPC.exportPartProgress, { token, done }),
  finish: (token: string, stream?: string) =>
    invoke(IPC.exportPartFinish, { token, ...(stream !== undefined && { stream }) }),
  claim: (token: string) => invoke(IPC.exportPartClaim, { token }),
  fail: (token: string, message: string) => invoke(IPC.exportPartFail, { token, message }),
};
