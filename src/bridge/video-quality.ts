/*
 * Improves a video in one long request with progress on the way, and carries the modes it was made
 * with.
 */
import type { DesktopInfo } from "../core/desktop-info.ts";
import { IPC } from "../core/ipc-table.ts";
import type { VideoImprove } from "../core/payloads/analysis.ts";
import { invoke } from "./invoke.ts";
import { withProgress } from "./progress.ts";

export const videoQuality = (modes: DesktopInfo["videoQuality"]) => ({
  modes,
  improve(request: VideoImprove, progress?: (fraction: number) => void) {
    // The ticket picks this request's pushes out of the channel, so requests that run together
    // need different ones.
    const { ticket } = request;
    const work = () => invoke(IPC.videoImprove, request);
    return withProgress(work, IPC.videoImproveProgress, { ticket }, progress);
  },
  cancel: (ticket: string) => invoke(IPC.videoImproveCancel, { ticket }),
});
