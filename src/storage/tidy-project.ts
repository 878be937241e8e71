import { isRecord } from "../core/payloads/fields.ts";
import { noteSwaps, settleSwaps } from "./asset-swaps.ts";
import { namesFromFinder } from "./media-book.ts";
import type { MediaDeps } from "./media-deps.ts";
import { findDrops } from "./media-drops.ts";
import { follow, type Replaced, rewritten, type Seen } from "./media-follow.ts";
import { repoint } from "./media-links.ts";
import { mirror, prune } from "./media-mirror.ts";
import type { ListedAsset } from "./panel-answers.ts";
import type { MediaEntry, ProjectManifest } from "./project-manifest.ts";
import type { Timeline } from "./project-parts.ts";
import { panelEntries, type WantedMedia, wantedOf } from "./wanted-media.ts";

/** What the creator did in a project's folder, as the editor has to know it. */
type FolderChanges = {
  /** The assets made of new files. */
  added: ListedAsset[];
  /** The new names of assets. */
  renamed: Map<string, string>;
};

/**
 * Brings a project's folder, its media book and its timeline into agreement. Answers the timeline,
 * the very one that was given when nothing in it had to change. Only when the project is opened is
 * everything looked at that the creator may have done in the folder.
 */
export async function tidy(
  folder: string,
  manifest: ProjectManifest,
  timeline: Timeline,
  opening: boolean,
  deps: MediaDeps,
): Promise<Timeline> {
  const changes = await takeChanges(folder, manifest, timeline, opening, deps);
  const tidied = withChanges(timeline, changes, new Set(manifest.removed));
  settleSwaps(manifest, tidied);
  const wanted = wantedOf(tidied);
  // New files don't count as taken up before a timeline that lists them is stored.
  const newIds = new Set(changes.added.map(({ assetId }) => assetId));
  const taken = wanted.filter(({ assetId }) => !newIds.has(assetId));
  await mirror(folder, manifest, taken, deps);
  if (opening) await prune(folder, manifest, wanted, deps);
  return tidied;
}

async function takeChanges(
  folder: string,
  manifest: ProjectManifest,
  timeline: Timeline,
  opening: boolean,
  deps: MediaDeps,
): Promise<FolderChanges> {
  const now = deps.now();
  const { seen, replaced } = await follow(folder, manifest, now, opening);
  const renamed = opening ? namesFromFinder(manifest) : new Map<string, string>();
  for (const [entry, { place, isLink, file }] of seen) {
    if (entry.kind !== "link" || !isLink || file) continue;
    await repoint(folder, entry, place, deps).catch((error) => deps.failures.push(error));
  }
  if (!opening) return { added: [], renamed };
  const waiting = withoutFile(manifest, timeline);
  const { added } = await takeNewContent(folder, manifest, { seen, replaced, now }, deps, waiting);
  return { added, renamed };
}

/** Makes assets of new files and of files that got new content. `removed` are the assets they were. */
export async function takeNewContent(
  folder: string,
  manifest: ProjectManifest,
  { seen, replaced, now }: { seen: Map<MediaEntry, Seen>; replaced: Replaced[]; now: number },
  deps: MediaDeps,
  waiting?: WantedMedia[],
) {
  const sign = async (file: string) => (await deps.register(file))?.contentSig ?? null;
  const changed = await rewritten(manifest, seen, sign, now);
  const added = await findDrops(folder, manifest, deps, waiting);
  noteSwaps(manifest, [...replaced, ...changed]);
  return { added, removed: changed.map(({ assetId }) => assetId) };
}

/** The assets that the editor lists and that have no file in the project yet. */
function withoutFile({ media, removed }: ProjectManifest, timeline: Timeline): WantedMedia[] {
  const known = new Set([...removed, ...media.map(({ assetId }) => assetId)]);
  return panelEntries(timeline).filter(({ assetId }) => !known.has(assetId));
}

function withChanges(
  timeline: Timeline,
  { added, renamed }: FolderChanges,
  removed: Set<unknown>,
): Timeline {
  const { context } = timeline;
  if (!isRecord(context)) return timeline;
  const listed: unknown[] = Array.isArray(context.localAssets) ? context.localAssets : [];
  const kept = listed
    .filter((asset) => !isRecord(asset) || !removed.has(asset.assetId))
    .map((asset) => {
      const label = isRecord(asset) && renamed.get(String(asset.assetId));
      return !label || label === asset.label ? asset : { ...asset, label };
    });
  const localAssets = [...added, ...kept];
  const isSame =
    localAssets.length === listed.length && localAssets.every((asset, i) => asset === listed[i]);
  return isSame ? timeline : { ...timeline, context: { ...context, localAssets } };
}
