import { writeFile } from "node:fs/promises";
import { join, sep } from "node:path";
import { asList, asRecord, asText } from "../agents/runtimes/loosely.ts";
import { move } from "../platform/files/move.ts";
import { parse, readText } from "../platform/files/read-files.ts";
import { removeEntrySafe } from "../platform/files/remove-entry.ts";
import { isRealFolder } from "./plain-path.ts";

/** Says which folders beside it the studio has written. */
export const SKILLS_MANIFEST = ".tavren-skills.json";

export type SkillsManifest = {
  /** Folders of the maker's packages. */
  tavren: string[];
  /** Folders of the creator's own skills, with their ids. */
  creator: Map<string, string>;
  external: Map<string, string>;
  /** Own skills that the agent finds by itself, by their ids. */
  itsOwn: Map<string, { name: string; path: string }>;
  /** What the folders were made from. Missing until all of them stand. */
  signature?: string;
};

/** Whether a name can only mean something right inside its folder. */
export function isSafeName(name: string): boolean {
  return name !== "" && !name.startsWith(".") && !name.includes("/") && !name.includes(sep);
}

/** All folders that are the studio's. */
export function heldNames({ tavren, creator, external }: SkillsManifest): string[] {
  return [...tavren, ...creator.keys(), ...external.keys()];
}

/** Null when there is none, or none that can be understood. */
export async function readManifest(folder: string): Promise<SkillsManifest | null> {
  const stored = parse(await readText(join(folder, SKILLS_MANIFEST)));
  if (stored === null) return null;
  const { tavren, creator, external, itsOwn, signature } = asRecord(stored);
  const named = (ids: unknown) =>
    Object.entries(asRecord(ids)).flatMap(([name, id]): [string, string][] =>
      isSafeName(name) && typeof id === "string" ? [[name, id]] : [],
    );
  const found = Object.entries(asRecord(itsOwn)).map(([id, skill]) => {
    const { name, path } = asRecord(skill);
    return [id, { name: asText(name), path: asText(path) }] as const;
  });
  return {
    tavren: asList(tavren).map(asText).filter(isSafeName),
    creator: new Map(named(creator)),
    external: new Map(named(external)),
    itsOwn: new Map(found.filter(([, { name, path }]) => name && path)),
    ...(typeof signature === "string" && { signature }),
  };
}

/** `stage` is a folder beside it: what a kill leaves there is removed with it. */
export async function writeManifest(folder: string, stage: string, manifest: SkillsManifest) {
  const { tavren, creator, external, itsOwn, signature } = manifest;
  const text = JSON.stringify({
    tavren,
    creator: Object.fromEntries(creator),
    ...(external.size > 0 && { external: Object.fromEntries(external) }),
    itsOwn: Object.fromEntries(itsOwn),
    signature,
  });
  const part = join(stage, SKILLS_MANIFEST);
  const path = join(folder, SKILLS_MANIFEST);
  await writeFile(part, text, { flush: true });
  if (await isRealFolder(path)) await removeEntrySafe(path);
  await move(part, path);
}
