import { IPC } from "../core/ipc-table.ts";
import type { VoiceClean } from "../core/payloads/analysis.ts";
import { invoke } from "../platform/page-side/bridge-world.ts";
import { invokeWithProgress } from "./progress.ts";

export const voice = {
  clean(request: VoiceClean, progress?: (fraction: number) => void) {
    const { ticket } = request;
    const pushes = IPC.voiceCleanProgress;
    return invokeWithProgress(IPC.voiceClean, request, pushes, { ticket }, progress) as Promise<
      "done" | "no-sound" | null
    >;
  },
  cancel: (ticket: string) => invoke(IPC.voiceCleanCancel, { ticket }),
};
