import type { IPC } from "../ipc-table.ts";

export type AnalysisAnswers = {
  [IPC.voiceClean]: "done" | "no-sound" | null;
  [IPC.voiceCleanCancel]: void;
  [IPC.voiceSeparateCancel]: void;
  [IPC.videoImproveCancel]: void;
};
