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

export type SkillScope = "project" | "app";
export type ScriptPolicy = "instructions-only" | "with-scripts";
/** Whether agents may take a skill up by themselves, or only when it is asked for. */
export type InvocationPolicy = "auto" | "explicit";
export type SkillRisk = "low" | "medium" | "high";

/** A skill that came from outside, and is installed. */
export type ExternalSkillListing = {
  id: string;
  name: string;
  description: string;
  source: "external";
  slug: string;
  external: {
    sourceKind: string;
    originLabel: string;
    sourceUrl?: string;
    scope: SkillScope;
    /** For which projects, where it isn't for all. */
    projectIds?: string[];
    scriptPolicy: ScriptPolicy;
    invocationPolicy: InvocationPolicy;
    riskLevel: SkillRisk;
    notices: string[];
    scriptCount: number;
    updatable: boolean;
    installedAt: string;
    updatedAt: string;
  };
};

export type DesktopSkill = AccountSkillListing | OwnSkillListing | ExternalSkillListing;

export type SkillScript = { path: string; bytes: number; content: string; notices: string[] };

/** An inspected skill as it would be installed. */
export type QuarantinePreview = {
  slug: string;
  name: string;
  description: string;
  sourceType: string;
  sourceKind: string;
  originLabel: string;
  canonicalUrl?: string;
  repo?: string;
  subpath?: string;
  commitSha?: string;
  contentSha256: string;
  trustTier: string;
  scriptPolicy: ScriptPolicy;
  invocationPolicy: InvocationPolicy;
  fileCount: number;
  totalBytes: number;
  files: string[];
  references: string[];
  scripts: SkillScript[];
  scriptCount: number;
  canIncludeScripts: boolean;
  /** What was taken out of its head. */
  strippedFields: string[];
  riskLevel: SkillRisk;
  notices: string[];
  flaggedExcerpts: string[];
  upstreamAudit: object;
  skillMarkdown: string;
};

/** It may be installed by its token until it expires. */
export type SkillReady = {
  kind: "skill_ready";
  token: string;
  expiresAt: number;
  preview: QuarantinePreview;
};

/** What there is at a source that was named as a skill. */
export type InspectAnswer =
  | SkillReady
  | {
      kind: "skill_collection";
      source: string;
      canonicalUrl: string;
      skills: { slug: string; name: string; description: string; subpath: string }[];
    }
  | {
      kind: "social_content";
      url: string;
      title: string;
      text: string;
      textTruncated: boolean;
      extractedLinks: { url: string; kind: string; label?: string }[];
      loginWall: boolean;
    }
  | { kind: "blocked"; reasonCode: string; sourceLabel?: string; details: string };

/** What the creator sees of a skill before they let it in. */
export type ExternalSkillApproval = {
  mode: "install" | "update" | "promote";
  /** Of the skill that it changes. */
  id?: string;
  name: string;
  slug: string;
  description: string;
  sourceKind: string;
  originLabel: string;
  sourceUrl?: string;
  defaultScope: SkillScope;
  invocationPolicy: InvocationPolicy;
  riskLevel: SkillRisk;
  notices: string[];
  flaggedExcerpts: string[];
  skillMarkdown: string;
  scripts: SkillScript[];
  scriptCount: number;
  canIncludeScripts: boolean;
  strippedFields: string[];
};

export type SkillUpdate =
  { upToDate: true } | { upToDate: false; inspect: SkillReady; approval: ExternalSkillApproval };

export type SavedSkill = { canceled: true } | { canceled: false; path: string; fileName: string };

export type SkillAnswers = {
  [IPC.themesList]: string[];
  [IPC.skillsList]: DesktopSkill[];
  [IPC.skillsAdd]: OwnSkillListing | null;
  [IPC.skillsAdopt]: OwnSkillListing;
  [IPC.skillsForget]: void;
  [IPC.skillsPickExternalArchive]: { path: string } | null;
  [IPC.skillsInspectExternal]: InspectAnswer;
  [IPC.skillsInstallExternal]: ExternalSkillListing;
  [IPC.skillsCheckExternalUpdate]: SkillUpdate;
  [IPC.skillsSetExternalInvocation]: ExternalSkillListing;
  [IPC.skillsRemoveExternal]: void;
  [IPC.skillsExportExternal]:
    | { canceled: true }
    | { canceled: false; path: string; fileName: string };
};
