import { realpath } from "node:fs/promises";
import { isWithin, placeOf } from "../project/project-layout.ts";
import type { MediaDeps, MediaSources, ProjectMedia } from "./media-deps.ts";
import { follow } from "./media-follow.ts";
import { takeOver } from "./media-links.ts";
import type { WantedMedia } from "./wanted-media.ts";

/**
 * Whether a project uses media that lie in another one, which is about to go. They are made known where
 * they lie now, so that the project can link to them.
 */
export async function usesMediaOf(
  leaving: ProjectMedia,
  { book, wanted }: Pick<ProjectMedia, "book"> & { wanted: WantedMedia[] },
  register: MediaSources["register"],
): Promise<boolean> {
  const wantedSigs = new Set(wanted.map(({ sig }) => sig));
  const shared = leaving.book.media.filter(
    ({ kind, sig }) => kind !== "link" && wantedSigs.has(sig),
  );
  for (const { path } of shared) {
    await register(await placeOf(leaving.folder, path)).catch(() => null);
  }
  return (
    shared.length > 0 || book.media.some(({ original = "" }) => isWithin(leaving.folder, original))
  );
}

/** Gives a project the files themselves that it links to and that are about to go. */
export async function takeLinked(isLeaving: (file: string) => boolean, deps: MediaDeps) {
  const { seen } = await follow(deps);
  for (const [entry, { place, isLink, file }] of seen) {
    const source = isLink && file && (await realpath(place));
    if (source && isLeaving(source)) await takeOver(entry, place, source);
  }
}
