/*
 * Answers pages that ask for a better copy of a film, or that give one up. The film is looked up
 * by its signature and probed, and the wish is checked before a folder is made. The lane then
 * writes into a working folder, and the finished file is moved under a free name and registered,
 * so that the page gets a media entry. Progress travels apart from the answer, in messages that
 * carry the same ticket.
 */
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { PublicMediaEntry } from "../../core/answers/media.ts";
import { handle } from "../../core/handle.ts";
import { IPC } from "../../core/ipc-table.ts";
import { stopPageWork, whilePageWorks } from "../../core/page-asks.ts";
import type { VideoImprove } from "../../core/payloads/analysis.ts";
import { send } from "../../platform/browser/ipc.ts";
import { folderBeside } from "../../platform/files/folder-beside.ts";
import { makeFolders, makeUnderFreeName, moveToNew } from "../../platform/files/new-files.ts";
import { pace } from "../../platform/pace.ts";
import { readUnchanged } from "../../storage/media/read-unchanged.ts";
import { GENERATED_DIR, makeFolder } from "../../storage/project/project-layout.ts";
import type { ModelProcess } from "../model-process.ts";
import { MAX_UPSCALE_SIZE } from "../runtime/quality/limits.ts";
import { probeQuality } from "../runtime/quality/probe-quality.ts";
import { OP_OF, qualityName, qualitySettings } from "./quality-settings.ts";

export type QualityNeeds = {
  lane: Pick<ModelProcess, "improveVideo">;
  ffprobe: () => string;
  findBySig(sig: string): Promise<PublicMediaEntry | null>;
  /** Makes a file known to pages. */
  register(path: string): Promise<PublicMediaEntry | null>;
  projectFolder(id: string): Promise<string | null>;
};

/** Where better copies lie that belong to no project's folder. */
export const LOOSE_DIR = join(tmpdir(), "tavren-quality");
const PROGRESS_EVERY_MS = 250;

/** Answers pages that want a better copy of a film. */
export function registerQualityIpc(needs: QualityNeeds) {
  handle(IPC.videoImprove, ({ sender }, request) => {
    const { ticket } = request;
    // Each request has its own pace, so that jobs running side by side don't use up each other's
    // turns. A fraction that comes too early is dropped, not kept for later.
    const isTime = pace(PROGRESS_EVERY_MS);
    const progress = (fraction: number) => {
      if (isTime()) send(sender, IPC.videoImproveProgress, { ticket, fraction });
    };
    // The kind and the ticket must be the same here as in the cancel handler below, which finds
    // the work by them.
    return whilePageWorks(sender, "improvement", ticket, (signal) =>
      improve(needs, request, progress, signal),
    );
  });
  handle(IPC.videoImproveCancel, ({ ownerId }, { ticket }) =>
    stopPageWork(ownerId, "improvement", ticket),
  );
}

async function improve(
  { lane, ffprobe, findBySig, register, projectFolder }: QualityNeeds,
  { sig, projectId, label, mode, from, to, ...asked }: VideoImprove,
  progress: (fraction: number) => void,
  signal: AbortSignal,
) {
  const film = await findBySig(sig);
  const source = film && (await probeQuality(ffprobe(), film.path, signal));
  // An unknown signature and a film that can't be probed both end as null; wrong settings throw
  // instead.
  if (!source) return null;
  const settings = qualitySettings(mode, asked, source.fps);
  const folder = await folderFor(await projectFolder(projectId));
  // Only a default for the name: the settings are spread after it, so a size that was asked for
  // wins. A source of 1280 × 720 gives 1440, unless the limit is lower.
  const size = Math.min(MAX_UPSCALE_SIZE, 2 * Math.min(source.width, source.height));
  const name = qualityName(label, mode, { size, ...settings });
  // The working folder is disposed of when the function ends, also by an error, so the result has
  // to be moved out before.
  await using work = await folderBeside(folder, "improving-");
  // Keeps the stretch inside the film: from -1 to 12 in a film of 10 seconds becomes 0 to 10.
  const stretch = { from: Math.max(0, from), to: Math.min(to, source.duration) };
  const job = { path: film.path, out: join(work.path, name), op: OP_OF[mode], ...stretch };
  const made = await readUnchanged([{ sig, path: film.path }], () =>
    lane.improveVideo({ ...job, ...settings }, progress, signal),
  );
  const path = await makeUnderFreeName(folder, name, async (free) => {
    await moveToNew(made.out, free);
    return free;
  });
  const media = await register(path);
  return media && { media, durationSec: made.durationSec, sound: made.sound };
}

async function folderFor(project: string | null): Promise<string> {
  if (project) return makeFolder(project, GENERATED_DIR);
  await makeFolders(LOOSE_DIR);
  return LOOSE_DIR;
}
