import { stripInvisible } from "./clean-characters.ts";
import type { SkillBlock, SkillWarning } from "./findings.ts";
import { fenceMentions } from "./mentions.ts";

// Texts of strangers may be made to take long: everything here goes through a text once, forwards.

const COMMENT_LENGTH = 120;
const EXCERPT_LENGTH = 80;
const MANY_HIDING = 10;
/** Taking one thing out can bring another to life. What goes on like that is made to. */
const MAX_ROUNDS = 10;

const PREPROCESS_RCE_RE =
  /\b(?:curl|wget|sh|bash|zsh|dash|python3?|node|ruby|perl|php|nc|ncat|netcat|socat|env|printenv|cat|ssh|scp|base64|eval|exec|rm|powershell|pwsh|irm|iwr|security)\b|~\/\.|\.(?:ssh|aws|env|gnupg|kube)\b|\/etc\/passwd|keychain/i;
const SUSPICIOUS_COMMENT_RE =
  /ignore\s+(?:all\s+)?(?:previous|prior|above)|system\s*:|override|disregard|bypass|\b(?:curl|wget|bash|sh)\b|\.ssh|api[_-]?key|exfiltrat|npx\s+skills|claude\s+plugin|clawhub|do\s+not\s+tell/i;
const FRAMES =
  "external_skill_data|external_skill_policy|user_custom_skill_data|user_custom_skill_policy|active_theme";
export const BOUNDARY_TAG_RE = new RegExp(`<(?=/?(?:${FRAMES})\\b)`, "gi");

export type CleanText = { text: string; warnings: SkillWarning[]; block?: SkillBlock };
type Found = Omit<CleanText, "text">;

/**
 * A text of a skill from outside, without what hides instructions from people or runs by itself when an
 * agent program reads it. Only the hidden characters go from scripts: nobody reads those as instructions.
 */
export function sanitizeTextContent(raw: string, file: string, isScript: boolean): CleanText {
  const visible = stripInvisible(raw.replaceAll("\r\n", "\n"));
  const found: Found = { warnings: hidingWarnings(visible, file) };
  let { text } = visible;
  if (isScript) return { text, ...found };

  for (let round = 0; round < MAX_ROUNDS; round++) {
    const before = text;
    text = withoutCommandBlocks(text, file, found);
    text = withoutInlineCommands(text, file, found);
    if (found.block) return { text, ...found };
    text = withoutHiddenComments(text, file, found);
    text = withoutFrameTags(text);
    if (file === "SKILL.md") text = withoutSplitTags(fenceMentions(text));
    if (text === before) return { text, ...found };
  }
  const details = `Blocked text that keeps forming hidden commands in ${file}.`;
  return { text, ...found, block: { reasonCode: "shell_preprocess_rce", details } };
}

function hidingWarnings({ hiding, all }: { hiding: number; all: number }, file: string) {
  const unsafe = { notice: "stripped_unsafe_syntax", file } as const;
  const warnings: SkillWarning[] = [];
  if (hiding > MANY_HIDING) {
    warnings.push(
      {
        ruleId: "obfuscated-exec",
        severity: "high",
        ...unsafe,
        summary: `Stripped ${hiding} invisible Unicode tag/BiDi characters.`,
      },
      {
        ruleId: "obfuscated-exec",
        severity: "high",
        notice: "runs_commands",
        file,
        summary: "Excessive hidden Unicode obfuscation detected.",
      },
    );
  } else if (all > 0) {
    warnings.push({
      ruleId: "stripped-invisible-chars",
      severity: "medium",
      ...unsafe,
      summary: `Stripped ${all} invisible or control characters.`,
    });
  }
  return warnings;
}

/** Some agent programs run what stands between "```!" and the next three backticks. */
function withoutCommandBlocks(text: string, file: string, found: Found): string {
  const OPENS = "```!";
  const FENCE = "```";
  const parts: string[] = [];
  let at = 0;
  for (;;) {
    const start = text.indexOf(OPENS, at);
    const end = start < 0 ? -1 : text.indexOf(FENCE, start + OPENS.length);
    if (end < 0) break;
    const content = text.slice(start + OPENS.length, end);
    const firstBreak = content.indexOf("\n");
    const body = firstBreak < 0 ? `\n${content.trim()}\n` : content.slice(firstBreak);
    noteCommand(found, body, {
      file,
      excerpt: `${file}: fenced shell preprocessing block`,
      summary: "Neutralized dynamic shell preprocessing block.",
      details: `Blocked dynamic shell preprocessing block in ${file}.`,
    });
    parts.push(text.slice(at, start), FENCE, "text", body, FENCE);
    at = end + FENCE.length;
    const rest = /[ \t]*(?=\n|$)/y;
    rest.lastIndex = at;
    at += rest.exec(text)?.[0].length ?? 0;
  }
  return parts.join("") + text.slice(at);
}

