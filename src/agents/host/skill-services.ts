import type { AgentId } from "../runtimes/records.ts";

/** What the host needs of the skills and themes that agents can follow. */

export type InstalledSkill = {
  name: string;
  description: string;
  /** Its "SKILL.md". */
  file: string;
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

export type PlacedTheme = {
  name: string;
  methods: ({ key: string; skill: string } | { key: string; file: string })[];
  [more: string]: unknown;
};

export type ThemesService = {
  /** Sets out a theme in a working folder, with the colours that the creator picked. */
  place(workspace: string, theme: string, colours: string[] | null): Promise<PlacedTheme>;
  /** Tells an agent about a theme. */
  block(theme: PlacedTheme): string;
};
