import { isDiskFull } from "../../platform/files/disk-faults.ts";
import { isContentSig } from "../media/content-signature.ts";
import { groupOf, inMedia, isWithin, UNCONFIRMED_MS } from "../project/project-layout.ts";
import type { MediaBook, MediaEntry, ProjectManifest } from "../project/project-manifest.ts";
import { noteSwaps } from "./asset-swaps.ts";
import { NoRoom, StillCopied } from "./large-copies.ts";
import { forget, keepsFile } from "./media-book.ts";
import type { MediaDeps } from "./media-deps.ts";
import { linkName } from "./media-entry.ts";
import { isInPlace, letGo, makeCopy, makeLink, moveEntry, noteInside } from "./media-links.ts";
import type { WantedMedia } from "./wanted-media.ts";

const SAVE_EVERY_MS = 1000;
const HIDDEN_COPY = { hidden: true, inIndex: false, confirmed: undefined };

/**
 * Brings a medium into a project's folder. Null when it has no place there, "pending" when it isn't
 * on this computer yet.
 */
export async function arrive(
  wanted: WantedMedia,
  group: string,
  deps: MediaDeps,
): Promise<MediaEntry | null | "pending"> {
  // What it was copied from may have been read again since.
  const own = await deps.original(wanted.sig, deps.folder);
  if (own) {
    const noted = await noteInside(wanted, own.path, deps);
    const isTaken = deps.book.media.some(
      (one) => one.path === noted?.path && !one.hidden && !isFormer(one, wanted),
    );
    if (!wanted.inIndex || (noted && !isTaken)) return noted;
  }
  const original = await deps.original(wanted.sig);
  const isInside = original !== null && isWithin(deps.folder, original.path);
  let entry: MediaEntry;
  if (original && wanted.inIndex && (isInside || deps.linkable(original.path))) {
    entry = await makeLink(wanted, group, original, deps);
  } else {
    const kept = await deps.kept(wanted.sig);
    if (!kept) return original ? null : "pending";
    entry = await makeCopy(wanted, kept, deps);
  }
  deps.made.push(entry);
  return entry;
}

/**
 * Makes a project's folder hold what its timeline wants. One medium that fails doesn't keep the
 * others away.
 */
export async function mirror(wanted: WantedMedia[], deps: MediaDeps): Promise<void> {
  const { folder, book } = deps;
  await releaseUnwanted(wanted, deps);

  const byId = firstBy("assetId", book.media);
  const bySig = firstBy("sig", book.media);
  const listedIds = new Set(wanted.map(({ assetId }) => assetId));
  const isSpare = ({ assetId, hidden, found }: MediaEntry) =>
    hidden || (found && !listedIds.has(assetId));
  const spare = firstBy("sig", book.media.filter(isSpare));
  const removed = new Set(book.removed);
  let savedAt = performance.now();

  const provide = async (asset: WantedMedia) => {
    const { assetId, sig, inIndex } = asset;
    const entry = byId.get(assetId) ?? (inIndex ? undefined : bySig.get(sig));
    if (entry) {
      if (inIndex) await relabel(folder, entry, asset.label);
      else if (!listedIds.has(entry.assetId)) entry.inIndex = false;
      return;
    }
    const known = inIndex ? spare.get(sig) : undefined;
    if (known) {
      spare.delete(sig);
      giveTo(asset, known);
      byId.set(assetId, known);
      return;
    }
    deps.awaited.add(sig); // first: it may land while it is looked for
    const arrived = await arrive(asset, "", deps);
    if (arrived === "pending") return;
    deps.awaited.delete(sig);
    if (!arrived || !enter(book, arrived)) return;
    byId.set(assetId, arrived); // the editor may list it twice
    // Copies may take long, and what a killed process leaves should be in the book.
    if (performance.now() - savedAt < SAVE_EVERY_MS) return;
    await deps.save();
    savedAt = performance.now();
  };

  for (const asset of wanted) {
    const { assetId, sig, inIndex } = asset;
    if (!sig || removed.has(assetId) || (!inIndex && removed.has(`sig:${sig}`))) continue;
    await provide(asset).catch((error) => {
      if (error instanceof StillCopied) {
        const land = () => deps.landed(sig);
        error.until.then(land, () => {}); // the next save tells why
      } else if (error.code !== "EFBIG" && !(error instanceof NoRoom)) {
        deps.failures.push(error); // what is too large for the disk plays from where it lies
      }
    });
    if (deps.failures.some(isDiskFull)) break; // more copies would only fill it again
  }
}

