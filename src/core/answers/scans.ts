import type { IPC } from "../ipc-table.ts";

export type ScanAnswers = {
  /** The opacity of each point. */
  [IPC.visionMatte]: Uint8Array | null;
  [IPC.scanCancel]: void;
  /** A content signature. */
  [IPC.portraitSource]: string | null;
};
