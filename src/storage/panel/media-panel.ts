/*
 * Builds the panel's view of a project by joining what lies on disk with what the book knows.
 * Walks through the folder find the files, and entries are matched to them by path. Hidden paths
 * and partial names drop out before the files are looked at. Folder counts are taken last, from
 * the files that remain, so they agree with the list. The disk decides what is there: an entry
 * whose path the walks don't find gets no row.
 */
import type { Stats } from "node:fs";
import { lstat, stat } from "node:fs/promises";
import { join } from "node:path";
import type { PanelFile, PanelView } from "../../core/answers/panel.ts";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import { DOCUMENT_EXTENSION } from "../documents/document-path.ts";
import { kindFor } from "../media/media-kinds.ts";
import { reachFile } from "../media/reach-file.ts";
import {
  kindAt,
  LUTS_DIR,
  MEDIA_DIR,
  parentOf,
  SETTLED_MS,
  STAT_BATCH,
} from "../project/project-layout.ts";
import type { MediaBook, MediaEntry } from "../project/project-manifest.ts";
import { isPartialName } from "../project-media/media-book.ts";
import type { MediaDeps } from "../project-media/media-deps.ts";
import { isOtherRecording, type Seen } from "../project-media/media-follow.ts";
import { type FoundFile, walkMade, walkMedia } from "../project-media/media-walk.ts";
import { TOP_FOLDERS } from "./panel-paths.ts";

const FILM = /^(video|audio)$/;

/** The book's entry at a path, unless it is hidden. */
export function shown({ media }: MediaBook, path: string): MediaEntry | undefined {
  return media.find((entry) => entry.path === path && !entry.hidden);
}

/**
 * All that lies in a project's folder for the creator to see. What was just `seen` at the places of
 * entries isn't looked at again.
 */
export async function panelView(
  { folder, book, isBroken, now }: Pick<MediaDeps, "folder" | "book" | "isBroken" | "now">,
  seen = new Map<MediaEntry, Seen>(),
): Promise<PanelView> {
  const [media, made, looks] = await Promise.all([
    walkMedia(folder),
    walkMade(folder),
    walkMade(folder, [LUTS_DIR]),
  ]);
  const hidden = new Set(book.media.filter((entry) => entry.hidden).map(({ path }) => path));
  // Reversed because a Map keeps the last value set for a key: of two visible entries at one path,
  // the first in the book wins, as it does in `shown`.
  const entries = new Map(
    book.media
      .toReversed()
      .filter((entry) => !entry.hidden)
      .map((entry) => [entry.path, entry]),
  );
  const found = [...media.files, ...made, ...looks.filter(({ path }) => /\.cube$/i.test(path))];
  const places = found.filter(({ path }) => !hidden.has(path) && !isPartialName(path));
  const files = await sideBySide(places, STAT_BATCH, async (place) => {
    const entry = entries.get(place.path);
    const file = await lookAtFile(place, entry, entry && seen.get(entry)?.file);
    if (!file) return null;
    // An empty file has no signature. Just now, it may still be on its way here.
    const isEmpty = file.size === 0 && FILM.test(file.kind) && now() - file.modifiedAt > SETTLED_MS;
    return isEmpty || (file.sig && isBroken(file.sig)) ? { ...file, isBroken: true } : file;
  });
  const shownFiles = files.filter((file) => file !== null);
  return { folders: await foldersOf(folder, media.groups, shownFiles), files: shownFiles };
}

async function lookAtFile(
  { path, full, isLink }: FoundFile,
  entry: MediaEntry | undefined,
  seen: Stats | null | undefined,
): Promise<PanelFile | null> {
  // A null in `seen` counts as not looked at, so such a place is tried again here.
  const reached = seen ?? (await (isLink ? reachFile : stat)(full).catch(() => null));
  // A link whose target can't be reached still gets a row, with the link's own size and time.
  const file = reached ?? (await lstat(full).catch(() => null));
  // Nothing is left at the path, not even a link, so a file deleted since the walk gets no row.
  if (!file) return null;
  const kind = kindOf(path);
  const isPlain = kind === "file" || kind === "doc";
  // The entry's kind comes first as `source`; without an entry, only documents and plain files get
  // one. A link is offline when its target can't be reached, or when its entry belongs to another
  // recording. Without an entry, being reachable is enough.
  return {
    path,
    name: path.slice(path.lastIndexOf("/") + 1),
    folder: parentOf(path),
    kind,
    source: entry?.kind ?? (isPlain ? (isLink ? "link" : kindAt(path)) : null),
    assetId: entry?.assetId ?? null,
    sig: entry?.sig || null,
    inIndex: entry?.inIndex ?? false,
    offline: isLink && (!reached || (entry ? await isOtherRecording(entry, full, reached) : false)),
    size: file.size,
    modifiedAt: Math.round(file.mtimeMs),
  };
}

function kindOf(path: string): PanelFile["kind"] {
  // Asked first, so that whatever lies in this folder is a LUT, whatever its extension says.
  if (path.startsWith(`${LUTS_DIR}/`)) return "lut";
  return kindFor(path) ?? (DOCUMENT_EXTENSION.test(path) ? "doc" : "file");
}

/** The panel's folders, each with the number of files in it and below. */
async function foldersOf(folder: string, groups: string[], files: PanelFile[]) {
  const counts = new Map<string, number>();
  for (const file of files) {
    // A file in `x/y/z` adds one to `x/y/z`, to `x/y` and to `x`; the climb ends once no parent is
    // left.
    for (let at = file.folder; at; at = parentOf(at)) counts.set(at, (counts.get(at) ?? 0) + 1);
  }
  // The media folder and its groups are listed even with a count of 0, while the other top folders
  // must exist on disk.
  const folders = [MEDIA_DIR, ...groups.map((group) => `${MEDIA_DIR}/${group}`)];
  for (const top of TOP_FOLDERS) {
    if (top === MEDIA_DIR) continue;
    const found = await stat(join(folder, top)).catch(() => null);
    if (found?.isDirectory()) folders.push(top);
  }
  return folders.map((path) => ({ path, count: counts.get(path) ?? 0 }));
}