/** Another asset of the same content takes over an entry that nothing else wants. */
export function giveTo(
  { assetId, label }: Pick<WantedMedia, "assetId" | "label">,
  entry: MediaEntry,
) {
  Object.assign(entry, {
    assetId,
    label,
    labelBefore: undefined,
    inIndex: true,
    hidden: undefined,
  });
}

/** Whether a file's asset is of what it held before it was written anew. */
const isFormer = ({ sig }: MediaEntry, now: Pick<WantedMedia, "sig" | "inIndex">) =>
  now.inIndex && isContentSig(sig) && sig !== now.sig;

/**
 * A file has one asset: with two, a rename or removal of one would take the other along. Agents render over
 * their own files, and list each version at once: its clips go on with the latest.
 */
export function enter(book: ProjectManifest, entry: MediaEntry): boolean {
  const there = book.media.find(({ path }) => path === entry.path);
  if (there && !there.hidden) {
    if (!isFormer(there, entry)) return false;
    forget(book, [there.assetId]);
    book.media.push(entry);
    noteSwaps(book, [there]);
    return true;
  }
  book.media = [...book.media.filter((one) => one !== there), entry];
  return true;
}

/** Clears out what nothing names any more. */
export async function prune(wanted: WantedMedia[], deps: MediaDeps) {
  const wantedIds = new Set(wanted.map(({ assetId }) => assetId));
  const wantedSigs = new Set(wanted.map(({ sig }) => sig));
  const isNeeded = (entry: MediaEntry) =>
    wantedIds.has(entry.assetId) ||
    wantedSigs.has(entry.sig) ||
    entry.confirmed === false ||
    (entry.kind === "file" && entry.inIndex) ||
    (entry.hidden && keepsFile(entry));
  await dismiss(
    deps.book.media.filter((entry) => !isNeeded(entry)),
    deps,
  );
}

/** Lets go of what the editor listed and doesn't any more. The rest is left to `prune`. */
async function releaseUnwanted(wanted: WantedMedia[], deps: MediaDeps) {
  const { book } = deps;
  const wantedById = new Map(wanted.map((asset) => [asset.assetId, asset]));
  const wantedSigs = new Set(wanted.map(({ sig }) => sig));
  const leaving: MediaEntry[] = [];
  for (const entry of [...book.media]) {
    const asset = wantedById.get(entry.assetId);
    if (asset) {
      const { inIndex } = asset;
      const hidden = inIndex ? undefined : entry.hidden; // listed again, as after an undo
      Object.assign(entry, { inIndex, hidden });
      continue;
    }
    const isUnconfirmed = entry.confirmed === false;
    if (entry.hidden || (isUnconfirmed && deps.now() - entry.addedAt < UNCONFIRMED_MS)) continue;
    const isInUse = entry.kind === "copy" && wantedSigs.has(entry.sig);
    if (entry.found) {
      drop(book, [entry]); // its file stays, to be found again
    } else if (inMedia(entry) && entry.inIndex && !isInUse) {
      // There may be no other copy, and an undo wants it back: `prune` removes it.
      if (entry.kind === "copy") Object.assign(entry, HIDDEN_COPY);
      else leaving.push(entry);
    }
  }
  await dismiss(leaving, deps);
}

/** The stored book loses them before their files go: else it would take them for deleted outside. */
async function dismiss(entries: MediaEntry[], deps: MediaDeps) {
  const { book } = deps;
  const leaving = entries.filter((entry) => !keepsFile(entry));
  drop(book, leaving);
  if (leaving.length > 0) await deps.save();
  for (const entry of entries) {
    try {
      await letGo(entry, deps);
    } catch (error) {
      deps.failures.push(error);
      book.media.push(entry);
    }
  }
}

function drop(book: MediaBook, entries: MediaEntry[]) {
  const dropped = new Set(entries);
  book.media = book.media.filter((entry) => !dropped.has(entry));
}

/** A new label in the editor gives the file a new name. */
async function relabel(folder: string, entry: MediaEntry, label: string) {
  // The label before a rename is one that the editor had when it didn't know of that yet.
  if (!inMedia(entry) || [entry.label, entry.labelBefore].includes(label)) return;
  if (!(await isInPlace(folder, entry))) return;
  const name = linkName(label, entry.original ?? entry.name);
  if (name !== entry.name) await moveEntry(folder, entry, groupOf(entry.path), name);
  Object.assign(entry, { label, labelBefore: undefined });
}

/** The first entry of each asset or signature. */
function firstBy(key: "assetId" | "sig", entries: MediaEntry[]): Map<string, MediaEntry> {
  return new Map(entries.toReversed().map((entry) => [entry[key], entry]));
}
