import { mkdir, readdir, realpath, rm } from "node:fs/promises";
import { join } from "node:path";
import { faultMessage } from "../core/log.ts";
import { isTavrenSkill } from "../core/skill-names.ts";
import { move } from "../platform/files/move.ts";
import { isOwnName } from "../platform/files/own-name.ts";
import { namesIn, readText } from "../platform/files/read-files.ts";
import { removeEntrySafe } from "../platform/files/remove-entry.ts";
import { sideBySide } from "../platform/files/side-by-side.ts";
import type { Logger } from "../platform/log.ts";
import type { ExternalSkillRecord } from "./external-skills.ts";
import { isRealFolder, plainPath } from "./plain-path.ts";
import type { OwnSkill } from "./skill-folder.ts";
import {
  heldNames,
  isSafeName,
  readManifest,
  type SkillsManifest,
  writeManifest,
} from "./skills-manifest.ts";

const FOLDERS_AT_ONCE = 16;
const SKILLS_STAGE_PREFIX = ".incoming-";
/** What the site's packages have in their "VERSION". */
const PACKAGE_STAMP = /^[0-9a-f]{8}\s*$/;

/** What the agents of a workspace are to find there. */
export type ChosenSkills = {
  /** All packages of the maker that there are, and those that agents get. */
  available: string[];
  packages: string[];
  own: OwnSkill[];
  external: ExternalSkillRecord[];
  signature: string;
};

export type SkillWriters = {
  writePackages(target: string, names: string[]): Promise<void>;
  /** Both give the name of the folder that they made. */
  copyOwn(skill: OwnSkill, target: string): Promise<string>;
  copyExternal(skill: ExternalSkillRecord, target: string, name: string): Promise<string>;
  /** Folders that the agent reads by itself, beside its own one. */
  readsItself: string[];
  log: Pick<Logger, "warn">;
};

/** Without their case: some disks take "Notes" and "notes" for one. */
const keyOf = (name: string) => name.toLowerCase();

/**
 * Brings one of a workspace's skill folders up to date, and tells whether it had to. What the creator or
 * an agent put there stays. It may be killed at any point: the next time puts right what is left.
 */
export async function writeSkills(
  workspace: string,
  dir: string,
  chosen: ChosenSkills,
  writers: SkillWriters,
): Promise<boolean> {
  const folder = await plainPath(workspace, dir);
  const entries: string[] = [];
  for (const name of await namesIn(folder)) {
    if (name.startsWith(SKILLS_STAGE_PREFIX)) await removeEntrySafe(join(folder, name));
    else entries.push(name);
  }
  const before = await readManifest(folder);
  const held = before ? heldNames(before) : [];
  if (before?.signature === chosen.signature && (await allStand(folder, held))) return false;

  const unrecorded: string[] = [];
  for (const name of entries) {
    const isKnown = !held.includes(name) && chosen.available.includes(name);
    if (isKnown && (await stamped(folder, name))) unrecorded.push(name);
  }
  const ours = new Set([...held, ...unrecorded]);
  const foreign = entries.filter(
    (name) =>
      !name.startsWith(".") &&
      !ours.has(name) &&
      !isTavrenSkill(name) &&
      !chosen.packages.includes(name),
  );
  const packages = await withoutForeign(folder, chosen.packages, foreign);

  const stage = join(folder, SKILLS_STAGE_PREFIX + process.pid);
  try {
    await mkdir(stage);
    if (packages.length > 0) await writers.writePackages(stage, packages);
    const next: SkillsManifest = {
      tavren: await standing(stage, packages),
      creator: new Map(),
      external: new Map(),
      itsOwn: new Map(),
    };
    const taken = new Set([...foreign, ...packages].map(keyOf));
    const isWhole = [
      await stageOwn({ stage, taken, next }, chosen.own, writers),
      await stageExternal({ stage, taken, next }, chosen.external, writers),
    ].every(Boolean);

    // Until the end it names every folder that may have to be cleaned up.
    await writeManifest(folder, stage, {
      tavren: [...new Set([...(before?.tavren ?? []), ...unrecorded, ...next.tavren])],
      creator: new Map([...(before?.creator ?? []), ...next.creator]),
      external: new Map([...(before?.external ?? []), ...next.external]),
      itsOwn: next.itsOwn,
    });
    const names = heldNames(next);
    const gone = [...ours].filter((name) => !names.includes(name));
    await sideBySide(gone, FOLDERS_AT_ONCE, (name) => removeEntrySafe(join(folder, name)));
    await sideBySide(names, FOLDERS_AT_ONCE, async (name) => {
      const place = join(folder, name);
      // An agent may be reading there: aside is quicker than gone.
      await move(place, join(stage, `.old-${name}`)).catch(() => removeEntrySafe(place));
      await move(join(stage, name), place);
    });
    await writeManifest(folder, stage, {
      ...next,
      ...(isWhole && { signature: chosen.signature }),
    });
  } finally {
    await removeEntrySafe(stage);
  }
  return true;
}

