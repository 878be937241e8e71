/*
 * Finds which skills an agent has in a workspace, words the note that points it to a picked one,
 * and lists those in the creator's folder that Codex should skip. What readInstalled returns
 * carries the file, the way of delivery and any external id, and pickedSkillNote builds its
 * sentence from just these.
 */
import { readdir, realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import type { InstalledSkill } from "../agents/host/skill-services.ts";
import type { AgentId } from "../core/answers/agents.ts";
import { skillSurface } from "../core/skill-names.ts";
import { namesIn, readText } from "../platform/files/read-files.ts";
import { frontmatter } from "./front-matter.ts";
import { isRealFolder, realDirAt } from "./plain-path.ts";
import { SKILL_FILE } from "./skill-folder.ts";
import { isSafeName, readManifest } from "./skills-manifest.ts";

/** The skills that an agent finds in a workspace, and those that it reads by itself. */
export async function readInstalled(
  workspace: string,
  agentId: AgentId,
): Promise<InstalledSkill[]> {
  const { dir, delivery } = skillSurface(agentId);
  const folder = await realDirAt(workspace, dir);
  if (!folder) return [];
  const manifest = await readManifest(folder);
  // Keyed by name, and the first entry stays. The agent's skill folder is walked before the
  // manifest's itsOwn entries, so on a shared name the folder's skill wins.
  const found = new Map<string, InstalledSkill>();

  async function describe(name: string, path: string) {
    const file = join(path, SKILL_FILE);
    const text = await readText(file).catch(() => null);
    // A folder without a readable skill file is passed over and doesn't block a later entry of the
    // same name.
    if (text === null || found.has(name)) return;
    const externalId = manifest?.external.get(name);
    found.set(name, {
      name,
      file,
      delivery,
      description: frontmatter(text).description,
      ...(manifest?.tavren.includes(name) && { tavren: true as const }),
      ...(externalId && { externalId }),
    });
  }

  // Sorting keeps the result independent of the order in which the file system lists names. The
  // calls are awaited one by one, which also keeps the order of the map.
  for (const name of (await namesIn(folder)).filter(isSafeName).sort()) {
    const path = join(folder, name);
    if (await isRealFolder(path)) await describe(name, path);
  }
  for (const { name, path } of manifest?.itsOwn.values() ?? []) {
    if (isSafeName(name)) await describe(name, path);
  }
  return [...found.values()];
}

/** Tells an agent that the creator has picked a skill for a message. */
export function pickedSkillNote({ name, file, delivery, externalId }: InstalledSkill): string {
  const folder = "(its relative paths are from its folder)";
  // The external id is tested before the delivery: such a skill is read by id through read_skill,
  // however the agent gets its other skills.
  if (externalId) {
    return `The creator picked the external skill ${name} (${externalId}) for this message: read it with read_skill (id ${externalId}) and follow it.`;
  }
  switch (delivery) {
    case "skill-tool":
      return `The creator picked the skill ${name} for this message: load it with the Skill tool and follow it.`;
    case "skill-mention":
      // The first dollar sign is literal: a skill named cuts is written as [$cuts], followed by
      // its file in parentheses.
      return `The creator picked [$${name}](${file}) for this message: follow it, and read that file first if its instructions are not shown ${folder}.`;
    case "skill-file":
      return `The creator picked the skill ${name} for this message: read ${file} and follow it ${folder}.`;
  }
}

/**
 * The skills in the creator's own folder that Codex is to pass over: it reads that folder by itself.
 * Those that were `added` by hand stay.
 */
export async function skillsCodexHides(home: string, added: string[]): Promise<string[]> {
  // Both sides are compared by real path, so a link and its target count as the same folder. A
  // path that can't be resolved stands for itself.
  const real = (path: string) => realpath(path).catch(() => path);
  const kept = new Set(await Promise.all(added.map(real)));
  const hidden: string[] = [];
  for (const name of await readdir(home).catch(() => [])) {
    if (name.startsWith(".")) continue;
    const file = join(home, name, SKILL_FILE);
    // stat follows links, so a skill reached through a link is found too.
    const found = await stat(file).catch(() => null);
    // The comparison uses the skill's folder, so added must hold folders, while the result holds
    // the skill files inside them.
    if (found?.isFile() && !kept.has(await real(join(home, name)))) hidden.push(file);
  }
  return hidden;
}
