const MAX_FIELD_LENGTH = 1000;
const BLOCK = /^---\r?\n(?:([\s\S]*?)\r?\n)??---(?:\r?\n|$)/;
const FIELD = /^(name|description|default_prompt):(.*)$/;
/** Announces that the value stands on the indented lines below. */
const FOLDED = /^[>|][+-]?$/;
const QUOTED = /^(["'])(.*)\1$/;

const NO_FIELDS = { name: "", description: "", defaultPrompt: "" };

export const withoutMark = (text: string) => text.replace(/^\uFEFF/, "");

/** Takes a text apart: what stands between the lines "---" at its head, or null, and what follows. */
export function splitFrontmatter(raw: string): { block: string | null; body: string } {
  const text = withoutMark(raw);
  const [whole, block = ""] = BLOCK.exec(text) ?? [];
  if (whole === undefined) return { block: null, body: text.trim() };
  return { block, body: text.slice(whole.length).trim() };
}

/** What a skill's text says of itself before it begins. */
export function parseSkillFrontmatter(raw: string) {
  const { block, body } = splitFrontmatter(raw);
  if (block === null) {
    const hasFrontmatter = /^---\r?\n/.test(withoutMark(raw));
    return { hasFrontmatter, closed: false, ...NO_FIELDS, body: hasFrontmatter ? "" : body };
  }
  const { name = "", description = "", default_prompt: defaultPrompt = "" } = fieldsOf(block);
  return { hasFrontmatter: true, closed: true, name, description, defaultPrompt, body };
}

export function frontmatter(text: string): { name: string; description: string } {
  const { name, description } = parseSkillFrontmatter(text);
  return { name, description };
}

function fieldsOf(block: string): Record<string, string> {
  const fields: Record<string, string> = {};
  const lines = block.split(/\r?\n/);
  for (const [at, line] of lines.entries()) {
    const [, key, rest = ""] = FIELD.exec(line) ?? [];
    if (key) fields[key] = valueOf(rest.trim(), lines.slice(at + 1)).slice(0, MAX_FIELD_LENGTH);
  }
  return fields;
}

function valueOf(value: string, below: string[]): string {
  if (!FOLDED.test(value)) return QUOTED.exec(value)?.[2] ?? value;
  return indentedHead(below).join(" ");
}

/** The indented lines that come first, without their indentation. */
export function indentedHead(lines: string[]): string[] {
  const end = lines.findIndex((line) => !/^\s+\S/.test(line));
  return lines.slice(0, end === -1 ? undefined : end).map((line) => line.trim());
}
