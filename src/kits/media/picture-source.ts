import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { probeFile } from "../../models/runtime/films/probe-file.ts";
import { stillSize } from "../../models/runtime/films/still-picture.ts";
import { thousandths } from "../../models/runtime/rounded.ts";
import { str } from "../../studio/tool-schemas/builders.ts";
import { oneSource, type Source } from "./media-sources.ts";
import { type Signed, type SigningNeeds, signedSources } from "./signed-sources.ts";

/** A film or a photo in which a tool looks for something. */
export type VisionSource = Signed & {
  kind: "video" | "image";
  /** 0 for a photo. */
  durationSec: number;
  width: number;
  height: number;
};
type Needs = Parameters<typeof oneSource>[0] & SigningNeeds & { ffprobe(): string };
type Span = { from?: unknown; to?: unknown };

const LEAST_SPAN_SEC = 1 / 30;

/** What a tool takes to be told of its source: one of these. */
export const sourceProps = () => ({
  path: str("A video or photo on this computer (absolute, or relative to your working directory)."),
  assetId: str("A project video or photo."),
  clipId: str("A clip on the timeline; its source stretch is the default range."),
});

/** The film or photo that a call names. Fails when there is no picture in it. */
export async function pictureOf(
  needs: Needs,
  args: Parameters<typeof oneSource>[1],
  ctx: ToolContext,
): Promise<VisionSource> {
  const source = await oneSource(needs, args, ctx);
  const { path, kind } = source;
  if (kind === "audio") throw new Error("not_picture: pass a video or a photo");
  const [signed] = await signedSources(needs, [source]);
  if (!signed) {
    throw new Error("unreadable: the file could not be read; check it opens on this computer");
  }
  const facts =
    kind === "image"
      ? { video: await stillSize(needs.ffprobe(), path), durationSec: 0 }
      : await probeFile(needs.ffprobe(), path).catch(() => null);
  if (!facts?.video) throw new Error("not_picture: the file has no picture");
  const { width, height } = facts.video;
  return { ...signed, kind, durationSec: facts.durationSec, width, height };
}

/** The stretch of a film that a call is about, in seconds: usually what the named clip shows. */
export function spanOf(
  { from, to }: Span,
  { clip, durationSec }: Pick<VisionSource, "clip" | "durationSec">,
  leastSec = LEAST_SPAN_SEC,
): [from: number, to: number] {
  const [first = 0, last = durationSec] = clip?.source ?? [];
  const latest = latestIn({ durationSec });
  const start = Math.min(Math.max(numberOr(from, first), 0), latest);
  const end = Math.min(Math.max(numberOr(to, last), start), latest);
  if (end - start < leastSec) {
    throw new Error("empty_stretch: from must lie before to, inside the video");
  }
  return [thousandths(start), thousandths(end)];
}

/** The end of a film in seconds. Recordings may not say where that is. */
export const latestIn = ({ durationSec }: Pick<VisionSource, "durationSec">) =>
  durationSec || Number.POSITIVE_INFINITY;

export function numberOr<T>(value: unknown, otherwise: T): number | T {
  return typeof value === "number" && Number.isFinite(value) ? value : otherwise;
}

/** How an answer names a source: as the agent did. */
export function refOf({ assetId, given, path }: Source): { assetId: string } | { path: string } {
  return assetId ? { assetId } : { path: given ?? path };
}
