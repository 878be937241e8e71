import type { IPC } from "../ipc-table.ts";

export type ModelAnswers = {
  [IPC.modelsConnect]: true;
};
