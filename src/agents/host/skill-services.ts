import type { SkillDelivery } from "../../core/skill-names.ts";
import type { AgentId } from "../runtimes/records.ts";

/** What the host needs of the skills and themes that agents can follow. */

export type InstalledSkill = {
  name: string;
  description: string;
  /** Its "SKILL.md". */
  file: string;
  delivery: SkillDelivery;
  externalId?: string;
  /** One of the product's own. */
  tavren?: true;
};

export type SkillsService = {
  /** Sets out an agent's skills in its working folder. */
  forSession(workspace: string, agentId: AgentId, projectId: string): Promise<unknown>;
  installed(workspace: string, agentId: AgentId, projectId: string): Promise<InstalledSkill[]>;
  refreshWorkspace(
    workspace: string,
    agentId: AgentId,
    projectId: string,
    options: { sync?: boolean },
  ): Promise<unknown>;
  /** Tells an agent that the creator has picked a skill. */
  noteFor(skill: InstalledSkill): string;
};

/** A way to make a theme: a skill by its name, or a file to read. */
export type ThemeMethod = { key: string; skill: string } | { key: string; file: string };

export type PlacedTheme = {
  name: string;
  /** The theme's text lies in there, too. */
  file: string;
  text: string;
  methods: ThemeMethod[];
  /** Where the theme's other files lie. */
  folder?: { dir: string; files: string[] };
  /** What it has its colours for, and those that the creator picked. */
  colours?: { roles: string[]; picked: string[] | null };
};

export type ThemesService = {
  /** Sets out a theme in a working folder, with the colours that the creator picked. */
  place(workspace: string, theme: string, colours: string[] | null): Promise<PlacedTheme>;
  /** Tells an agent about a theme. */
  block(theme: PlacedTheme): string;
};
