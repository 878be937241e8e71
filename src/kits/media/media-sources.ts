import { realpath, stat } from "node:fs/promises";
import { basename, resolve } from "node:path";
import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { askEditor, editorCall } from "../../agents/tool-server/editor-call.ts";
import type { EditorBridge } from "../../agents/tool-server/editor-upstream.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import type { MediaKind } from "../../core/answers/media.ts";
import { faultMessage } from "../../core/log.ts";
import { asOnDisk } from "../../platform/files/file-names.ts";
import { fromShell } from "../../platform/files/shell-path.ts";
import { kindFor } from "../../storage/media/media-kinds.ts";

/** What an agent can do about a source that can't be used. */
export const FIX = {
  unknown_id: "Take asset ids from get_state or search_assets scope mine.",
  not_on_this_computer:
    "Its original file is not on this computer (it was brought in before the app kept track of originals); ask the creator to drag the file into the project again.",
  not_found:
    "Pass the path of a file on this computer (absolute, or relative to your working directory).",
  not_media: "Pass a video, audio or image file.",
};

export type ClipFacts = {
  id: string;
  assetId: string;
  /** Where it lies in the timeline; the end isn't part of it. */
  frames: [number, number];
  /** The seconds of its source that it shows. */
  source?: [number, number];
  /** Only a speed other than 1. */
  speed?: number;
  /** The clip that carries its sound. */
  soundClipId: string;
  /** Only where its sound was turned up or down. */
  volumeDb?: number;
};

/** A file that a tool may read, as the agent named it. */
export type Source = {
  path: string;
  label: string;
  kind: MediaKind;
  given?: string;
  assetId?: string;
  /** An asset's content signature. */
  sig?: string;
  clip?: ClipFacts;
};
export type Miss = {
  path?: string;
  assetId?: string;
  label?: string;
  error: keyof typeof FIX;
  fix: string;
};

type Needs = {
  editors: EditorBridge;
  pathForSig(sig: string): Promise<string | null>;
};
type Asked = { assetIds?: unknown; paths?: unknown };
type AskedOne = { clipId?: unknown; assetId?: unknown; path?: unknown };

export function isMiss(source: Source | Miss): source is Miss {
  return "error" in source;
}

const missing = (about: Omit<Miss, "error" | "fix">, error: Miss["error"]): Miss => ({
  ...about,
  error,
  fix: FIX[error],
});

type Place = Pick<ToolContext, "workspace">;

/** Where a path that an agent gave really leads; null when nothing is there. */
export async function givenPlace(given: string, { workspace = "/" }: Place) {
  return realpath(await asOnDisk(resolve(workspace, fromShell(given)))).catch(() => null);
}

/** Where the file at a path that an agent gave really lies; null when there is none. */
export async function givenFile(given: string, at: Place) {
  const path = await givenPlace(given, at);
  const found = await stat(path ?? "").catch(() => null);
  return path && found?.isFile() ? { path, sizeBytes: found.size } : null;
}

/** The media file at a path that an agent gave. */
export async function filePath(given: string, at: Place): Promise<Source | Miss> {
  const path = (await givenFile(given, at))?.path;
  if (!path) return missing({ path: given }, "not_found");
  const kind = kindFor(path);
  return kind
    ? { path, given, label: basename(path), kind }
    : missing({ path: given }, "not_media");
}

/** The files of a project's assets, in the order of their ids. */
export async function projectAssets(needs: Needs, ctx: ToolContext, ids: string[]) {
  const found = await assetsNow(needs, ctx, ids);
  const isAway = found.some((one) => isMiss(one) && one.error === "not_on_this_computer");
  return isAway ? assetsNow(needs, ctx, ids) : found; // what was written anew has got another id
}

async function assetsNow(
  { editors, pathForSig }: Needs,
  ctx: ToolContext,
  ids: string[],
): Promise<(Source | Miss)[]> {
  const { media } = await askEditor(editors, ctx, "tavren/media", { ids }, { signal: null });
  if (!Array.isArray(media)) {
    throw new Error(
      "the editor could not say which files these assets are; reload the project and try again",
    );
  }
  const rows = media.map(asRecord);
  return Promise.all(
    ids.map(async (assetId) => {
      const row = rows.find(({ id }) => id === assetId);
      if (!row || row.missing) return missing({ assetId }, "unknown_id");
      const sig = asText(row.contentSig);
      const path = sig ? await pathForSig(sig) : null;
      const label = asText(row.label);
      if (!path) return missing({ assetId, ...(label && { label }) }, "not_on_this_computer");
      const kind = row.kind === "image" || row.kind === "audio" ? row.kind : "video";
      return { assetId, sig, path, label: label || assetId, kind };
    }),
  );
}

