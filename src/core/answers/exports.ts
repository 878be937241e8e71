import type { IPC } from "../ipc-table.ts";

export type ExportAnswers = {
  [IPC.nativeExportAudio]: void;
  [IPC.nativeExportFrame]: void;
  [IPC.nativeExportWrite]: void;
  [IPC.nativeExportFinish]: { path: string; size: number };
  [IPC.nativeExportAbort]: void;
};
