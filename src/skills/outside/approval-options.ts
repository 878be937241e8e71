import type { ApprovalOption } from "../../core/answers/agents.ts";
import type { ScriptPolicy, SkillScope } from "../../core/answers/skills.ts";

/** What the creator decided on the card of an outside skill. */
export type ExternalApprovalDecision =
  | { decision: "reject" }
  | { decision: "promote"; scope: "app" }
  | { decision: "allow"; scope: SkillScope; scriptPolicy: ScriptPolicy };

const KEEP = "allow:app:keep";
const ALLOW = /^allow:(project|app):(instructions-only|with-scripts)$/;

export const buildExternalApprovalOptionId = (scope: SkillScope, scriptPolicy: ScriptPolicy) =>
  `allow:${scope}:${scriptPolicy}`;

/** Null for what is no option of such a card. No option at all is a refusal. */
export function parseExternalApprovalOptionId(id?: string | null): ExternalApprovalDecision | null {
  if (!id || id === "reject") return { decision: "reject" };
  if (id === KEEP) return { decision: "promote", scope: "app" };
  const [, scope, scriptPolicy] = ALLOW.exec(id) ?? [];
  if (!scope) return null;
  return {
    decision: "allow",
    scope: scope as SkillScope,
    scriptPolicy: scriptPolicy as ScriptPolicy,
  };
}

/** For a skill that is to be installed or brought up to date. */
export function buildOptionsForInstallOrUpdate(canIncludeScripts: boolean): ApprovalOption[] {
  const allow = (scope: SkillScope, scriptPolicy: ScriptPolicy): ApprovalOption => {
    const where = scope === "project" ? "This project" : "Tavren library";
    const what = scriptPolicy === "with-scripts" ? "with scripts" : "instructions only";
    const id = buildExternalApprovalOptionId(scope, scriptPolicy);
    return { id, label: `${where} (${what})`, kind: "allow_once" };
  };
  return [
    allow("project", "instructions-only"),
    allow("app", "instructions-only"),
    ...(canIncludeScripts ? [allow("project", "with-scripts"), allow("app", "with-scripts")] : []),
    { id: "reject", label: "Do not load", kind: "reject_once" },
  ];
}

/** For a project's skill that is to be there for all projects. */
export const PROMOTE_OPTIONS: ApprovalOption[] = [
  { id: KEEP, label: "Save to Tavren library", kind: "allow_once" },
  { id: "reject", label: "Keep in this project only", kind: "reject_once" },
];
