/*
 * Builds the card on which the creator decides about an outside skill, together with the answers
 * it offers. A staged skill gets its card from what its inspection recorded, an installed one from
 * its record and its package files. Both share the fields copied by commonOf, and differ in how
 * scripts are found and whether they may be allowed.
 */
import type { ApprovalOption } from "../../core/answers/agents.ts";
import type { ExternalSkillApproval, SkillScope } from "../../core/answers/skills.ts";
import { buildOptionsForInstallOrUpdate, PROMOTE_OPTIONS } from "./approval-options.ts";
import { type ExternalSkillRecord, originLabelFor, sourceKindFromType } from "./external-record.ts";
import { looksLikeScript, type PackageFiles } from "./package-files.ts";
import type { QuarantineMeta } from "./quarantine.ts";

/** What the creator is shown of a skill, and what they can answer. */
export type SkillCard = { approval: ExternalSkillApproval; options: ApprovalOption[] };

/**
 * Needs all three: the inspection permits scripts, there are some, and the skill is no social
 * draft.
 */
export const mayIncludeScripts = ({ canIncludeScripts, scripts, sourceType }: QuarantineMeta) =>
  canIncludeScripts && scripts.length > 0 && sourceType !== "social-draft";

type Common = Pick<
  ExternalSkillApproval,
  "name" | "slug" | "description" | "invocationPolicy" | "riskLevel" | "notices" | "strippedFields"
>;

function commonOf(skill: Common & Pick<QuarantineMeta, "sourceType" | "canonicalUrl">) {
  const { name, slug, description, invocationPolicy, riskLevel, notices, strippedFields } = skill;
  const { sourceType, canonicalUrl } = skill;
  return {
    name,
    slug,
    description,
    sourceKind: sourceKindFromType(sourceType),
    ...(canonicalUrl && { sourceUrl: canonicalUrl }),
    invocationPolicy,
    riskLevel,
    notices,
    strippedFields,
  };
}

/** For an inspected skill. */
export function cardForStaged(
  meta: QuarantineMeta,
  skillMarkdown: string,
  proposed: { mode?: "install" | "update"; scope?: SkillScope },
): SkillCard {
  const { existingId, sourceType, originLabel, flaggedExcerpts, scripts, omittedScripts } = meta;
  // One value governs the scripts shown, the flag on the card and the options with scripts, so the
  // card can't offer what it doesn't show.
  const canIncludeScripts = mayIncludeScripts(meta);
  // A proposed mode or scope goes before the recorded one, and the scope ends at project if
  // neither is set. scriptCount comes from the omitted scripts, so with three of them and scripts
  // not allowed the list is empty while the count is 3.
  return {
    approval: {
      mode: proposed.mode ?? meta.mode,
      ...(existingId && { id: existingId }),
      ...commonOf(meta),
      originLabel: sourceType === "authored" ? "" : originLabel,
      defaultScope: proposed.scope ?? meta.defaultScope ?? "project",
      flaggedExcerpts,
      skillMarkdown,
      scripts: canIncludeScripts ? scripts : [],
      scriptCount: omittedScripts.length,
      canIncludeScripts,
    },
    options: buildOptionsForInstallOrUpdate(canIncludeScripts),
  };
}

/** For an installed skill that is to be there for all projects. */
export function cardForPromotion(skill: ExternalSkillRecord, files: PackageFiles): SkillCard {
  const texts = [...files].map(([path, bytes]) => ({
    path,
    bytes,
    text: String(Buffer.from(bytes)),
  }));
  // These are the skill's own files and never listed as scripts. They are in lower case because
  // the path is lowered before the lookup.
  const own = new Set(["skill.md", "agents/openai.yaml"]);
  const scripts = texts
    .filter(({ path, text }) => !own.has(path.toLowerCase()) && looksLikeScript(path, text))
    .map(({ path, bytes, text }) => ({ path, bytes: bytes.length, content: text, notices: [] }));
  // The scripts are shown for information: the options only save or refuse. The omitted ones count
  // just when the package holds none, so 3 found and 2 omitted give 3, and 0 found and 2 omitted
  // give 2.
  return {
    approval: {
      mode: "promote",
      id: skill.id,
      ...commonOf(skill),
      originLabel: originLabelFor(skill),
      defaultScope: "app",
      flaggedExcerpts: [],
      skillMarkdown: texts.find(({ path }) => path === "SKILL.md")?.text ?? "",
      scripts,
      scriptCount: scripts.length || skill.omittedScripts.length,
      canIncludeScripts: false,
    },
    options: PROMOTE_OPTIONS,
  };
}
