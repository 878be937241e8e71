/*
 * Measures a drafted skill and gathers advice about it, without refusing or changing anything. The
 * draft's fields are trimmed and put together as the file that they would make, which gives the
 * line and character counts. Checks then append to one list of warnings in a fixed order, some
 * reading the whole body and some only its prose outside code fences. Test prompts are compared
 * with the name and description by shared tokens, as a rough sign of whether they would call up
 * the skill.
 */
import { validateRelativePackagePath } from "./package-files.ts";
import { serializeYamlString, slugifyName } from "./skill-markdown.ts";

/**
 * Both limits apply to the assembled file with its frontmatter, and reaching one exactly is still
 * allowed.
 */
const RECOMMENDED_MAX_SKILL_LINES = 500;
const RECOMMENDED_MAX_SKILL_CHARS = 20_000;
const MIN_DESCRIPTION_CHARS = 20;
const MAX_DESCRIPTION_CHARS = 1024;
const MAX_TEST_PROMPTS = 20;
const MAX_MATCHED_TOKENS = 8;

/**
 * Words too common to link a prompt to a skill. Without them, "help me with this" would match
 * nearly every description.
 */
const LATIN_STOPWORDS = new Set(
  "the and for with this that from into your when use can are not only you how what help make skill".split(
    " ",
  ),
);
/**
 * Needs a separator after the user's folder, so "/home/ann/films" matches as "/home/ann/" and a
 * bare "/home/ann" doesn't. There is no g flag, as exec would then keep its position between
 * texts.
 */
const HARDCODED_LOCAL_PATH_RE = /\/(?:Users|home)\/[\w.-]+\/|[A-Za-z]:\\Users\\[\w.-]+\\/;
/**
 * At least six letters or digits must follow the underscore: "clip_a1b2c3d4" matches, "clip_01"
 * doesn't.
 */
const ONE_OFF_ID_RE = /\b(?:asset|proj|clip|seg|track|item)_[A-Za-z0-9]{6,}\b/;
/**
 * Takes a fence behind a list mark too: "1. ```js" gives the fence "```" and the rest "js".
 */
