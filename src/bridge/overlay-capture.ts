import { IPC } from "../core/ipc-table.ts";
import type { OverlayCaptureOpen } from "../core/payloads/stages.ts";
import { invoke } from "./invoke.ts";

/** Draws titles and graphics frame by frame, to be laid over a picture. */
export const overlayCapture = {
  open: (spec: OverlayCaptureOpen) => invoke(IPC.overlayCaptureOpen, spec),

  frame: (sessionId: string, t: number, blockIds?: string[]) =>
    invoke(IPC.overlayCaptureFrame, {
      sessionId,
      t,
      ...(blockIds && { blockIds: [...blockIds] }),
    }),

  close: (sessionId: string) => invoke(IPC.overlayCaptureClose, { sessionId }),
};
