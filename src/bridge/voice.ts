/*
 * Cleans voices and separates sound, each as one long request whose progress is matched by its
 * ticket. The two separating methods exist only if the offers include them, so a caller must check
 * for the method first.
 */
import type { DesktopInfo } from "../core/desktop-info.ts";
import { IPC } from "../core/ipc-table.ts";
import type { StemsSeparate, VoiceClean, VoiceSeparate } from "../core/payloads/analysis.ts";
import { invoke } from "./invoke.ts";
import { withProgress } from "./progress.ts";

type Progress = (fraction: number) => void;

export const voice = (offers: Pick<DesktopInfo, "separation" | "stems">) => ({
  clean(request: VoiceClean, progress?: Progress) {
    const { ticket } = request;
    const work = () => invoke(IPC.voiceClean, request);
    return withProgress(work, IPC.voiceCleanProgress, { ticket }, progress);
  },
  cancel: (ticket: string) => invoke(IPC.voiceCleanCancel, { ticket }),

  ...(offers.separation && {
    separate(request: VoiceSeparate, progress?: Progress) {
      const { ticket } = request;
      const work = () => invoke(IPC.voiceSeparate, request);
      return withProgress(work, IPC.voiceSeparateProgress, { ticket }, progress);
    },
  }),
  ...(offers.stems && {
    separateStems(request: StemsSeparate, progress?: Progress) {
      const { ticket } = request;
      const work = () => invoke(IPC.stemsSeparate, request);
      // Stems report on the same channel as voice separation. Only the ticket tells the two apart,
      // so they must not share one.
      return withProgress(work, IPC.voiceSeparateProgress, { ticket }, progress);
    },
  }),
  /** Stops either kind of separation. */
  cancelSeparate: (ticket: string) => invoke(IPC.voiceSeparateCancel, { ticket }),
});
