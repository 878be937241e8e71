/*
 * Reads the few front matter fields of a theme that matter here, and words the block of text that
 * tells an agent about a placed theme. The readers take the raw file and need no full YAML parser:
 * they look for single lines by pattern and pass over what doesn't fit. `themeBlock` works from
 * the finished `PlacedTheme` instead, and joins the lead, the folder and the colours into one
 * paragraph above the theme's own text.
 */
import type { PlacedTheme, ThemeMethod } from "../agents/host/skill-services.ts";
import { indentedHead, splitFrontmatter } from "./front-matter.ts";

/** The ways in which a theme may be made. */
export const METHOD_KEYS = ["timeline", "code"] as const;
const METHOD_PLACE: Record<string, string> = { timeline: "on the timeline", code: "as code" };

const linesOf = (raw: string) => splitFrontmatter(raw).block?.split(/\r?\n/) ?? [];
const withoutQuotes = (word: string) => word.replace(/^["']/, "").replace(/["']$/, "");

/** How a theme says it is made: the name of a skill, or a file of its own, which begins with "./". */
export function themeMethods(raw: string): Map<string, string> {
  const lines = linesOf(raw);
  const start = lines.findIndex((line) => /^methods:\s*$/.test(line));
  // The pattern below starts at a letter, so it relies on `indentedHead` to give the entries under
  // `methods:` without their indentation.
  const found = start === -1 ? [] : indentedHead(lines.slice(start + 1));
  return new Map(
    found.flatMap((line): [string, string][] => {
      // The line `code: './code.md'` gives the key code and, without its quotes, ./code.md. A
      // value with a space in it doesn't match, and the entry is dropped.
      const [, key, word] = /^([a-z]+):\s*(\S+)$/.exec(line) ?? [];
      return key && word ? [[key, withoutQuotes(word)]] : [];
    }),
  );
}

/** What a theme has its colours for. */
export function themeColourRoles(raw: string): string[] {
  // A value of `ground, "light", ,` gives ground and light: quotes go after the trimming, and
  // blank entries are filtered out.
  const [, roles = ""] = /^colours:(.*)$/m.exec(linesOf(raw).join("\n")) ?? [];
  return roles
    .split(",")
    .map((role) => withoutQuotes(role.trim()))
    .filter(Boolean);
}

/** Tells an agent of the theme that the creator picked. */
export function themeBlock(theme: PlacedTheme): string {
  const { name, file, text, methods } = theme;
  return `<active_theme name="${name}" file="${file}">
${themeLead(methods)}${folderLine(theme)}${colourLine(theme)}

${text}
</active_theme>`;
}

function themeLead(methods: ThemeMethod[]): string {
  const lead =
    "The creator chose this theme for the video: the look of everything you make for it, until they choose another.";
  const [only] = methods;
  if (!only) {
    return `${lead} It is the look, not a method; the skills say how to do the work. The file keeps a copy.`;
  }
  if (methods.length === 1) {
    return `${lead} It comes with the way to make it here: ${readMethod(only)} before you start, and follow it. The file keeps a copy of the theme.`;
  }
  const ways = methods.map((method) => `${METHOD_PLACE[method.key]}, ${readMethod(method)}`);
  return `${lead} It comes with ways to make it here: ${ways.join("; ")}. Choose by what the creator asked for, read that one before you start, and follow it. The file keeps a copy of the theme.`;
}

function readMethod(method: ThemeMethod): string {
  return "file" in method ? `read ${method.file}` : `read the skill ${method.skill}`;
}

function folderLine({ folder }: PlacedTheme): string {
  return folder ? ` Its files are in ${folder.dir}: ${folder.files.join(", ")}.` : "";
}

function colourLine({ colours }: PlacedTheme): string {
  if (!colours) return "";
  const { roles, picked } = colours;
  if (!picked) {
    if (roles.length === 0) return "";
    return ` Its colours (${roles.join(", ")}) are yours to choose: take them from this video's frames.`;
  }
  // Roles and colours are paired by position, and neither has to be as long as the other. Two
  // roles with three colours give two pairs and a colour without a role; two roles with one colour
  // give a pair and a bare role name.
  const paired = Math.min(roles.length, picked.length);
  const pairs = roles.slice(0, paired).map((role, at) => `${role} ${picked[at]}`);
  const all = [...pairs, ...picked.slice(paired), ...roles.slice(paired)];
  return ` The creator picked its colours: ${all.join(", ")}. Use them as they are.`;
}