const FENCE_RE = /^[ \t]*(?:(?:[-+*]|\d+[.)])[ \t]+)?(`{3,}|~{3,})(.*)$/;
const MD_LINK_RE = /\]\(([^\s()]+)\)/g;
/**
 * The backticks must hold nothing but the path, so a command line with arguments isn't taken for a
 * file.
 */
const INLINE_REF_PATH_RE = /`(?:\.\/)?((?:references|scripts|assets)\/[\w./-]+)`/g;
const PACKAGE_FOLDER = /^(?:references|scripts|assets)\//;

type Draft = {
  name: string;
  description: string;
  body: string;
  files?: { path: string; content: string }[];
  testPrompts?: string[];
  existingSlugs?: string[];
};
export type TriggerCheck = { prompt: string; matchedTokens: string[]; likelyMatch: boolean };
export type AuthoredSkillChecks = {
  lineCount: number;
  charCount: number;
  warnings: { code: string; detail: string }[];
  triggerCheck?: TriggerCheck[];
};

/** What an agent could better in a skill that it wrote. Nothing here refuses it. */
export function validateAuthoredSkill(draft: Draft): AuthoredSkillChecks {
  const name = draft.name.trim();
  const description = draft.description.trim();
  const body = draft.body.trim();
  const { files = [], existingSlugs = [] } = draft;
  const head = [
    `name: ${serializeYamlString(name)}`,
    `description: ${serializeYamlString(description)}`,
  ];
  const text = ["---", ...head, "---", "", body, ""].join("\n");
  const [lineCount, charCount] = [text.split("\n").length, text.length];
  // Placeholders and file references count only outside fences, where they aren't examples. Local
  // paths and project IDs are looked for in the whole body, since copied commands are where they
  // tend to stand.
  const prose = stripFencedCodeBlocks(body);
  const warnings: AuthoredSkillChecks["warnings"] = [];
  const warn = (code: string, detail: string) => warnings.push({ code, detail });

  if (/[<>]/.test(description)) {
    warn(
      "description_angle_brackets",
      "Description contains angle brackets (< or >), which can break YAML or prompt framing.",
    );
  }
  if (description.length < MIN_DESCRIPTION_CHARS) {
    warn(
      "description_too_short",
      "Description is very short; state both what the skill does and when to trigger it.",
    );
  } else if (description.length > MAX_DESCRIPTION_CHARS) {
    const detail = `Description is ${description.length} chars (maximum ${MAX_DESCRIPTION_CHARS}).`;
    warn("description_too_long", detail);
  }
  if (hasTodo(description) || hasTodo(prose)) {
    warn(
      "todo_placeholder",
      "Found unfinished [TODO:...] placeholder; complete or remove it before saving.",
    );
  }
  if (lineCount > RECOMMENDED_MAX_SKILL_LINES || charCount > RECOMMENDED_MAX_SKILL_CHARS) {
    warn(
      "skill_too_long",
      `SKILL.md is ${lineCount} lines (${charCount} chars); consider moving long checklists or examples into references/*.md.`,
    );
  }
  for (const path of missingFiles(prose, files)) {
    const detail = `Referenced file "${path}" is not included in this skill package.`;
    warn("broken_relative_link", detail);
  }
  const localPath = findLocalPath(body, files);
  if (localPath) warn("hardcoded_local_path", localPath);
  const oneOff = ONE_OFF_ID_RE.exec(body)?.[0];
  if (oneOff) {
    warn(
      "one_off_project_id",
      `Found a project-specific ID ("${oneOff}"); describe reusable criteria instead of one-off IDs.`,
    );
  }
  const slug = slugifyName(name);
  if (existingSlugs.includes(slug)) {
    warn("slug_collision", `Another installed skill already uses the slug "${slug}".`);
  }

  // Blank prompts go before the cut to 20, so they take no places from real ones.
  const prompts = (draft.testPrompts ?? []).map((prompt) => prompt.trim()).filter(Boolean);
  const own = extractTriggerTokens(`${name} ${description}`);
  const triggerCheck = prompts.slice(0, MAX_TEST_PROMPTS).map((prompt) => {
    // Keeps the order in which the tokens stand in the prompt's set: Latin words first, then
    // Chinese pairs.
    const shared = [...extractTriggerTokens(prompt)].filter((token) => own.has(token));
    const matchedTokens = shared.slice(0, MAX_MATCHED_TOKENS);
    return { prompt, matchedTokens, likelyMatch: matchedTokens.length > 0 };
  });
  // With no prompts left, the spread of false adds nothing and the key is absent instead of empty.
  return { lineCount, charCount, warnings, ...(triggerCheck.length > 0 && { triggerCheck }) };
}

function hasTodo(text: string): boolean {
  // The bracket must close on the same line. Looking from the first opener is enough: if no
  // bracket follows it, none follows a later one.
  return text.split("\n").some((line) => {
    const start = line.indexOf("[TODO:");
    return start >= 0 && line.indexOf("]", start) >= 0;
  });
}

/** The files that a text speaks of and the package lacks. */
function missingFiles(prose: string, files: { path: string }[]): string[] {
  const held = new Set(
    files.flatMap(({ path }) => {
      // Held paths are brought to their checked form before they are compared. A path that fails
      // the check counts as not held.
      const checked = validateRelativePackagePath(path.trim());
      return checked.ok ? checked.path : [];
    }),
  );
  // Query and fragment go first, then a leading "./", then last slashes: "./scripts/a.sh#x"
  // becomes "scripts/a.sh". Web links and other paths drop out at the folder test.
  const named = [...prose.matchAll(MD_LINK_RE), ...prose.matchAll(INLINE_REF_PATH_RE)]
    .map(([, path = ""]) => path.replace(/[#?].*$/s, "").replace(/^\.\//, ""))
    .map(withoutLastSlashes)
    .filter((path) => PACKAGE_FOLDER.test(path) && !held.has(path));
  return [...new Set(named)].sort();
}

function withoutLastSlashes(path: string): string {
  let end = path.length;
  // On an empty path the index is -1, which gives undefined and ends the loop.
  while (path[end - 1] === "/") end--;
  return path.slice(0, end);
}

/**
 * Reports one path at most: the body's first match, or else that of the first file in order that
 * has one.
 */
function findLocalPath(body: string, files: { path: string; content: string }[]): string | null {
  const found = (match: string, where: string) =>
    `Found a machine-specific local path ("${match}")${where}`;
  const inBody = HARDCODED_LOCAL_PATH_RE.exec(body)?.[0];
  if (inBody) return found(inBody, "; replace it with a reusable placeholder or relative path.");
  for (const { path, content } of files) {
    const match = HARDCODED_LOCAL_PATH_RE.exec(content)?.[0];
    if (match) return found(match, ` in ${path}.`);
  }
  return null;
}

/** Words, and each two neighbours in a run of Chinese characters. */
export function extractTriggerTokens(text: string): Set<string> {
  const words = text.toLowerCase().match(/[a-z0-9]{2,}/g) ?? [];
  const runs = text.match(/[\u4E00-\u9FFF]{2,}/g) ?? [];
  // A run of n characters gives n - 1 pairs, so 胶片颗粒 gives 胶片, 片颗 and 颗粒. Chinese has no blanks
  // between words, and overlapping pairs let a phrase match wherever it stands in a sentence.
  const pairs = runs.flatMap((run) =>
    Array.from({ length: run.length - 1 }, (_, at) => run.slice(at, at + 2)),
  );
  const latin = words.filter((word) => !LATIN_STOPWORDS.has(word));
  return new Set([...latin, ...pairs]);
}

/** A fence that never closes takes along all that follows. */
export function stripFencedCodeBlocks(markdown: string): string {
  // Holds the fence that opened the current block, or null in prose. A closing fence must begin
  // with it and carry no further text, so "```" inside a "````" block doesn't end that block.
  let open: string | null = null;
  const kept: string[] = [];
  for (const line of markdown.split(/\r?\n/)) {
    const [, fence, info = ""] = FENCE_RE.exec(line) ?? [];
    if (open === null) {
      // The fence lines themselves are dropped along with what they enclose.
      if (fence) open = fence;
      else kept.push(line);
    } else if (fence?.startsWith(open) && !info.trim()) {
      open = null;
    }
  }
  return kept.join("\n");
}
