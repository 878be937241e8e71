import type { MediaBook, MediaEntry, ProjectManifest } from "../project/project-manifest.ts";
import type { Timeline } from "../project/project-parts.ts";
import type { Replaced } from "./media-follow.ts";
import { assetsOnTimelines } from "./wanted-media.ts";

const MAX_SWAPS = 100;
const MAX_GONE = 1000;

/**
 * Notes which assets took the place of those that went, so that the editor can carry its timelines
 * over. Each old id leads straight to the newest one of its file.
 */
export function noteSwaps(manifest: ProjectManifest, replaced: Replaced[]) {
  const swaps = new Map<string, string>();
  const swap = (from: string, to: string) => {
    swaps.delete(from); // the latest stands last
    swaps.set(from, to);
  };
  for (const { from, to } of manifest.replaced ?? []) swap(from, to);

  for (const { assetId, path } of replaced) {
    const next = manifest.media.find((entry) => entry.path === path)?.assetId;
    swaps.delete(assetId);
    for (const [from, to] of swaps) {
      if (to !== assetId) continue;
      if (next === undefined || next === from) swaps.delete(from);
      else swaps.set(from, next);
    }
    if (next !== undefined && next !== assetId) swap(assetId, next);
  }
  const latest = Array.from(swaps, ([from, to]) => ({ from, to })).slice(-MAX_SWAPS);
  manifest.replaced = unlessNone(latest);
}

/**
 * Where the clips of a replaced file go on: at its place, or with its content if films of the project only
 * changed their names, as those that were numbered anew on another computer.
 */
export function heirOf(
  { assetId, path, kind, sig }: MediaEntry,
  { media }: MediaBook,
  formerSigs: ReadonlySet<string>,
): Replaced {
  const there = media.find((entry) => entry.path === path);
  const isRenaming = kind !== "link" && there && formerSigs.has(there.sig);
  const same = isRenaming && media.find((entry) => entry.sig === sig && entry.inIndex);
  return { assetId, path: same ? same.path : path };
}

/** Notes assets that went with their files. */
export function noteGone(book: MediaBook, entries: MediaEntry[]) {
  const latest = entries.flatMap(({ assetId, sig }) => (sig ? { assetId, sig } : []));
  if (latest.length) book.gone = [...(book.gone ?? []), ...latest].slice(-MAX_GONE);
}

/**
 * The assets that went and whose content is there again, from the trash or because another program had
 * only put it elsewhere, each with the path of a file that has it now. What is too much for the list of
 * swaps comes the next time.
 */
export function takeReturned(manifest: ProjectManifest): Replaced[] {
  const { gone, media, replaced = [] } = manifest;
  if (!gone) return [];
  const paths = new Map(media.flatMap(({ inIndex, sig, path }) => (inIndex ? [[sig, path]] : [])));
  const back = gone.filter(({ sig }) => paths.has(sig)).slice(0, MAX_SWAPS - replaced.length);
  manifest.gone = unlessNone(gone.filter((one) => !back.includes(one)));
  return back.map(({ assetId, sig }) => ({ assetId, path: paths.get(sig) ?? "" }));
}

/** Drops the swaps, and the assets that went, that no timeline waits for any more. Answers whether there were any. */
export function settleSwaps(manifest: ProjectManifest, timeline: Timeline): boolean {
  const { replaced = [], gone = [] } = manifest;
  if (replaced.length + gone.length === 0) return false;
  const shown = assetsOnTimelines(timeline);
  const waiting = gone.filter(({ assetId }) => shown.has(assetId));
  const open = replaced.filter(({ from }) => shown.has(from));
  manifest.gone = unlessNone(waiting);
  manifest.replaced = unlessNone(open);
  return waiting.length + open.length < gone.length + replaced.length;
}

function unlessNone<T>(list: T[]): T[] | undefined {
  return list.length ? list : undefined;
}
