/*
 * Turns the names picked for a message into notes for the agent. The names are split into themes
 * and skills and matched against what is installed in the session's workspace. A theme is placed
 * there and gives one block, which comes first; the skills give a line or note each, joined into
 * one text. Skills from elsewhere are also noted for the session's taint.
 */
import {
  isAccountSkillId,
  isExternalSkillId,
  isThemePackage,
  packageColours,
  packageTheme,
} from "../../core/skill-names.ts";
import type { Logger } from "../../platform/log.ts";
import type { AgentId } from "../runtimes/records.ts";
import type { AgentWorkspaces } from "./agent-workspaces.ts";
import type { InstalledSkill, SkillsService, ThemesService } from "./skill-services.ts";
import type { SkillTaint } from "./skill-taint.ts";

type Needs = {
  workspaces: AgentWorkspaces;
  skills?: SkillsService;
  themes?: ThemesService;
  skillTaint?: SkillTaint;
  log: Pick<Logger, "info">;
};
type Session = {
  cwd: string;
  info: { sessionId: string; agentId: AgentId; projectId: string };
};

/** Tells an agent of the theme and the skills that the creator picked for a message. */
export async function notesOnPicked(
  needs: Needs,
  session: Session,
  names: string[],
): Promise<string[]> {
  // Without picks the workspace isn't even looked at.
  if (names.length === 0) return [];
  const { agentId, projectId } = session.info;
  const installed = await needs.workspaces.installedIn(session.cwd, agentId, projectId);
  // Only one theme can hold, so the last one picked wins and earlier ones are dropped silently.
  const theme = names.findLast(isThemePackage); // it is picked like a skill
  const block = theme && (await pickedTheme(needs, session.cwd, theme, installed));
  const notes = names
    .filter((name) => !isThemePackage(name))
    .map((name) => pickedSkill(needs, session.info.sessionId, name, installed))
    .filter(Boolean);
  return [block ?? "", notes.join("\n")].filter(Boolean);
}

function pickedSkill(
  { skills, skillTaint, log }: Needs,
  sessionId: string,
  name: string,
  installed: InstalledSkill[],
): string {
  const read = (what: string, id: string) =>
    `The creator picked ${what} ${id} for this message: read it with read_skill (id ${id}) and follow it.`;
  const skill = installed.find((one) => one.name === name || one.externalId === name);
  // An installed skill counts as external only by its `externalId`, whatever its name looks like.
  // The form of the name decides only when nothing installed matches.
  const outsideId = skill?.externalId ?? (!skill && isExternalSkillId(name) ? name : null);
  if (outsideId) {
    skillTaint?.noteSkillUsed(sessionId, outsideId);
    return read("the external skill", outsideId);
  }
  if (skill && skills) {
    // The product's own skills leave no mark on the session.
    if (!skill.tavren) skillTaint?.noteSkillUsed(sessionId, skill.name);
    return skills.noteFor(skill);
  }
  if (isAccountSkillId(name)) return read("their saved skill", name);
  log.info(
    `[agent-host] the skill ${name} the creator picked is not in the workspace of ${sessionId}; it is left out`,
  );
  // The empty string is filtered out by the caller, so an unknown skill costs the message nothing
  // but its note.
  return "";
}

async function pickedTheme(
  { themes, log }: Needs,
  workspace: string,
  picked: string,
  installed: InstalledSkill[],
): Promise<string> {
  const name = packageTheme(picked) ?? "";
  if (!themes) {
    // A skill that can't be found is left out, but a theme without its service fails the whole
    // call.
    throw new Error(`the theme ${name} the creator picked cannot be used in this build`);
  }
  const theme = await themes.place(workspace, name, packageColours(picked));
  // A method that names an installed skill gets that skill's file in its place. The others pass
  // unchanged, with a log line if their skill is missing.
  const methods = theme.methods.map((method) => {
    if (!("skill" in method)) return method;
    const skill = installed.find((one) => one.name === method.skill);
    if (skill) return { key: method.key, file: skill.file };
    log.info(
      `[agent-host] the theme ${name} is made the ${method.skill} way, which is not in the workspace ${workspace}`,
    );
    return method;
  });
  return themes.block({ ...theme, methods });
}
