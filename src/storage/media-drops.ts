/*
 * Takes up media files found in a project's folder: discover walks the folder, adopt turns a find
 * into a book entry and an asset for the editor, and findDrops adds the entries to the book it was
 * given. A find that has no known media kind, or that fails on the way, is left out without
 * stopping the others. The book is changed in memory, and the caller gets the assets.
 */
import { lstat } from "node:fs/promises";
import { basename } from "node:path";
import type { MediaSources } from "./media-deps.ts";
import { factsOfFile, factsOfLink, newEntry } from "./media-entry.ts";
import type { MediaFacts } from "./media-facts.ts";
import { ALL_MEDIA_KINDS, type MediaKind } from "./media-kinds.ts";
import { discover, type WalkItem } from "./media-walk.ts";
import { kindAt } from "./project-layout.ts";
import type { MediaBook, MediaEntry } from "./project-manifest.ts";
import { sideBySide } from "./side-by-side.ts";

const FILES_AT_ONCE = 8;

/** A medium as the editor lists it. */
export type ListedAsset = {
  assetId: string;
  contentSig: string;
  sig: string;
  label: string;
  kind: MediaKind;
  size: number;
  mime: string;
  createdAt: number;
  /**
   * As shown on screen, after rotation. Both are left out when no video facts give a size.
   */
  w?: number;
  h?: number;
  durationSec?: number;
};

/** Makes assets of the media that came into a project's folder by other means than the editor. */
export async function findDrops(
  folder: string,
  book: MediaBook,
  deps: MediaSources,
): Promise<ListedAsset[]> {
  const found = await discover(folder, book, deps.now());
  // An error becomes null for that one file, which then gets neither an entry nor an asset.
  const adopted = await sideBySide(found, FILES_AT_ONCE, (item) =>
    adopt(item, deps).catch(() => null),
  );
  return adopted.flatMap((one) => {
    if (!one) return [];
    book.media.push(one.entry);
    return one.asset;
  });
}

async function adopt(item: WalkItem, deps: MediaSources) {
  const file = await deps.register(item.full);
  const kind = file && kindOf(file.mime);
  if (!kind) return null;
  const { contentSig: sig, mime, size } = file;

  // lstat describes a link itself and not its target, so the inode number handed to factsOfLink is
  // the link's own.
  const found = await lstat(item.full);
  const original = item.target === null ? null : await deps.original(sig);
  if (item.target !== null && !original) return null; // the link leads to nothing that is known
  const facts = original
    ? factsOfLink(original, found.ino)
    : factsOfFile(kindAt(item.path) ?? "file", found);

  const assetId = deps.newAssetId();
  const label = basename(item.path);
  const now = deps.now();
  const entry: MediaEntry = {
    ...newEntry({ assetId, label, sig, inIndex: true }, item.path, facts, now),
    confirmed: false,
    found: true,
  };
  // A failed probe costs the asset its size and length, but not its place in the list.
  const asset: ListedAsset = {
    assetId,
    contentSig: sig,
    sig,
    label,
    kind,
    size,
    mime,
    createdAt: now,
    ...shapeOf(kind, await deps.probe(item.full).catch(() => null)),
  };
  return { entry, asset };
}

function kindOf(mime: string): MediaKind | null {
  // Compares with the slash included, so a kind has to match the whole first part of the type.
  return ALL_MEDIA_KINDS.find((kind) => mime.startsWith(`${kind}/`)) ?? null;
}

/** The size and length that the editor shows. */
function shapeOf(kind: MediaKind, facts: MediaFacts | null): Partial<ListedAsset> {
  const { width: w, height: h, rotation } = facts?.video ?? { width: 0, height: 0, rotation: 0 };
  // Rotations of 90, -90 and 270 all give 90 here, while 180 gives 0. A picture of 1920 by 1080
  // turned by -90 is therefore listed as 1080 by 1920.
  const isOnSide = Math.abs(rotation) % 180 === 90;
  const { durationSec } = facts ?? {};
  return {
    ...(w && h && (isOnSide ? { w: h, h: w } : { w, h })),
    ...(kind !== "image" && durationSec && { durationSec }),
  };
}