/** What a tool is given as `assetIds` or as `paths`. */
export async function listedSources(
  needs: Needs,
  args: Asked,
  ctx: ToolContext,
  most = Number.POSITIVE_INFINITY,
): Promise<(Source | Miss)[]> {
  const assetIds = textsIn(args.assetIds);
  const paths = textsIn(args.paths);
  if (assetIds.length > 0 && paths.length > 0) {
    throw new Error("source_needed: pass assetIds or paths, not both");
  }
  if (assetIds.length > 0) return projectAssets(needs, ctx, assetIds.slice(0, most));
  if (paths.length > 0) return Promise.all(paths.slice(0, most).map((path) => filePath(path, ctx)));
  throw new Error(
    "`assetIds` (project assets) or `paths` (files on this computer) must name at least one source",
  );
}

function textsIn(list: unknown): string[] {
  const texts = asList(list).map((one) => asText(one).trim());
  return [...new Set(texts.filter(Boolean))];
}

/** The one source that a tool is given as `clipId`, `assetId` or `path`. Fails when it can't be used. */
export async function oneSource(needs: Needs, args: AskedOne, ctx: ToolContext): Promise<Source> {
  const [clipId, assetId, path] = [args.clipId, args.assetId, args.path].map((one) =>
    asText(one).trim(),
  );
  if ([clipId, assetId, path].filter(Boolean).length !== 1) {
    throw new Error("source_needed: pass exactly one of clipId, assetId or path");
  }
  if (path) return usable(await filePath(path, ctx));
  const clip = clipId ? await clipFacts(needs.editors, ctx, clipId) : undefined;
  const [source] = await projectAssets(needs, ctx, [clip?.assetId ?? assetId ?? ""]);
  return { ...usable(source as Source | Miss), ...(clip && { clip }) };
}

function usable(source: Source | Miss): Source {
  if (isMiss(source)) throw new Error(`${source.error}: ${source.fix}`);
  return source;
}

const SOUNDING = new Set<unknown>(["audio", "narrative", "media"]);

/** Where a clip lies and what it shows, as the editor has it now. A clip's linked sound stands for it too. */
export async function clipFacts(
  editors: EditorBridge,
  ctx: ToolContext,
  clipId: string,
): Promise<ClipFacts> {
  const { data } = await editorCall(editors, ctx, "get_state", {}, { signal: null });
  for (const track of asList(asRecord(data).tracks).map(asRecord)) {
    const clip = asList(track.clips)
      .map(asRecord)
      .find((one) => [String(one.id), asRecord(one.audio).clipId].includes(clipId));
    if (!clip || !SOUNDING.has(clip.kind)) continue;
    const { id, assetId, frames, source, speed } = clip;
    const sound = asRecord(clip.audio);
    const { volumeDb = clip.volumeDb } = sound;
    if (typeof assetId !== "string" || !Array.isArray(frames)) continue;
    return {
      id: String(id),
      assetId,
      frames: pairOf(frames),
      ...(Array.isArray(source) && { source: pairOf(source) }),
      ...(typeof speed === "number" && speed !== 1 && { speed }),
      soundClipId: asText(sound.clipId) || String(id),
      ...(typeof volumeDb === "number" && volumeDb !== 0 && { volumeDb }),
    };
  }
  throw new Error("unknown_clip: take the clip id of an audio or video clip from get_state");
}

/** The same of a clip that was there before; null when it has gone. */
export async function clipNow(
  editors: EditorBridge,
  ctx: ToolContext,
  clipId: string,
): Promise<ClipFacts | null> {
  return clipFacts(editors, ctx, clipId).catch((error) => {
    if (faultMessage(error).startsWith("unknown_clip")) return null;
    throw error;
  });
}

const pairOf = ([from, to]: unknown[]): [number, number] => [Number(from), Number(to)];
