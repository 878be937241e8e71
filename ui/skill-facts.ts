/*
 * Turns one skill from outside into a section that a person can read before deciding. Its texts go
 * in through textContent, so markup inside a skill shows as letters and does not run. Short facts
 * and cautions come first, then the flagged excerpts, then the full markdown and its scripts,
 * folded shut.
 */
import type { ExternalSkillApproval } from "../src/core/answers/skills.ts";

const NOTICES: Record<string, string> = {
  upstream_caution: "the place that lists it warns of it",
  credential_access: "it speaks of passwords or keys",
  runs_commands: "it has commands run",
  global_config_mention: "it speaks of your agents' own settings",
  stripped_unsafe_syntax: "unsafe parts were taken out",
  scripts_skipped: "its scripts were left out",
  social_draft: "it was made from a post",
  unverified_source: "nobody has checked it",
};

type Shown = Pick<
  ExternalSkillApproval,
  | "name"
  | "description"
  | "originLabel"
  | "riskLevel"
  | "notices"
  | "strippedFields"
  | "flaggedExcerpts"
  | "skillMarkdown"
  | "scripts"
>;

/** What a creator should know of a skill before they let it in. */
export function skillFacts(skill: Shown): HTMLElement {
  const { name, description, originLabel, riskLevel, notices, strippedFields } = skill;
  const facts = document.createElement("section");
  facts.className = "skill-facts";
  // An empty text adds no paragraph, so the calls below can pass "" when a part has nothing to
  // say.
  const add = (text: string) => {
    if (text) facts.append(Object.assign(document.createElement("p"), { textContent: text }));
  };
  add([name, originLabel].filter(Boolean).join(" · "));
  add(description);
  // A notice that the table lacks appears as its own code instead of being dropped:
  // ["runs_commands", "x"] gives "it has commands run; x".
  const cautions = notices.map((notice) => NOTICES[notice] ?? notice);
  // Without notices the risk level is not shown either.
  add(cautions.length > 0 ? `Risk ${riskLevel}: ${cautions.join("; ")}.` : "");
  add(strippedFields.length > 0 ? `Taken out of its head: ${strippedFields.join(", ")}.` : "");
  for (const excerpt of skill.flaggedExcerpts) add(`Look at this: ${excerpt}`);
  facts.append(folded("What agents read", skill.skillMarkdown));
  for (const { path, content } of skill.scripts) facts.append(folded(path, content));
  return facts;
}

function folded(title: string, text: string): HTMLElement {
  const details = document.createElement("details");
  details.append(
    Object.assign(document.createElement("summary"), { textContent: title }),
    Object.assign(document.createElement("pre"), { textContent: text }),
  );
  return details;
}
