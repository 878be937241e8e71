/*
 * Maps the channels for overlay and code stage captures to their answers: opening gives a string,
 * a frame gives bytes, closing gives nothing.
 */
import type { IPC } from "../ipc-table.ts";

export type StageAnswers = {
  /** The number of the capture. */
  [IPC.overlayCaptureOpen]: string;
  [IPC.overlayCaptureFrame]: Uint8Array;
  [IPC.overlayCaptureClose]: void;

  [IPC.codeStageResolve]: { url: string; rootToken: string } | null;
  [IPC.codeStageWatch]: boolean;
  [IPC.codeStageUnwatch]: void;
  [IPC.codeStageCaptureOpen]: string;
  [IPC.codeStageCaptureFrame]: Uint8Array;
  [IPC.codeStageCaptureClose]: void;
};
