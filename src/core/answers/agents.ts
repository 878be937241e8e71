import type { IPC } from "../ipc-table.ts";

export type AgentAnswers = {
  [IPC.agentCancel]: void;
  [IPC.agentClose]: void;
};
