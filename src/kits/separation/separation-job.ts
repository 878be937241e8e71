import { asRecord } from "../../agents/runtimes/loosely.ts";
import { receiptContent } from "../../agents/tool-server/receipts.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { roundedTo } from "../../models/runtime/rounded.ts";
import type { Separations } from "../../models/separations/separations.ts";
import { separationId } from "../../models/separations/separations.ts";
import { keepName } from "../../platform/files/being-written.ts";
import type { KitNeeds } from "../kit.ts";
import { isStillThere, type LandedFile, landFiles } from "../media/landed-files.ts";
import type { JobReceipt } from "../media/local-job-runner.ts";
import { clipIdsNow, type Placement, placeUnder } from "./place-under.ts";
import type { SeparationSource } from "./sound-source.ts";

const RUNNING = "Still separating; the files land in the project by themselves.";

type Files = Record<string, string>;
type Making = {
  kind: string;
  service: Separations;
  source: SeparationSource;
  /** What is made of the separation, as part of the job's key. */
  variant?: string;
  /** Which file goes under the clip that was named, or why none can. */
  placing?: { file: string; refusal: string | null } | undefined;
  /** Writes files into a folder, each by what the answer calls it. */
  write(folder: string, files: Files): Promise<Files>;
  tell(landed: Record<string, LandedFile>, placed: Placement | null): JobReceipt;
};

/** Has a sound parted and what is wanted of it land in the project. */
export async function separate(
  needs: KitNeeds,
  args: Record<string, unknown>,
  ctx: ToolContext,
  signal: AbortSignal,
  making: Making,
) {
  const { jobs, editors } = needs;
  const { kind, service, source, variant, placing } = making;
  const id = separationId(source.sig, service.kind);
  const clipId = (placing && source.clip?.id) || "";
  const key = [id, ...(variant === undefined ? [] : [variant]), clipId].join(":");
  if (args.cancel === true) return receiptContent(jobs.cancel(ctx, kind, key));
  if (placing?.refusal) throw new Error(placing.refusal);

  const isMaking = jobs.isMaking(ctx, kind, key);
  const clipIds = placing ? await clipIdsNow(editors, ctx) : new Set<string>();
  const job = jobs.start(ctx, {
    kind,
    key,
    progress: () => service.get(id)?.progress,
    run: (_report, stop) => run(needs, ctx, making, stop),
    // The creator may have deleted the files, or taken the placing back.
    reuse: (receipt) =>
      isStillThere(landedIn(receipt)) && (!placing || isMaking || isPlaced(receipt, clipIds)),
  });
  return receiptContent(await jobs.reply(job, args, signal, kind, RUNNING));
}

async function run(
  needs: KitNeeds,
  ctx: ToolContext,
  { service, source, placing, write, tell }: Making,
  stop: AbortSignal,
): Promise<JobReceipt> {
  const { files, durationSec } = await separated(service, source, stop);
  await using scratch = await needs.scratch("separation", "made");
  const folder = await needs.projectFolder(ctx.projectId).catch(() => null);
  using _ = keepName(folder);
  const written = await write(folder ?? scratch.path, files);
  const names = Object.keys(written);
  const rows = await landFiles(needs, ctx, Object.values(written));
  const landed = Object.fromEntries(names.map((name, at) => [name, rows[at] ?? {}]));
  const { assetId } = landed[placing?.file ?? ""] ?? {};
  const placed =
    source.clip && assetId ? await placeUnder(needs.editors, ctx, source.clip, assetId) : null;
  return {
    ...(durationSec !== undefined && { durationSec: roundedTo(1)(durationSec) }),
    ...tell(landed, placed),
  };
}

/** Waits for a separation. A stopped job stops it for all who wait for it. */
async function separated(
  service: Separations,
  { sig, path }: SeparationSource,
  stop: AbortSignal,
): Promise<{ files: Files; durationSec?: number | undefined }> {
  const begun = await service.start({ sig, path });
  const cancel = () => void service.cancel(begun.id);
  stop.addEventListener("abort", cancel);
  if (stop.aborted) cancel();
  const state = begun.status === "running" ? await service.done(begun.id) : begun;
  stop.removeEventListener("abort", cancel);
  stop.throwIfAborted();
  const { status, files, error, durationSec } = state ?? {};
  if (status === "cancelled") throw new Error("cancelled: the separation was stopped");
  if (status !== "done" || service.kind.outputs.some((output) => !files?.[output])) {
    throw new Error(`separation_failed: ${error ?? "the sound could not be separated"}`);
  }
  return { files: files ?? {}, durationSec };
}

/** All files that a job's receipt tells of. */
function landedIn({ voice, background, file, stems }: JobReceipt): LandedFile[] {
  const all = [voice, background, file, ...Object.values(asRecord(stems))];
  return all.filter((one) => one !== undefined) as LandedFile[];
}

/** Whether what a job has placed is on the timeline. Its clip may have gone before it came to that. */
function isPlaced({ placed }: JobReceipt, clipIds: Set<string>): boolean {
  const { backgroundClipIds } = (placed ?? {}) as Partial<Placement>;
  return backgroundClipIds?.every((id) => clipIds.has(id)) ?? false;
}
