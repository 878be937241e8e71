import { PARTIAL } from "../../platform/files/file-names.ts";
import { kindFor } from "../media/media-kinds.ts";
import type { MediaBook, MediaEntry } from "../project/project-manifest.ts";
import type { Timeline } from "../project/project-parts.ts";
import { wantedOf } from "./wanted-media.ts";

const MAX_TOMBSTONES = 1000;

/** Whether the file is the creator's, so that the book never deletes it. */
export function keepsFile({ kind }: MediaEntry): boolean {
  return kind === "file" || kind === "render";
}

/** Whether the system made it or fetched it. In "media" it is the creator's copy. */
export function isMade({ kind }: MediaEntry): boolean {
  return kind === "generated" || kind === "library";
}

export function isPartialName(name: string): boolean {
  return PARTIAL.test(name);
}

export function isMediaName(name: string): boolean {
  return !isPartialName(name) && kindFor(name) !== null;
}

/** Notes what must not come back: asset ids, and "sig:" with a signature. */
export function tombstone(book: MediaBook, marks: string[]) {
  const latest = new Set(marks.toReversed());
  const former = book.removed.filter((mark) => !latest.has(mark));
  book.removed = [...former, ...[...latest].reverse()];
}

/** Forgets the oldest tombstones, but none of what a timeline still names: it would come back. */
export function dropOldTombstones(book: MediaBook, timeline: Timeline) {
  const latest = book.removed.length - MAX_TOMBSTONES;
  if (latest <= 0) return;
  const named = new Set(wantedOf(timeline).flatMap(({ assetId, sig }) => [assetId, `sig:${sig}`]));
  book.removed = book.removed.filter((mark, index) => index >= latest || named.has(mark));
}

/** Drops assets whose files have gone. */
export function forget(book: MediaBook, assetIds: string[]) {
  const gone = new Set(assetIds);
  const dropped = book.media.filter(({ assetId }) => gone.has(assetId));
  book.media = book.media.filter(({ assetId }) => !gone.has(assetId));
  const ownBytes = dropped.filter(({ kind }) => kind !== "link" && kind !== "file");
  tombstone(book, [...assetIds, ...ownBytes.map(({ sig }) => `sig:${sig}`)]);
}

/** An asset is called like its file. */
export function giveLabel(entry: MediaEntry, label: string) {
  const { labelBefore = entry.label } = entry;
  Object.assign(entry, { label, labelBefore: labelBefore === label ? undefined : labelBefore });
}

/** Takes over the names that files got outside. Answers those of assets that the editor lists. */
export function namesFromFinder(book: MediaBook): Map<string, string> {
  const renamed = new Map<string, string>();
  for (const entry of book.media) {
    const name = entry.path.slice(entry.path.lastIndexOf("/") + 1);
    if (entry.hidden || name === entry.name) continue;
    entry.name = name;
    giveLabel(entry, name);
    if (entry.inIndex) renamed.set(entry.assetId, name);
  }
  return renamed;
}
