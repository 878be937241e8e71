import { isDeepStrictEqual } from "node:util";
import type {
  GoneAsset,
  MediaBook,
  MediaEntry,
  ProjectManifest,
} from "../project/project-manifest.ts";
import type { Timeline } from "../project/project-parts.ts";
import type { Replaced } from "./media-follow.ts";
import { assetsOnTimelines } from "./wanted-media.ts";

const MAX_SWAPS = 100;
/** Of what an undo, or a file that comes back, may ask for again: more than the films of a large project. */
const MAX_FORMER = 3000;

/**
 * Notes which assets took the place of those that went, so that the editor can carry its timelines
 * over. Each old id leads straight to the newest one of its file.
 */
export function noteSwaps(manifest: ProjectManifest, replaced: Replaced[]) {
  const swaps = swapsOf(manifest);
  const waiting = new Set(manifest.replaced?.map(({ from }) => from));
  for (const { assetId, path } of replaced) {
    const next = manifest.media.find((entry) => entry.path === path)?.assetId;
    swaps.delete(assetId);
    for (const [from, to] of swaps) {
      if (to !== assetId) continue;
      if (next === undefined || next === from) swaps.delete(from);
      else swaps.set(from, next);
    }
    if (next !== undefined && next !== assetId) swaps.set(assetId, next);
    waiting.add(assetId);
  }
  keepSwaps(manifest, swaps, waiting);
}

/** All swaps, settled or not, the latest last. */
function swapsOf({ settled = [], replaced = [] }: ProjectManifest): Map<string, string> {
  const swaps = new Map<string, string>();
  for (const { from, to } of [...settled, ...replaced]) {
    swaps.delete(from);
    swaps.set(from, to);
  }
  return swaps;
}

/** Open swaps that are too many for the editor at once wait among the settled ones until it has done the others. */
function keepSwaps(
  manifest: ProjectManifest,
  swaps: Map<string, string>,
  waiting: ReadonlySet<string>,
) {
  const all = Array.from(swaps, ([from, to]) => ({ from, to }));
  const open = all.filter(({ from }) => waiting.has(from));
  const settled = all.filter(({ from }) => !waiting.has(from));
  manifest.replaced = unlessNone(open.slice(-MAX_SWAPS));
  manifest.settled = unlessNone([...settled, ...open.slice(0, -MAX_SWAPS)].slice(-MAX_FORMER));
}

/**
 * Where the clips of a replaced file go on: at its place, or with its content if films of the project only
 * changed their names, as those that were numbered anew on another computer.
 */
export function heirOf(
  { assetId, path, sig }: MediaEntry,
  { media }: MediaBook,
  formerSigs: ReadonlySet<string>,
): Replaced {
  const there = media.find((entry) => entry.path === path);
  const isRenaming = there && formerSigs.has(there.sig);
  const same = isRenaming && media.find((entry) => entry.sig === sig && entry.inIndex);
  return { assetId, path: same ? same.path : path };
}

/** Notes assets that went with their files. With its `path`, an asset also waits for another file there. */
export function noteGone(book: MediaBook, entries: GoneAsset[]) {
  const latest = entries.flatMap(({ assetId, sig, path }) => (sig ? { assetId, sig, path } : []));
  if (latest.length) book.gone = [...(book.gone ?? []), ...latest].slice(-MAX_FORMER);
}

/**
 * The assets that went and whose content is there again, from the trash or because another program had
 * only put it elsewhere, each with the path of a file that has it now. Where the creator has put a new film in
 * the place of the one that they deleted, that is it.
 */
export function takeReturned(
  manifest: ProjectManifest,
  formerSigs: ReadonlySet<string>,
): Replaced[] {
  const { gone = [], media } = manifest;
  const paths = new Map(media.flatMap(({ inIndex, sig, path }) => (inIndex ? [[sig, path]] : [])));
  const sigs = new Map(media.map(({ path, sig }) => [path, sig]));
  const back: Replaced[] = [];
  const waiting = gone.flatMap((one) => {
    const { assetId, sig, path = "" } = one;
    const there = sigs.get(path);
    const heir = paths.get(sig) ?? (there && !formerSigs.has(there) ? path : undefined);
    if (heir === undefined) return there ? { assetId, sig } : one;
    back.push({ assetId, path: heir });
    return [];
  });
  manifest.gone = unlessNone(waiting);
  return back;
}

/**
 * Keeps the swaps open that a timeline waits for. An undo, and what was kept before an agent's turn, bring old
 * assets back: then settled ones are open again. Answers whether any changed.
 */
export function settleSwaps(manifest: ProjectManifest, timeline: Timeline): boolean {
  const swaps = swapsOf(manifest);
  if (swaps.size === 0) return false;
  const former = manifest.replaced;
  keepSwaps(manifest, swaps, assetsOnTimelines(timeline));
  return !isDeepStrictEqual(manifest.replaced, former);
}

function unlessNone<T>(list: T[]): T[] | undefined {
  return list.length ? list : undefined;
}
