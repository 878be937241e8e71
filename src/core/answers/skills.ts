import type { IPC } from "../ipc-table.ts";

/** A skill that the creator keeps in their account. */
export type AccountSkillListing = {
  id: string;
  name: string;
  description: string;
  source: "account";
  defaultPrompt?: string;
};

/** A folder of the creator's own. */
export type OwnSkillListing = {
  id: string;
  name: string;
  description: string;
  source: "own";
  /** Whether the creator added it, and it wasn't found where their agents look. */
  added: boolean;
  path: string;
};

export type DesktopSkill = AccountSkillListing | OwnSkillListing;

export type SkillAnswers = {
  [IPC.themesList]: string[];
  [IPC.skillsList]: DesktopSkill[];
  [IPC.skillsAdd]: OwnSkillListing | null;
  [IPC.skillsAdopt]: OwnSkillListing;
  [IPC.skillsForget]: void;
};
