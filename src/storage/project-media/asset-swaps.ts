import type { ProjectManifest } from "../project/project-manifest.ts";
import type { Timeline } from "../project/project-parts.ts";
import type { Replaced } from "./media-follow.ts";
import { assetsOnTimelines } from "./wanted-media.ts";

const MAX_SWAPS = 100;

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
  keep(manifest, Array.from(swaps, ([from, to]) => ({ from, to })).slice(-MAX_SWAPS));
}

/** Drops the swaps that no timeline waits for any more. */
export function settleSwaps(manifest: ProjectManifest, timeline: Timeline) {
  if (!manifest.replaced) return;
  const shown = assetsOnTimelines(timeline);
  keep(
    manifest,
    manifest.replaced.filter(({ from }) => shown.has(from)),
  );
}

function keep(manifest: ProjectManifest, swaps: { from: string; to: string }[]) {
  manifest.replaced = swaps.length ? swaps : undefined;
}
