/*
 * Turns the `video` argument of an edit or extend call into a local file that can be handed on.
 * The call is first checked for footage of this computer and a model that takes the task; then the
 * one named asset or clip is looked up, its range checked, and either the whole file or a cut
 * piece prepared. Refusals for the arguments and for a failed cut come back as receipts, so a
 * caller must tell them apart from a SourceVideo. The path of the film is given only to the
 * callback of `lend`.
 */
import { asList, asText } from "../agents/runtimes/loosely.ts";
import type { Receipt, ToolContext } from "../agents/tool-server/tool-contract.ts";
import { faultMessage } from "../core/log.ts";
import { isRecord } from "../core/payloads/fields.ts";
import { versionOf } from "../kits/media/file-version.ts";
import { oneSource, type Source } from "../kits/media/media-sources.ts";
import { readUnchanged } from "../storage/media/read-unchanged.ts";
import type { GenerationNeeds } from "./generation-needs.ts";
import { localVideoSeconds } from "./mp4-length.ts";
import type { CutFile, Piece, SourceCuts } from "./source-cuts.ts";
import { connectedRefusal } from "./tavren-offer.ts";
import { type VideoTask, videoModelSpec } from "./video-models.ts";

type Args = Record<string, unknown>;

/** What a call asks to have changed or continued. */
export type SourceAsk = { video: Args; modelId: string; task: VideoTask; limits: [number, number] };

/** Null for a call that sends no footage of this computer: its model can't, or the site has the film. */
export function sourceAskOf(args: Args): SourceAsk | null {
  const { video, task, modelId } = args;
  if (!isRecord(video) || asText(video.url) !== "" || typeof modelId !== "string") return null;
  if (task !== "edit" && task !== "extend") return null;
  // The limits depend on both model and task: "wan-2-7" has [2, 10] for edit but nothing for
  // extend, so extending with it gives null.
  const limits = videoModelSpec(modelId)[task];
  return limits ? { video, modelId, task, limits } : null;
}

/** A film of the project, or the seconds of one, ready to be sent. */
export type SourceVideo = {
  sec: number | null;
  /** Lends the file to `work`. */
  lend<T>(signal: AbortSignal, work: (path: string) => Promise<T>): Promise<T>;
};

const nothingCharged = (error: string, fix: string) =>
  connectedRefusal(error, `${fix} Nothing was charged.`);

/**
 * Checks the two numbers but not their order; the caller compares them itself.
 */
const isSpan = (range: unknown): range is [number, number] =>
  asList(range).length === 2 &&
  asList(range).every((sec) => typeof sec === "number" && Number.isFinite(sec) && sec >= 0);

/** Finds what a call wants to have changed or continued, and cuts it. */
export async function sourceVideo(
  needs: Pick<GenerationNeeds, "editors" | "pathForSig"> & { videoSources: SourceCuts },
  ctx: ToolContext,
  { video, limits }: Pick<SourceAsk, "video" | "limits">,
  signal: AbortSignal,
): Promise<SourceVideo | Receipt> {
  const { assetId, clipId, range } = video;
  // An id of blanks counts as not given. Both ids together are refused just like none, since
  // neither would have precedence.
  const named = [assetId, clipId].filter((id) => asText(id).trim() !== "");
  if (named.length !== 1) {
    return nothingCharged(
      "source_video_required",
      "video takes exactly one of assetId (with an optional range) or clipId, or a url.",
    );
  }
  let source: Source;
  try {
    source = await oneSource(needs, { assetId, clipId }, ctx);
  } catch (error) {
    return nothingCharged("source_video_not_found", `video: ${faultMessage(error)}`);
  }
  const { path, label, kind, clip } = source;
  if (kind !== "video") {
    return nothingCharged("source_video_not_found", `video: ${label} is not a video.`);
  }
  // Only a range that is left out passes unchecked: null is refused, and so is [3, 3], which holds
  // no footage.
  if (range !== undefined && !(isSpan(range) && range[0] < range[1])) {
    return nothingCharged(
      "source_video_range",
      "video.range is [inSec, outSec] of the source, inSec before outSec.",
    );
  }
  // A range in the call wins over the clip's own stretch. With neither, `span` stays undefined and
  // the whole file is meant.
  const span = range ?? clip?.source;
  const length = await localVideoSeconds(path);
  // A whole mp4 or mov is lent as it is, and its length may be null here. Other kinds of file go
  // through the cut even when all of them is wanted.
  if (!span && /\.(mp4|mov)$/i.test(path)) {
    return { sec: length, lend: (_signal, work) => readUnchanged([source], () => work(path)) };
  }
  try {
    const piece: Piece = { path, ...(span && { span }), version: await versionOf(path) };
    const lend = <T>(until: AbortSignal, work: (file: CutFile) => Promise<T>) =>
      needs.videoSources.lend(ctx, piece, until, work);
    const [from, to] = span ?? [0, Number.POSITIVE_INFINITY];
    // With a 60-second film and the range [50, 90], this gives 10. An unknown length gives 0,
    // which stays under the limit, so the seconds are then read from the cut piece.
    const asked = length === null ? 0 : Math.min(to, length) - from;
    // For limits of [2, 10], 12 asked seconds are returned uncut, while 10.05 are within the
    // margin and get cut. That first lending happens inside the `try`, so its failure becomes a
    // receipt; errors of a later `lend` reach whoever calls it.
    return {
      // What is too long for the model isn't cut only to be refused.
      sec: asked > limits[1] + 0.1 ? asked : await lend(signal, async ({ sec }) => sec),
      lend: (until, work) => lend(until, (file) => work(file.path)),
    };
  } catch (error) {
    return nothingCharged(
      "source_video_unreadable",
      `video: ${label} could not be cut on this computer (${faultMessage(error)}).`,
    );
  }
}
