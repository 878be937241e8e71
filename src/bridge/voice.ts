import { IPC } from "../core/ipc-table.ts";
import type { VoiceClean } from "../core/payloads/analysis.ts";
import { invoke } from "./invoke.ts";
import { withProgress } from "./progress.ts";

export const voice = {
  clean(request: VoiceClean, progress?: (fraction: number) => void) {
    const { ticket } = request;
    const work = () => invoke(IPC.voiceClean, request);
    return withProgress(work, IPC.voiceCleanProgress, { ticket }, progress);
  },
  cancel: (ticket: string) => invoke(IPC.voiceCleanCancel, { ticket }),
};
