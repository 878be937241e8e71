import type { Stats } from "node:fs";
import { basename, extname } from "node:path";
import { folderSegment } from "../../platform/files/file-names.ts";
import { kindFor } from "../media/media-kinds.ts";
import type { MediaEntry } from "../project/project-manifest.ts";
import type { Original } from "./media-deps.ts";

/** What an entry of the media book tells about its file. */
export type FileFacts = Pick<
  MediaEntry,
  "kind" | "original" | "source" | "size" | "mtimeMs" | "dev" | "ino" | "entryIno"
>;

type Asset = Pick<MediaEntry, "assetId" | "sig" | "label" | "inIndex">;

export function newEntry(asset: Asset, path: string, facts: FileFacts, now: number): MediaEntry {
  const { assetId, label, sig, inIndex } = asset;
  const { kind, original, source, size, mtimeMs, dev, ino, entryIno } = facts;
  const name = path.slice(path.lastIndexOf("/") + 1);
  const file = { original, source, size, mtimeMs, dev, ino, entryIno };
  return { assetId, kind, path, name, label, sig, ...file, inIndex, addedAt: now };
}

export function factsOfLink(original: Original, entryIno: number): FileFacts {
  const { path, size, mtimeMs, dev, ino } = original;
  return { kind: "link", original: path, size, mtimeMs, dev, ino, entryIno };
}

/** An entry that was a link loses what only links have. */
export function factsOfFile(kind: string, { size, mtimeMs, ino }: Stats): FileFacts {
  const noLink = { original: undefined, dev: undefined, ino: undefined };
  return { kind, size, mtimeMs, entryIno: ino, ...noLink };
}

/** The name of a new entry: its label, with the original's extension unless it has one of its own. */
export function linkName(label: string, original: string): string {
  const name = folderSegment(label, "") || folderSegment(basename(original), "media");
  const extension = extname(original);
  const isComplete = name.toLowerCase().endsWith(extension.toLowerCase()) || kindFor(name) !== null;
  return isComplete ? name : `${name.replace(/[.\s]+$/, "") || "media"}${extension}`;
}
