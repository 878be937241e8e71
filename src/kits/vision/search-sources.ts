/*
 * Turns what a call names into signed films and photos, and a list of what couldn't be used.
 * Project assets and places on the computer take separate ways and meet in one list of sources and
 * misses. A folder is walked in order of names, to a limited depth. One bad file doesn't fail the
 * call; it is told of beside the good ones.
 */
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { asList, asText } from "../../agents/runtimes/loosely.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { entriesIn } from "../../platform/files/read-files.ts";
import { kindFor } from "../../storage/media/media-kinds.ts";
import type { KitNeeds } from "../kit.ts";
import {
  filePath,
  givenPlace,
  isMiss,
  type Miss,
  projectAssets,
  type Source,
} from "../media/media-sources.ts";
import { refOf } from "../media/picture-source.ts";
import { type Signed, signedSources } from "../media/signed-sources.ts";

/**
 * The given folder is level 4 and its subfolders count down to 0, so files up to four folders
 * below it are found.
 */
const MOST_LEVELS = 4;
const byName = new Intl.Collator();

/** What is to be searched, and what can't be. */
export type Searched = { sources: Signed[]; failed: Miss[] };

/** The films and photos that a call names, one by one or as a folder. */
export async function searchSources(
  needs: KitNeeds,
  args: Record<string, unknown>,
  ctx: ToolContext,
): Promise<Searched> {
  // Blank ids are dropped and repeated ones asked for once, in the order given.
  const asked = asList(args.assetIds).filter((id) => asText(id).trim());
  const assetIds = [...new Set(asked)] as string[];
  const path = asText(args.path).trim();
  if (assetIds.length > 0 && path) {
    throw new Error("source_needed: pass assetIds or path, not both");
  }
  if (assetIds.length === 0 && !path) {
    throw new Error(
      "source_needed: pass assetIds (project assets) or path (a file or a folder on this computer)",
    );
  }
  const found = path ? await mediaAt(path, ctx) : await projectAssets(needs, ctx, assetIds);
  const failed = found.filter(isMiss);
  // Sound files are left out of both lists.
  const pictures = found.flatMap((one) => (isMiss(one) || one.kind === "audio" ? [] : one));
  // Has one entry for each picture, in the same order; an empty one marks a file that couldn't be
  // read. The failures below are matched by place, so nothing may be filtered before that.
  const signed = await signedSources(needs, pictures);
  return {
    sources: signed.filter((source) => source !== null),
    failed: [...failed, ...pictures.filter((_, at) => !signed[at]).map(unreadable)],
  };
}

export function unreadable(source: Source): Miss {
  const fix = "The file could not be read; check it opens on this computer.";
  return { ...refOf(source), error: "not_media", fix };
}

async function mediaAt(given: string, ctx: ToolContext): Promise<(Source | Miss)[]> {
  const path = await givenPlace(given, ctx);
  // No place becomes an empty path, for which `stat` fails; `filePath` then gets to answer for it.
  const isFolder = await stat(path ?? "").then(
    (found) => found.isDirectory(),
    () => false,
  );
  return path && isFolder
    ? mediaInFolder(path, given.replace(/\/+$/, ""), MOST_LEVELS)
    : [await filePath(given, ctx)];
}

/** `shown` is how the agent names the folder. */
async function mediaInFolder(
  folder: string,
  shown: string,
  levels: number,
): Promise<(Source | Miss)[]> {
  // A folder that can't be listed counts as empty, so the rest of the walk goes on.
  const entries = await entriesIn(folder).catch(() => []);
  const found: (Source | Miss)[] = [];
  for (const entry of entries.sort((a, b) => byName.compare(a.name, b.name))) {
    const { name } = entry;
    if (name.startsWith(".") || name === "node_modules") continue;
    const [path, given] = [join(folder, name), `${shown}/${name}`];
    if (entry.isDirectory()) {
      if (levels > 0) found.push(...(await mediaInFolder(path, given, levels - 1)));
      continue;
    }
    const kind = kindFor(name);
    if (kind !== "video" && kind !== "image") continue;
    // A link to a folder isn't a directory here, so it is never walked into and can't lead in
    // circles. A link named like a film or photo must end at a real file.
    if (entry.isSymbolicLink() && !(await isFile(path))) continue;
    const one = await filePath(path, {});
    // Files are opened by their full path, but the agent is told the name built from what it gave:
    // "clips/" leads to "clips/a.mp4".
    found.push(isMiss(one) ? { ...one, path: given } : { ...one, given, label: name });
  }
  return found;
}

const isFile = (path: string) =>
  stat(path).then(
    (found) => found.isFile(),
    () => false,
  );