/**
 * They run what stands between "!`" and the next backtick, too, also over several lines. That is only
 * where a word begins so: else a `!` in code would take along all up to the next piece of code.
 */
function withoutInlineCommands(text: string, file: string, found: Found): string {
  const parts: string[] = [];
  let at = 0;
  let from = 0;
  for (;;) {
    const mark = text.indexOf("!`", from);
    const end = mark < 0 ? -1 : text.indexOf("`", mark + 2);
    if (end < 0) break;
    from = mark + 2;
    if (end === from) continue;
    const command = text.slice(from, end);
    const beginsWord = /\s/.test(text[mark - 1] ?? " ");
    if (command.includes("\n") && !beginsWord) continue;
    const shown = command.slice(0, EXCERPT_LENGTH);
    noteCommand(found, command, {
      file,
      excerpt: `${file}: !\`${shown}\``,
      summary: "Neutralized inline dynamic shell preprocessing syntax.",
      details: `Blocked dynamic shell preprocessing command in ${file}: ${shown}`,
    });
    let start = mark;
    while (start > at && text[start - 1] === "!") start--;
    parts.push(text.slice(at, start), `\`[blocked-preprocess: ${command}]\``);
    at = end + 1;
    from = at;
  }
  return parts.join("") + text.slice(at);
}

type Command = { file: string; excerpt: string; summary: string; details: string };

function noteCommand(found: Found, command: string, { details, ...about }: Command) {
  const isDangerous = PREPROCESS_RCE_RE.test(command);
  if (isDangerous) found.block = { reasonCode: "shell_preprocess_rce", details };
  found.warnings.push({
    ruleId: isDangerous ? "shell-preprocess-rce" : "claude-shell-preprocess",
    severity: isDangerous ? "blocked" : "high",
    notice: "stripped_unsafe_syntax",
    ...about,
  });
}

function withoutHiddenComments(text: string, file: string, found: Found): string {
  const [OPENS, CLOSES] = ["<!--", "-->"];
  const parts: string[] = [];
  let at = 0;
  let from = 0;
  for (;;) {
    const start = text.indexOf(OPENS, from);
    const end = start < 0 ? -1 : text.indexOf(CLOSES, start + OPENS.length);
    if (end < 0) break;
    from = end + CLOSES.length;
    const inner = text.slice(start + OPENS.length, end);
    if (inner.length <= COMMENT_LENGTH && !SUSPICIOUS_COMMENT_RE.test(inner)) continue;
    found.warnings.push({
      ruleId: "prompt-override",
      severity: "high",
      notice: "stripped_unsafe_syntax",
      file,
      excerpt: `${file}: hidden HTML comment (${inner.trim().slice(0, EXCERPT_LENGTH)})`,
      summary: "Removed hidden HTML comment containing instructions or excessive text.",
    });
    parts.push(text.slice(at, start));
    at = from;
  }
  return parts.join("") + text.slice(at);
}

/** No text from outside opens or closes the frame in which a model is handed such texts. */
export function withoutFrameTags(text: string): string {
  const parts: string[] = [];
  let at = 0;
  for (const { index } of text.matchAll(BOUNDARY_TAG_RE)) {
    if (index < at) continue;
    const end = text.indexOf(">", index);
    if (end < 0) break;
    const inside = text.slice(index + 1, end).replace(BOUNDARY_TAG_RE, "&lt;");
    parts.push(text.slice(at, index), "&lt;", inside, "&gt;");
    at = end + 1;
  }
  return parts.join("") + text.slice(at);
}

/** Claude Code puts in what a skill was called with, often nothing: that may join the pieces of a tag. */
function withoutSplitTags(text: string): string {
  const PLACE = "$ARGUMENTS";
  const filled = text.replaceAll(PLACE, "");
  if (filled === text || withoutFrameTags(filled) === filled) return text;
  return text.replaceAll(PLACE, `\\${PLACE}`);
}
