/*
 * Maps each project channel to the type of its answer; nothing here exists at run time.
 */
import type { IPC } from "../ipc-table.ts";

export type ProjectAnswers = {
  [IPC.projectsList]: { id: string; meta: string }[];
  [IPC.projectsRead]: string | null;
  [IPC.projectsWrite]: void;
  [IPC.projectsRemove]: void;
  [IPC.projectsReveal]: boolean;
  [IPC.projectsWatch]: boolean;
  [IPC.projectsUnwatch]: void;
  [IPC.projectsCheckpoints]: unknown[];
};
