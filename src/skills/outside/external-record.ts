/*
 * Describes what is stored of a skill from outside and derives from it what others need: a stable
 * id, a folder name, whether a project may see it, whether it can be updated, and what the desktop
 * pages show. INSPECTED holds the part that is known from inspection alone, and the record adds
 * what is decided and noted at installation. The functions keep no state and read nothing but
 * their arguments, so the same record gives the same answers.
 */
import { createHash } from "node:crypto";
import { z } from "zod";
import type { ExternalSkillListing } from "../../core/answers/skills.ts";
import { EXTERNAL_SKILL_ID_RE } from "../../core/skill-names.ts";
import { HOSTS } from "./source-hosts.ts";

/** What is known of a skill from when it was inspected. */
export const INSPECTED = {
  slug: z.string().regex(/^[a-z0-9-]{1,64}$/),
  originalName: z.string(),
  name: z.string(),
  description: z.string(),
  sourceType: z.enum([
    "github",
    "skills-sh",
    "gist",
    "clawhub",
    "archive",
    "well-known",
    "social-draft",
    "authored",
  ]),
  canonicalUrl: z.string().nullable(),
  discoveredVia: z.string().optional(),
  repo: z.string().nullable(),
  subpath: z.string().nullable(),
  ref: z.string().nullable(),
  commitSha: z.string().nullable(),
  contentSha256: z.string(),
  trustTier: z.enum([
    "registry-audited",
    "open-source",
    "archive-import",
    "social-draft",
    "user-authored",
  ]),
  invocationPolicy: z.enum(["explicit", "auto"]),
  riskLevel: z.enum(["low", "medium", "high"]),
  notices: z.array(z.string()),
  strippedFields: z.array(z.string()),
  omittedScripts: z.array(z.object({ path: z.string(), bytes: z.number() })),
  upstreamAudit: z.object({
    provider: z.string(),
    checkedAt: z.string(),
    verdict: z.enum(["pass", "warn", "fail", "unknown"]),
    clawhubSuspicious: z.boolean().optional(),
    auditUrl: z.string().optional(),
  }),
};

/** An installed skill that came from outside, or that an agent wrote with the creator. */
export const ExternalSkillRecord = z.object({
  id: z.string().regex(EXTERNAL_SKILL_ID_RE),
  dirName: z.string(),
  ...INSPECTED,
  scriptPolicy: z.enum(["instructions-only", "with-scripts"]),
  scope: z.enum(["project", "app"]),
  /** Sorted; empty when it is for all projects. */
  projectIds: z.array(z.string()),
  installedAt: z.string(),
  updatedAt: z.string(),
});
export type ExternalSkillRecord = z.infer<typeof ExternalSkillRecord>;
export type SourceType = ExternalSkillRecord["sourceType"];

/**
 * The id becomes a folder name, so one that does not fit the pattern throws first. The colon is
 * replaced by an underscore: ext:0123456789abcdef becomes ext_0123456789abcdef.
 */
export function externalSkillDirName(id: string): string {
  if (!EXTERNAL_SKILL_ID_RE.test(id)) throw new Error(`invalid external skill id: ${id}`);
  return id.replace(":", "_");
}

/**
 * The token counts only for an authored skill that has neither a repository nor an address.
 */
type Identified = Pick<
  ExternalSkillRecord,
  "slug" | "repo" | "subpath" | "canonicalUrl" | "sourceType" | "contentSha256"
> & { token: string };

/** One folder of a repository is one skill, however it was found. */
export function computeStableId(skill: Identified): string {
  const { slug, repo, subpath, canonicalUrl, sourceType, contentSha256, token } = skill;
  // Two authored skills with one slug stay apart by their tokens, while a draft with the same slug
  // and the same content gets the same id again.
  const ownKey =
    sourceType === "authored" ? `authored:${slug}:${token}` : `draft:${slug}:${contentSha256}`;
  // The slug is part of the key because one address can offer several skills.
  const webKey = canonicalUrl ? `url:${canonicalUrl}#${slug}` : ownKey;
  // A repository goes before an address. The key is in lower case, so Ann/Looks with skills/Grain
  // and ann/looks with skills/grain are one skill, github:ann/looks#skills/grain. Without a
  // subpath the slug takes its place.
  const key = repo ? `github:${`${repo}#${subpath ?? slug}`.toLowerCase()}` : webKey;
  // Sixteen hex digits of the hash are kept. Whoever changes how a key is put together gives the
  // same skills other ids, which then no longer match the installed records.
  return `ext:${createHash("sha256").update(key).digest("hex").slice(0, 16)}`;
}

/** Without a project only what is for all of them. */
export function isAccessibleInProject(
  { scope, projectIds }: Pick<ExternalSkillRecord, "scope" | "projectIds">,
  projectId?: string,
): boolean {
  // For the app scope the list of projects is not looked at. An empty project id counts as none.
  return scope === "app" || (!!projectId && projectIds.includes(projectId));
}

/** Nothing can be fetched again of what was made here. */
export const isUpdatable = ({ sourceType, repo, canonicalUrl }: ExternalSkillRecord) =>
  !["social-draft", "authored"].includes(sourceType) && !!(repo || canonicalUrl);

/**
 * Pages get no kind of its own for a gist; the other types go through as they are.
 */
export const sourceKindFromType = (type: SourceType) => (type === "gist" ? "github" : type);

/** Where a skill comes from, in a few words; none for one of the creator's own. */
export function originLabelFor(skill: {
  sourceType: string;
  repo: string | null;
  canonicalUrl: string | null;
}): string {
  const { sourceType, repo, canonicalUrl } = skill;
  if (sourceType === "authored") return "";
  if (sourceType === "social-draft") return "social-draft";
  if (repo) {
    return sourceType === "skills-sh" ? `${HOSTS.skillsSh} · ${repo}` : `${HOSTS.github}/${repo}`;
  }
  // URL.parse gives null for an address it can't read instead of throwing, and some addresses have
  // no host. In both cases the source type is the label.
  return URL.parse(canonicalUrl ?? "")?.hostname || sourceType;
}

export function toDesktopSkill(skill: ExternalSkillRecord): ExternalSkillListing {
  const { id, name, description, slug, canonicalUrl, scope, projectIds, scriptPolicy } = skill;
  const { invocationPolicy, riskLevel, notices, omittedScripts, installedAt, updatedAt } = skill;
  // The list names the scripts that were left out. With scripts allowed the count is at least 1,
  // even when the list is empty; with instructions only it is the length of the list, so two
  // omitted scripts count as 2.
  const omitted = omittedScripts.length;
  return {
    id,
    name,
    description,
    source: "external",
    slug,
    external: {
      sourceKind: sourceKindFromType(skill.sourceType),
      originLabel: originLabelFor(skill),
      ...(canonicalUrl && { sourceUrl: canonicalUrl }),
      scope,
      ...(scope === "project" && { projectIds }),
      scriptPolicy,
      invocationPolicy,
      riskLevel,
      notices,
      scriptCount: scriptPolicy === "with-scripts" ? Math.max(1, omitted) : omitted,
      updatable: isUpdatable(skill),
      installedAt,
      updatedAt,
    },
  };
}