type Staging = { stage: string; taken: Set<string>; next: SkillsManifest };

/** Tells whether the disk took all of them. Then nothing has to be tried again. */
async function stageOwn(
  { stage, taken, next }: Staging,
  skills: OwnSkill[],
  { copyOwn, readsItself, log }: SkillWriters,
): Promise<boolean> {
  const readAnyway = await realEntries(readsItself);
  const probe = join(stage, ".probe");
  let isWhole = true;
  for (const skill of skills) {
    const { id, name, path } = skill;
    if (readAnyway.has(path)) {
      next.itsOwn.set(id, { name, path });
      continue;
    }
    try {
      const own = await copyOwn(skill, probe);
      if (taken.has(keyOf(own))) continue;
      await move(join(probe, own), join(stage, own));
      taken.add(keyOf(own));
      next.creator.set(own, id);
    } catch (error) {
      if (isDiskFault(error)) isWhole = false;
      log.warn(`[skills] ${name} was not brought in: ${faultMessage(error)}`);
    } finally {
      await rm(probe, { recursive: true, force: true });
    }
  }
  return isWhole;
}

async function stageExternal(
  { stage, taken, next }: Staging,
  skills: ExternalSkillRecord[],
  { copyExternal, log }: SkillWriters,
): Promise<boolean> {
  let isWhole = true;
  // Who picks a skill of their own gets no other, also where the agent reads it by itself.
  for (const { name } of next.itsOwn.values()) taken.add(keyOf(name));
  for (const skill of skills) {
    const { id, slug } = skill;
    const [, digits = ""] = id.split(":");
    const names = [slug, `ext-${slug}`, `ext-${slug}-${digits.slice(0, 4)}`];
    const free = names.find((name) => !taken.has(keyOf(name)) && !isTavrenSkill(name));
    if (free === undefined || !isSafeName(free)) continue;
    try {
      const own = await copyExternal(skill, stage, free);
      taken.add(keyOf(own));
      next.external.set(own, id);
    } catch (error) {
      if (isDiskFault(error)) isWhole = false;
      log.warn(`[skills] external skill ${slug} was not brought in: ${faultMessage(error)}`);
      await removeEntrySafe(join(stage, free));
    }
  }
  return isWhole;
}

/** Such a fault may be over the next time. */
const isDiskFault = (error: unknown) => (error as NodeJS.ErrnoException).syscall !== undefined;

async function standing(folder: string, names: string[]): Promise<string[]> {
  const stand = await Promise.all(names.map((name) => isRealFolder(join(folder, name))));
  return names.filter((_, at) => stand[at]);
}

const allStand = async (folder: string, names: string[]) =>
  (await standing(folder, names)).length === names.length;

/** A package that would take the place of a folder whose name only differs in its case is left out. */
async function withoutForeign(folder: string, packages: string[], foreign: string[]) {
  const blocked = new Set<string>();
  for (const name of foreign) {
    const alike = packages.find((one) => one === keyOf(name));
    if (alike && (await isOwnName(join(folder, name), alike))) blocked.add(alike);
  }
  return packages.filter((name) => !blocked.has(name));
}

/** Whether a folder can only be one of the site's packages. */
async function stamped(folder: string, name: string): Promise<boolean> {
  if (!(await isRealFolder(join(folder, name)))) return false;
  const stamp = await readText(join(folder, name, "VERSION")).catch(() => null);
  return stamp !== null && PACKAGE_STAMP.test(stamp);
}

async function realEntries(folders: string[]): Promise<Set<string>> {
  const found = new Set<string>();
  for (const folder of folders) {
    for (const name of await readdir(folder).catch(() => [])) {
      const path = await realpath(join(folder, name)).catch(() => null);
      if (path !== null) found.add(path);
    }
  }
  return found;
}
