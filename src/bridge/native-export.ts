/*
 * Drives an export that runs on the other side of the IPC channels, mostly by passing an export's
 * id and data on. Mixing reports its progress for as long as its one call runs. Drawing in parts
 * takes two calls, partsStart and then partsDone, so its subscription outlives the first and is
 * kept in a map that both use.
 */
import { IPC } from "../core/ipc-table.ts";
import type {
  NativeExportMix,
  NativeExportOpen,
  NativeExportParts,
  NativeExportWorkers,
} from "../core/payloads/exports.ts";
import { clearCache, on } from "../platform/page-side/bridge-world.ts";
import { invoke } from "./invoke.ts";
import { withProgress } from "./progress.ts";

type PartsProgress = { exportId: string; done: number; total: number };

/** For each export that is drawn in parts, what ends the news of how far that is. */
const partsNews = new Map<string, () => void>();

/**
 * Does nothing for an export without a subscription, so it can be called before a start as well as
 * at the end.
 */
function endPartsNews(exportId: string) {
  partsNews.get(exportId)?.();
  partsNews.delete(exportId);
}

export const nativeExport = {
  open: (spec: NativeExportOpen) => invoke(IPC.nativeExportOpen, spec),
  audio: (exportId: string, samples: Uint8Array, sampleRate: number, channels: number) =>
    invoke(IPC.nativeExportAudio, { exportId, samples, sampleRate, channels }),
  mix(exportId: string, plan: NativeExportMix["plan"], progress?: (fraction: number) => void) {
    // Handed over unstarted, because withProgress has to subscribe before the work can push
    // anything.
    const work = () => invoke(IPC.nativeExportMix, { exportId, plan });
    return withProgress(work, IPC.nativeExportMixProgress, { exportId }, progress);
  },
  frame: (exportId: string, rgba: Uint8Array) => invoke(IPC.nativeExportFrame, { exportId, rgba }),
  write: (exportId: string, position: number, data: Uint8Array) =>
    invoke(IPC.nativeExportWrite, { exportId, position, data }),
  finish: (exportId: string) => invoke(IPC.nativeExportFinish, { exportId }),
  abort: (exportId: string) => invoke(IPC.nativeExportAbort, { exportId }),

  workers: (hint?: NativeExportWorkers) => invoke(IPC.nativeExportWorkers, hint ?? {}),
  clearCache,
  /** Says whether the parts have begun. News of them go on until `partsDone` has settled. */
  async partsStart(
    exportId: string,
    request: Omit<NativeExportParts, "exportId">,
    progress?: (done: number, total: number) => void,
  ) {
    // A second start for the same export would otherwise leave the first listener subscribed with
    // nothing to end it.
    endPartsNews(exportId);
    const stop = on(IPC.nativeExportPartsProgress, (push) => {
      const { exportId: about, done, total } = push as PartsProgress;
      if (about === exportId) progress?.(done, total);
    });
    partsNews.set(exportId, stop);
    let hasBegun = false;
    try {
      hasBegun = await invoke(IPC.nativeExportParts, { exportId, ...request });
      return hasBegun;
    } finally {
      // A false answer and a failure both get here with hasBegun still false. After a true answer
      // the subscription stays, for partsDone to end.
      if (!hasBegun) stop();
    }
  },
  async partsDone(exportId: string) {
    try {
      await invoke(IPC.nativeExportPartsDone, { exportId });
    } finally {
      endPartsNews(exportId);
    }
  },
};
