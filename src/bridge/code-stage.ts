/*
 * Finds addresses for a project's pages, watches their files and captures single frames, all
 * through the main process. Captured frames are asked for by sessionId and time, and closeCapture
 * takes the same sessionId.
 */
import { IPC } from "../core/ipc-table.ts";
import type { CodeStageCaptureOpen } from "../core/payloads/stages.ts";
import { on } from "../platform/page-side/bridge-world.ts";
import { forget, invoke } from "./invoke.ts";

type Change = { path: string; revision: number };

/** Pages that agents write for a project: played live, or drawn frame by frame. */
export const codeStage = {
  // An empty query is sent as it is; only undefined leaves the field out.
  resolveUrl: (projectId: string, entry: string, query?: string) =>
    invoke(IPC.codeStageResolve, { projectId, entry, ...(query !== undefined && { query }) }),

  /** Hears of changed files, until the answered function is called. */
  watch(projectId: string, hear: (change: Change) => void): () => void {
    // Listening starts before the watch is requested, so that an early change isn't missed.
    const stop = on(IPC.codeStageChanged, (push) => {
      const {
        projectId: changed,
        path,
        revision,
      } = push as Partial<Change & { projectId: string }>;
      // The channel isn't split by project, so changes of others are dropped here.
      if (changed !== projectId) return;
      if (typeof path === "string" && typeof revision === "number") hear({ path, revision });
    });
    forget(IPC.codeStageWatch, { projectId });
    return () => {
      stop();
      forget(IPC.codeStageUnwatch, { projectId });
    };
  },

  openCapture: (spec: CodeStageCaptureOpen) => invoke(IPC.codeStageCaptureOpen, spec),
  captureFrame: (sessionId: string, t: number) =>
    invoke(IPC.codeStageCaptureFrame, { sessionId, t }),
  closeCapture: (sessionId: string) => invoke(IPC.codeStageCaptureClose, { sessionId }),
};
