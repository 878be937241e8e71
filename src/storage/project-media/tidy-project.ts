import type { ListedAsset } from "../../core/answers/panel.ts";
import { isRecord } from "../../core/payloads/fields.ts";
import type { MediaBook, MediaEntry, ProjectManifest } from "../project/project-manifest.ts";
import type { Timeline } from "../project/project-parts.ts";
import { heirOf, noteGone, noteSwaps, settleSwaps, takeReturned } from "./asset-swaps.ts";
import { dropOldTombstones, keepsFile, namesFromFinder } from "./media-book.ts";
import type { MediaDeps } from "./media-deps.ts";
import { type Claims, findDrops } from "./media-drops.ts";
import { follow, hasChanged, type Look, rewritten, showAgain } from "./media-follow.ts";
import { repoint } from "./media-links.ts";
import { mirror, prune } from "./media-mirror.ts";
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
  timeline: Timeline,
  opening: boolean,
  deps: MediaDeps,
): Promise<Timeline> {
  const changes = await takeChanges(timeline, opening, deps);
  const tidied = withChanges(timeline, changes, new Set(deps.book.removed));
  dropOldTombstones(deps.book, timeline);
  const wanted = wantedOf(tidied);
  // New files don't count as taken up before a timeline that lists them is stored.
  const newIds = new Set(changes.added.map(({ assetId }) => assetId));
  const taken = wanted.filter(({ assetId }) => !newIds.has(assetId));
  await mirror(taken, deps);
  if (opening) await prune(wanted, deps);
  return tidied;
}

/**
 * Settles the entries of media that a stored timeline lists: not earlier, or a killed process would
 * leave a book that takes them for removed, and clips that wait for nothing. Answers whether there were any.
 */
export function takeUp(book: ProjectManifest, timeline: Timeline): boolean {
  const isSettled = settleSwaps(book, timeline);
  const labels = new Map(panelEntries(timeline).map(({ assetId, label }) => [assetId, label]));
  const open = book.media.filter(({ assetId, confirmed, label, labelBefore }) => {
    const isRenamed = labelBefore !== undefined && labels.get(assetId) === label;
    return labels.has(assetId) && (confirmed === false || isRenamed);
  });
  for (const entry of open) {
    Object.assign(entry, { confirmed: undefined, found: undefined });
    if (labels.get(entry.assetId) === entry.label) entry.labelBefore = undefined;
  }
  return isSettled || open.length > 0;
}

/**
 * Takes out of the book what an earlier timeline doesn't list yet. Its files stay in the folder, and
 * are found there like new ones.
 */
export function leaveUnlisted(book: MediaBook, timeline: Timeline) {
  const listed = new Set(wantedOf(timeline).map(({ assetId }) => assetId));
  book.media = book.media.filter(
    (entry) => listed.has(entry.assetId) || (entry.hidden && keepsFile(entry)),
  );
}

async function takeChanges(
  timeline: Timeline,
  opening: boolean,
  deps: MediaDeps,
): Promise<FolderChanges> {
  const look = await follow(deps, opening && deps.looks.areDone);
  const changes = opening
    ? await takeNews(timeline, look, deps)
    : { added: [], renamed: new Map<string, string>() };
  await leadOn(look, deps); // only now: the work is no longer put off
  return changes;
}

/** Leads links that were seen broken to where their films lie now. */
export async function leadOn({ seen }: Pick<Look, "seen">, deps: MediaDeps) {
  const broken = new Map<MediaEntry, string>();
  for (const [entry, { place, isLink, file }] of seen) {
    if (entry.kind === "link" && isLink && !file) broken.set(entry, place);
  }
  await repoint(broken, deps).catch((error) => deps.failures.push(error));
}

async function takeNews(timeline: Timeline, look: Look, deps: MediaDeps): Promise<FolderChanges> {
  const { book } = deps;
  namesFromFinder(book);
  const renamed = new Map<string, string>();
  const listed = new Map(panelEntries(timeline).map(({ assetId, label }) => [assetId, label]));
  for (const { assetId, label, labelBefore } of book.media) {
    if (labelBefore !== undefined && listed.get(assetId) === labelBefore)
      renamed.set(assetId, label);
  }
  // What no page took over is found again, and then listed. If its file has changed, a page may still be
  // about to list it: only what stays in the book can give way to the file's next asset.
  const isUntaken = (entry: MediaEntry) =>
    entry.found && !entry.hidden && !listed.has(entry.assetId) && !hasChanged(look, entry);
  const untaken = book.media.filter(isUntaken);
  book.media = book.media.filter((entry) => !isUntaken(entry));
  const claims = { waiting: () => withoutFile(book, timeline), untaken };
  const { added } = await takeNewContent(look, deps, claims);
  return { added, renamed };
}

/** Makes assets of new files and of files that got new content. `removed` are the assets they were. */
export async function takeNewContent(look: Look, deps: MediaDeps, claims?: Claims) {
  const { book } = deps;
  noteGone(book, look.vanished);
  const former = [...book.media, ...look.replaced, ...(book.gone ?? [])];
  const formerSigs = new Set(former.map(({ sig }) => sig));
  showAgain(look, book);
  const { changed, removed, renamed, begun } = await rewritten(look, deps);
  const added = await findDrops(look.seen, deps, { ...claims, lost: look.lost });
  for (const sig of begun) formerSigs.delete(sig);
  const replaced = [...look.replaced, ...changed].map((one) => heirOf(one, book, formerSigs));
  noteSwaps(book, [...replaced, ...takeReturned(book, formerSigs)]);
  await repoint(renamed, deps); // it stores the book, which has to say by now where all clips go on
  return { added, removed };
}

/** The assets that the editor lists and that have no file in the project yet. */
export function withoutFile(
  { media, removed }: ProjectManifest,
  timeline: Timeline,
): WantedMedia[] {
  const known = new Set([...removed, ...media.map(({ assetId }) => assetId)]);
  return panelEntries(timeline).filter(({ assetId }) => !known.has(assetId));
}

function withChanges(
  timeline: Timeline,
  { added, renamed }: FolderChanges,
  removed: Set<unknown>,
): Timeline {
  const { context = {} } = timeline; // a new project may have none yet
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
