/*
 * Keeps the groups of a project's media, which are folders on disk, in step with the paths in its
 * media book. Names of groups pass through `groupIn` before a path is built from them. Placing
 * assets reuses or moves a file that the book has, or else brings in a new one. Renaming and
 * removing touch the disk first and then the book in memory, which the caller has to store.
 */
import { lstat } from "node:fs/promises";
import type { GroupsView } from "../../core/answers/panel.ts";
import { mendableFault } from "../../core/mendable-faults.ts";
import { move } from "../../platform/files/move.ts";
import { nullIfGone } from "../../platform/files/read-files.ts";
import {
  groupIn,
  groupOf,
  inMedia,
  makeFolder,
  mediaPath,
  parentOf,
  placeOf,
  under,
} from "../project/project-layout.ts";
import { noteGone } from "./asset-swaps.ts";
import { StillCopied } from "./large-copies.ts";
import { tombstone } from "./media-book.ts";
import type { MediaDeps, ProjectMedia } from "./media-deps.ts";
import { isInPlace, moveEntry } from "./media-links.ts";
import { arrive, enter, giveTo } from "./media-mirror.ts";
import { walkMedia } from "./media-walk.ts";

/** Pages let go of a film so long after they have played it. Until then Windows keeps the folder around it. */
const PLAYED_MS = 20_000;

/** An asset of the editor, and the media group that its file shall lie in. */
export type Placement = { assetId: string; sig: string; label: string; group: string };

/**
 * The groups come from the disk, but which asset lies in which comes from the book, without hidden
 * entries and those outside the media folder.
 */
export async function view({ folder, book }: ProjectMedia): Promise<GroupsView> {
  const { groups } = await walkMedia(folder);
  const shown = book.media.filter((entry) => inMedia(entry) && !entry.hidden);
  const assets = Object.fromEntries(shown.map(({ assetId, path }) => [assetId, groupOf(path)]));
  return { groups, assets };
}

/** Puts assets of the editor into media groups. Those not on this computer yet come later. */
export async function place(items: Placement[], deps: MediaDeps): Promise<void> {
  // A page may still list an asset that was removed: without this check its file would come back.
  const removed = new Set(deps.book.removed);
  for (const [wish, assets] of Map.groupBy(items, ({ group }) => group)) {
    const group = await groupIn(deps.folder, wish);
    if (group === null) continue;
    for (const { assetId, sig, label } of assets) {
      if (removed.has(assetId)) continue;
      // One asset that fails doesn't keep the others from their places.
      await placeOne({ assetId, sig, label }, group, deps).catch((error) => {
        if (error instanceof StillCopied)
          deps.failures.unshift(error); // what fails is told after that
        else deps.failures.push(error);
      });
    }
  }
}

async function placeOne(asset: Omit<Placement, "group">, group: string, deps: MediaDeps) {
  const { folder, book } = deps;
  // A hidden entry still has its file in the project, so an asset of the same content takes that
  // one over instead of getting a second. An entry with the asset's own id goes first.
  const spare = book.media.find(({ hidden, sig }) => hidden && sig === asset.sig);
  const entry = book.media.find(({ assetId }) => assetId === asset.assetId) ?? spare;
  if (entry?.hidden && entry === spare) {
    giveTo(asset, entry);
    Object.assign(entry, { confirmed: false, addedAt: deps.now() });
  }
  if (entry) {
    // An entry that is in its group already stays untouched, so placing it again changes nothing.
    // One whose file is missing, or is a link where a file should be, isn't moved either.
    const mayMove = inMedia(entry) && groupOf(entry.path) !== group;
    if (mayMove && (await isInPlace(folder, entry))) {
      await moveEntry(folder, entry, group, entry.name);
    }
  } else if (asset.sig) {
    const arrived = await arrive({ ...asset, inIndex: true }, group, deps);
    if (arrived && arrived !== "pending") enter(book, { ...arrived, confirmed: false });
  }
}

export async function createGroup(text: string, { folder }: ProjectMedia): Promise<string> {
  const group = await groupNamed(text, folder);
  await makeFolder(folder, mediaPath(group, ""));
  return group;
}

export async function renameGroup(
  from: string,
  to: string,
  { folder, book }: ProjectMedia,
): Promise<string> {
  const former = await groupNamed(from, folder);
  const group = await groupNamed(to, folder);
  if (group === former) return group;
  // The slashes make this compare whole names: "Trips" can't become "Trips/May", but it can become
  // "Trips2".
  if (`${group}/`.startsWith(`${former}/`)) throw new Error("a group cannot go inside itself");
  const target = await placeOf(folder, mediaPath(group, ""));
  if (await lstat(target).catch(nullIfGone)) throw mendableFault("group.nameTaken");
  const place = await placeOf(folder, mediaPath(former, ""));

  // Only made once the checks above have passed, so that a refused name leaves no new folders
  // behind.
  await makeFolder(folder, parentOf(mediaPath("", group)));
  await move(place, target, PLAYED_MS);
  // The paths change only after the move: if that throws, the book still tells where the files
  // lie. What follows the group in a path stays as it was.
  for (const entry of book.media) {
    if (!under(entry.path, former)) continue;
    entry.path = mediaPath(group, entry.path.slice(mediaPath(former, "").length));
  }
  return group;
}

/** Moves a group's folder to the trash and answers the assets that went with it. */
export async function removeGroup(
  text: string,
  { folder, book, trash }: MediaDeps,
): Promise<string[]> {
  const group = await groupNamed(text, folder);
  const target = await placeOf(folder, mediaPath(group, ""));
  // If the trash fails, the book keeps its entries. If the folder has gone already, they still
  // leave the book.
  if (await lstat(target).catch(nullIfGone)) await trash(target);
  const leaving = book.media.filter(({ path }) => under(path, group));
  const removed = leaving.map(({ assetId }) => assetId);
  book.media = book.media.filter(({ path }) => !under(path, group));
  noteGone(book, leaving);
  tombstone(book, removed);
  return removed;
}

/**
 * Refuses an empty name too, which `place` doesn't: it would stand for the media folder itself,
 * and removing that would take all groups along.
 */
async function groupNamed(text: string, folder: string): Promise<string> {
  const group = await groupIn(folder, text);
  if (!group) throw new Error("not a group name");
  return group;
}
