/*
 * Joins a lane that can track beats to the storage: results get a folder under the user data, are
 * noted in the projects, and go to pages that ask over IPC. A request passes from the kept results
 * to a path lookup and then to the analysis, and may end at each of these steps.
 */
import { join } from "node:path";
import type { BeatAnalysis } from "../core/answers/analysis.ts";
import { handle } from "../core/handle.ts";
import { IPC } from "../core/ipc-table.ts";
import { scoped } from "../core/log.ts";
import { onShutdown } from "../core/shutdown.ts";
import { folder } from "../platform/identity.ts";
import { Beats } from "./media/beats.ts";
import { pathForSig, type Storage } from "./storage.ts";

/** The process that hears beats. */
type BeatLane = {
  readonly beatsAvailable: boolean;
  trackBeats(
    path: string,
    progress: (fraction: number) => void,
    signal: AbortSignal,
  ): Promise<BeatAnalysis | null>;
};

/** Finds the beats of media for pages and agents, and notes them in the projects that have them. */
export function startBeats(storage: Storage, lane: BeatLane): Beats {
  const beats = new Beats({
    // A function, so the lane's flag is read at the time of asking and not once at the start.
    available: () => lane.beatsAvailable,
    run: (path, progress, signal) => lane.trackBeats(path, progress, signal),
    dir: join(folder("userData"), "beats"),
    noted: (sig, analysis) => storage.projects.noteBeats(sig, analysis),
    log: scoped("beats").info,
  });
  onShutdown("beat detection", () => beats.cancelAll());
  registerBeatIpc(beats, (sig) => pathForSig(storage, sig));
  return beats;
}

function registerBeatIpc(beats: Beats, pathOf: (sig: string) => Promise<string | null>) {
  handle(IPC.beatsDetect, async (_call, { sig }) => {
    const kept = await beats.cached(sig);
    if (kept || !beats.available) return kept;
    const path = await pathOf(sig);
    // Neither a missing file nor a failed analysis reaches the page as an error: both give null.
    return path === null ? null : beats.analyse({ sig, path }).catch(() => null);
  });
}
