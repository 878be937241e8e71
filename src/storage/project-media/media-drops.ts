import { lstat } from "node:fs/promises";
import { basename } from "node:path";
import type { MediaKind } from "../../core/answers/media.ts";
import type { ListedAsset } from "../../core/answers/panel.ts";
import { nullIfGone } from "../../platform/files/read-files.ts";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import type { MediaFacts } from "../media/media-facts.ts";
import { ALL_MEDIA_KINDS } from "../media/media-kinds.ts";
import { kindAt, STAT_BATCH } from "../project/project-layout.ts";
import type { MediaEntry } from "../project/project-manifest.ts";
import type { MediaDeps } from "./media-deps.ts";
import { factsOfFile, factsOfLink, newEntry } from "./media-entry.ts";
import type { Seen } from "./media-follow.ts";
import { PutOff, type RegisteredFile } from "./media-looks.ts";
import { discover, type WalkItem } from "./media-walk.ts";
import type { WantedMedia } from "./wanted-media.ts";

/** Assets that a file may be although the book doesn't have it. */
export type Claims = {
  /**
   * Those that lack a file: a process killed after it made a link leaves such a file, and so does a
   * creator who brings back what was missing.
   */
  waiting?: () => WantedMedia[] | Promise<WantedMedia[]>;
  /** Those that a page has heard of and may be about to list. */
  untaken?: MediaEntry[];
  /** Those whose files are missing: a file of the same content may be theirs, which isn't decided yet. */
  lost?: MediaEntry[];
};

/**
 * Makes assets of the media that came into a project's folder by other means than the editor, as far
 * as it is known what they are. `seen` tells where the book's files were a moment ago.
 */
export async function findDrops(
  seen: Map<MediaEntry, Seen>,
  deps: MediaDeps,
  { waiting = () => [], untaken = [], lost = [] }: Claims = {},
): Promise<ListedAsset[]> {
  const { folder, book } = deps;
  const found = await discover(folder, book, deps.now());
  const places = new Map(Array.from(seen, ([{ entryIno }, { place }]) => [entryIno, place]));
  const lacking = found.length ? await waiting() : [];
  const waitingBySig = new Map(lacking.map((asset) => [asset.sig, asset]));
  const untakenByPath = new Map(untaken.map((entry) => [entry.path, entry]));
  const lostSigs = new Set(lost.map(({ sig }) => sig));
  const take = async (item: WalkItem) => {
    const former = places.get(item.ino);
    // The creator has just moved it away from there: the next look follows it.
    if (former && !(await lstat(former).catch(nullIfGone))) return null;
    const { file, facts } = await deps.looks.at(item.full);
    if (!file || lostSigs.has(file.contentSig)) return null;
    if (facts === undefined && !waitingBySig.has(file.contentSig)) return null; // it comes later
    return adoptFound(item, { file, facts }, waitingBySig, untakenByPath.get(item.path), deps);
  };
  const adopted = await sideBySide(found, STAT_BATCH, (item) => take(item).catch(() => null));
  const until = deps.looks.begin();
  if (until && deps.mayPutOff) throw new PutOff(until);
  return adopted.flatMap((one) => {
    if (one) book.media.push(one.entry);
    return one?.asset ?? [];
  });
}

async function adoptFound(
  item: WalkItem,
  { file, facts: held }: { file: RegisteredFile; facts?: MediaFacts | null },
  waiting: Map<string, WantedMedia>,
  untaken: MediaEntry | undefined,
  deps: MediaDeps,
) {
  const kind = mediaKindOf(file.mime);
  if (!kind) return null;
  const { contentSig: sig, mime, size } = file;

  const found = await lstat(item.full);
  const original = item.target === null ? null : await deps.original(sig);
  if (item.target !== null && !original) return null; // the link leads to nothing that is known
  const facts = original
    ? factsOfLink(original, found.ino)
    : factsOfFile(kindAt(item.path) ?? "file", found);
  const now = deps.now();

  const known = waiting.get(sig);
  waiting.delete(sig);
  if (known) return { entry: newEntry(known, item.path, facts, now) };
  if (held === undefined) return null; // another file was the one that the editor lists

  const assetId = untaken?.sig === sig ? untaken.assetId : deps.newAssetId();
  const label = basename(item.path);
  const entry = newEntry({ assetId, label, sig, inIndex: true }, item.path, facts, now);
  const shape = shapeOf(kind, held);
  return {
    entry: { ...entry, confirmed: false as const, found: true as const },
    asset: { assetId, contentSig: sig, sig, label, kind, size, mime, createdAt: now, ...shape },
  };
}

function mediaKindOf(mime: string): MediaKind | null {
  return ALL_MEDIA_KINDS.find((kind) => mime.startsWith(`${kind}/`)) ?? null;
}

/** The size and length that the editor shows. */
function shapeOf(kind: MediaKind, facts: MediaFacts | null): Partial<ListedAsset> {
  const { width: w, height: h, rotation } = facts?.video ?? { width: 0, height: 0, rotation: 0 };
  const isOnSide = Math.abs(rotation) % 180 === 90;
  const { durationSec } = facts ?? {};
  return {
    ...(w && h && (isOnSide ? { w: h, h: w } : { w, h })),
    ...(kind !== "image" && durationSec && { durationSec }),
  };
}
