import type { AgentId } from "./answers/agents.ts";

/** What skills and themes are called, and where agents look for them. Pages read this file too. */

export const EXTERNAL_SKILL_ID_RE = /^ext:[0-9a-f]{16}$/;
export const isExternalSkillId = (id: string) => EXTERNAL_SKILL_ID_RE.test(id);
export const isAccountSkillId = (id: string) => /^usk_[0-9a-f]{24}$/.test(id);
export const isOwnSkillId = (id: string) => /^own:[0-9a-f]{16}$/.test(id);

// Packages

/** The package that stages made as code build on. */
export const BASE_PACKAGE = "code-stage";

/** Every agent session gets these. */
export const SESSION_PACKAGES: readonly string[] = [
  BASE_PACKAGE,
  "directing",
  "talking-head",
  "montage",
  "scriptwriting",
  "table",
  "cover-design",
  "image-gen",
  "video-gen",
  "voice",
  "music",
  "audio-processing",
  "web-browser",
  "speech-editing",
  "video-analysis",
  "motion-graphics",
  "multicam",
  "effects",
  "video-translation",
  "product-help",
  "long-to-short",
  "viral-clone",
  "find-skills",
  "create-skill",
  "browser-automation",
  "social-publish",
  "screen-recording-demo",
];
export const CREATE_FROM_CONVERSATION = "create-skill-from-conversation";

/** Every package that can be read. */
export const TAVREN_PACKAGES: readonly string[] = [...SESSION_PACKAGES, CREATE_FROM_CONVERSATION];

/** Abilities that were packages once: each is a reference page of another one now. */
export const FOLDED_ABILITIES: ReadonlyMap<string, string> = new Map([
  ["transcription", "speech-editing"],
  ["replace-background", "effects"],
  ["lipsync", "voice"],
  ["voice-isolation", "audio-processing"],
]);
export const RETIRED_TAVREN_PACKAGES: readonly string[] = [...FOLDED_ABILITIES.keys()];

export const TAVREN_SUPPORT: readonly string[] = [...TAVREN_PACKAGES, ...RETIRED_TAVREN_PACKAGES];

/** Whether a name belongs to the maker's packages, so that no other skill may have it. */
export function isTavrenSkill(name: string): boolean {
  return /^creative-[a-z0-9-]+$/.test(name) || TAVREN_SUPPORT.includes(name);
}

// Themes

export const THEME_PREFIX = "creative-style-";

export const themePackage = (theme: string) => THEME_PREFIX + theme;

/** The theme of a package; null for a package of any other kind. Picked colours may stand behind it. */
export function packageTheme(name: string): string | null {
  if (!name.startsWith(THEME_PREFIX)) return null;
  return name.slice(THEME_PREFIX.length).split("~", 1)[0] || null;
}

export const isThemePackage = (name: string) => packageTheme(name) !== null;

/** The colours that the creator picked with a theme, as in "creative-style-noir~101010.ff0044". */
export function packageColours(name: string): string[] | null {
  const [, colours] = /~([0-9a-f]{6}(?:\.[0-9a-f]{6}){1,5})$/i.exec(name) ?? [];
  if (colours === undefined || !isThemePackage(name)) return null;
  return colours.split(".").map((colour) => `#${colour.toLowerCase()}`);
}

// Where agents look

/** How an agent is told to follow a skill that it has. */
export type SkillDelivery = "skill-tool" | "skill-mention" | "skill-file";

const CLAUDE = { dir: ".claude/skills", delivery: "skill-tool" } as const;
const OPEN_DIR = ".agents/skills";
const SURFACES: Partial<Record<AgentId, { dir: string; delivery: SkillDelivery }>> = {
  codex: { dir: OPEN_DIR, delivery: "skill-mention" },
  workbuddy: { dir: ".codebuddy/skills", delivery: "skill-file" },
  gemini: { dir: OPEN_DIR, delivery: "skill-file" },
  antigravity: { dir: OPEN_DIR, delivery: "skill-file" },
};

/** The folders of a workspace in which agents find their skills. */
export const NATIVE_SKILL_DIRS: readonly string[] = [CLAUDE.dir, OPEN_DIR, ".codebuddy/skills"];

export function skillSurface(agentId: AgentId): { dir: string; delivery: SkillDelivery } {
  return SURFACES[agentId] ?? CLAUDE;
}
