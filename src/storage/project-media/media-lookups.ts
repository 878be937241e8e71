import { join } from "node:path";
import { readText } from "../../platform/files/read-files.ts";
import { placeOf } from "../project/project-layout.ts";
import type { Project } from "../project/project-manifest.ts";
import { TIMELINE_FILE } from "../project/project-parts.ts";
import { mediaNamedIn } from "./wanted-media.ts";

/** The paths of the creator's files with a signature that projects link to or hold. */
export async function originalsIn(projects: Project[], sig: string): Promise<string[]> {
  const paths = new Set<string>();
  for (const { folder, entry } of entriesOf(projects, sig)) {
    if (entry.kind === "link" && entry.original) paths.add(entry.original);
    if (entry.kind === "file") paths.add(await placeOf(folder, entry.path));
  }
  return [...paths];
}

/** The copies with a signature that lie in project folders. */
export async function copiesIn(projects: Project[], sig: string) {
  const copies: { path: string; name: string }[] = [];
  for (const { folder, entry } of entriesOf(projects, sig)) {
    if (entry.kind === "link" || entry.kind === "file") continue;
    copies.push({ path: await placeOf(folder, entry.path), name: entry.name });
  }
  return copies;
}

/** The signatures that projects use. Fails when a timeline can't be read. */
export async function mediaUsedBy(projects: Project[]): Promise<Set<string>> {
  const used = new Set<string>();
  for (const { manifest, stateFolder } of projects) {
    for (const { sig } of manifest.media) used.add(sig);
    const timeline = await readText(join(stateFolder, TIMELINE_FILE));
    if (timeline === null) continue;
    for (const sig of mediaNamedIn(JSON.parse(timeline)).keys()) used.add(sig);
  }
  return used;
}

function entriesOf(projects: Project[], sig: string) {
  return projects.flatMap(({ folder, manifest }) =>
    manifest.media.filter((entry) => entry.sig === sig).map((entry) => ({ folder, entry })),
  );
}
