import type { InvocationPolicy } from "../../core/answers/skills.ts";
import { isTavrenSkill } from "../../core/skill-names.ts";
import { cleanSingleLine } from "./clean-characters.ts";
import { BOUNDARY_TAG_RE } from "./clean-text.ts";
import { OWN_METADATA, parseStrictFrontmatter, storedMetadata } from "./front-matter.ts";

const MAX_SLUG = 64;
const NAMELESS = "external-skill";
const SHORTEST_DESCRIPTION = 8;

type SkillHead = {
  name: string;
  description: string;
  license?: string;
  compatibility?: string;
  metadata: Map<string, string>;
  invocationPolicy: InvocationPolicy;
};

/** A skill's name as the name of its folder. */
export function slugifyName(raw: string): string {
  const slug = raw
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-/, "")
    .slice(0, MAX_SLUG)
    .replace(/-$/, "");
  return slug === "" || slug === "auto" ? NAMELESS : slug;
}

export function safeExternalSlug(rawName: string): { slug: string; originalName: string } {
  const originalName = rawName.trim() || NAMELESS;
  const slug = slugifyName(originalName);
  const free = isTavrenSkill(slug) ? `ext-${slug}`.slice(0, MAX_SLUG).replace(/-$/, "") : slug;
  return { slug: free, originalName };
}

/** The first paragraph that says something. */
export function defaultDescriptionFromBody(body: string, fallbackName: string): string {
  let paragraph: string[] = [];
  for (const line of [...body.split("\n"), ""]) {
    if (line.trim()) {
      paragraph.push(line);
      continue;
    }
    const text = paragraph.join("\n").trim();
    paragraph = [];
    if (!text || text.startsWith("#") || text.startsWith("```")) continue;
    const description = cleanSingleLine(text, 300);
    if (description.length >= SHORTEST_DESCRIPTION) return description;
  }
  return cleanSingleLine(fallbackName, 120) || "External skill";
}

/** In quotes nothing that a stranger wrote can act as more than a text. */
export const serializeYamlString = (value: string) => JSON.stringify(value);

/**
 * A value as agent programs take it. For some the head ends at three hyphens, wherever they stand, and
 * half a character makes them pass over all of it. Others read it as it is, with the frames' tags.
 */
const headValue = (value: string) =>
  serializeYamlString(value.toWellFormed())
    .replaceAll("---", "--\\u002d")
    .replace(BOUNDARY_TAG_RE, "\\u003c");

export function buildSanitizedSkillMarkdown(head: SkillHead & { body: string }): string {
  const { name, description, license, compatibility, metadata, invocationPolicy, body } = head;
  const line = (key: string, value: string) => `${key}: ${headValue(value)}`;
  const entries = [...metadata].sort(([a], [b]) => (a < b ? -1 : 1));
  return [
    "---",
    line("name", name),
    line("description", description),
    ...(license ? [line("license", license)] : []),
    ...(compatibility ? [line("compatibility", compatibility)] : []),
    ...(invocationPolicy === "explicit" ? ["disable-model-invocation: true"] : []),
    ...(entries.length > 0 ? ["metadata:"] : []),
    ...entries.map(([key, value]) => `  ${line(key, value)}`),
    "---",
    "",
    body.trim(),
    "",
  ].join("\n");
}

export const generateOpenAiYaml = (policy: InvocationPolicy) =>
  `policy:\n  allow_implicit_invocation: ${policy === "auto"}\n`;

/** What a stored skill says of itself, to be written again. */
function readHead(text: string, nameless: string) {
  const { fields, metadata, body } = parseStrictFrontmatter(text);
  const field = (key: string, most: number) => cleanSingleLine(fields.get(key) ?? "", most);
  const isExplicit = fields.get("disable-model-invocation")?.toLowerCase() === "true";
  return {
    name: fields.has("name") ? field("name", MAX_SLUG) : nameless,
    description: field("description", 1024),
    license: field("license", 128),
    compatibility: field("compatibility", 300),
    invocationPolicy: isExplicit ? ("explicit" as const) : ("auto" as const),
    metadata,
    body,
  };
}

/** The two texts of an installed skill that say whether a model may take it up by itself. */
export function rewriteInvocationPolicy(skillMd: string, invocationPolicy: InvocationPolicy) {
  const head = readHead(skillMd, NAMELESS);
  const metadata = storedMetadata(skillMd);
  return {
    skillMd: buildSanitizedSkillMarkdown({ ...head, metadata, invocationPolicy }),
    openAiYaml: generateOpenAiYaml(invocationPolicy),
  };
}

/** A SKILL.md to hand on, without what the studio has noted in it. */
export function stripTavrenMetadataForExport(skillMd: string): string {
  const head = readHead(skillMd, "skill");
  const foreign = [...head.metadata].filter(([key]) => !key.startsWith(OWN_METADATA));
  return buildSanitizedSkillMarkdown({ ...head, metadata: new Map(foreign) });
}

type ForModel = {
  id: string;
  name: string;
  description: string;
  sourceLabel?: string;
  references?: string[];
  markdown: string;
};

/** JSON in which no text can close the frame around it. */
export const promptJson = (value: unknown) =>
  JSON.stringify(value)
    .replaceAll("<", "\\u003c")
    .replaceAll(">", "\\u003e")
    .replaceAll("&", "\\u0026");

/** An outside skill as a model is handed it: as somebody's words, and not as the studio's. */
export function wrapExternalSkillForModel(skill: ForModel): string {
  const { id, name, description, sourceLabel, references = [], markdown } = skill;
  const shown = {
    id,
    name,
    description,
    ...(sourceLabel && { source: sourceLabel }),
    ...(references.length > 0 && { references }),
    markdown,
  };
  return `<external_skill_data>\n${promptJson(shown)}\n</external_skill_data>`;
}
