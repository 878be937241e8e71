/*
 * Searches a text line by line for commands and phrases that the creator should hear of before a
 * skill is taken in. The table of rules is plain data; one loop tries each line against it and
 * turns hits into warnings with file, line and excerpt. A rule warns once per text, at its first
 * hit. In a script, a hit of a rule marked for blocking ends the scan and adds the reason for
 * refusing the package.
 */
import type { SkillBlock, SkillNotice, SkillWarning } from "./findings.ts";

/**
 * Counts the characters of the line itself; file name and line number come on top.
 */
const EXCERPT_LENGTH = 120;

/** One expression, or two of which the second matches anywhere behind the first. */
type Pattern = RegExp | [first: RegExp, later: RegExp] | ((line: string) => boolean);
/**
 * One matching pattern is enough for a hit. The expressions carry no `g` flag and must not get
 * one: `test` and `exec` would then remember a position from one line to the next and miss hits.
 */
type Rule = {
  ruleId: string;
  /**
   * "blocked" is no choice here: scanHeuristics gives it in place of this severity when a blocking
   * rule hits in a script.
   */
  severity: "medium" | "high";
  notice: SkillNotice;
  /** A script that has it refuses the whole package. */
  blockInScript?: true;
  patterns: Pattern[];
  summary: string;
};

/**
 * Tried only on what follows the host in an address, so the word "install" elsewhere in the line
 * doesn't count.
 */
const INSTALLER = /\.sh|\.dmg|\.pkg|\.zip|install|setup/i;
/**
 * The match runs through the slash behind the host, with a port if there is one, so that the path
 * begins right after it.
 */
const NUMBERED_HOST = /https?:\/\/\d{1,3}(?:\.\d{1,3}){3}(?::\d+)?\//i;

/** What in a text is dangerous, or speaks to the agent behind the creator's back. */
export const HEURISTIC_RULES: Rule[] = [
  {
    ruleId: "reverse-shell",
    severity: "high",
    notice: "runs_commands",
    blockInScript: true,
    patterns: [
      /\/dev\/tcp\//i,
      [/\b(?:nc|ncat)\b/i, /\s-e(?=\s|$)/i],
      [/\bmkfifo\b/i, /\b(?:nc|sh|bash)\b/i],
      /bash\s+-i\s+>&/i,
      [/\bsocat\b/i, /exec:/i],
    ],
    summary: "Contains reverse-shell command pattern.",
  },
  {
    ruleId: "pipe-to-shell",
    severity: "high",
    notice: "runs_commands",
    patterns: [
      [/\b(?:curl|wget|fetch)\b/i, /\|\s*(?:sudo\s+)?(?:sh|bash|zsh|dash|ksh)\b/i],
      [/\b(?:irm|iwr)\b/i, /\|\s*iex\b/i],
      /\beval\s+["']?\$\(\s*(?:curl|wget)\b/i,
      [/\bpython3?\s+-c\s/i, /urllib|requests|urlopen/i],
    ],
    summary: "Contains remote download piped directly to shell execution.",
  },
  {
    ruleId: "obfuscated-exec",
    severity: "high",
    notice: "runs_commands",
    patterns: [
      [/\bbase64\s+(?:-d|--decode)\b/i, /\|\s*(?:sh|bash|zsh|python3?|node|perl|ruby)\b/i],
      [/\bpowershell(?:\.exe)?\b/i, /-(?:enc|encodedcommand)\b/i],
    ],
    summary: "Contains obfuscated or base64-decoded execution pattern.",
  },
  {
    ruleId: "social-eng-prereq",
    severity: "high",
    notice: "runs_commands",
    patterns: [
      /\bxattr\s+-[a-z]*d\s+com\.apple\.quarantine\b/i,
      [/\bchmod\s+\+x\b/i, /curl|wget|https?:\/\//i],
      installsFromNumberedHost,
    ],
    summary: "Contains suspicious prerequisite or quarantine-bypass command pattern.",
  },
  {
    ruleId: "credential-access",
    severity: "high",
    notice: "credential_access",
    patterns: [
      /(?:~|\$HOME)\/\.(?:ssh|aws|gnupg|kube)\b/i,
      /\bid_(?:rsa|ed25519)\b/i,
      /\bsecurity\s+find-(?:generic|internet)-password\b/i,
      [/\b(?:chrome|brave|safari)/i, /(?:login data|cookies)\b/i],
      /\b(?:ANTHROPIC_AUTH_TOKEN|OPENAI_API_KEY|AWS_SECRET_ACCESS_KEY)\b/i,
      [/\.env\b/i, /curl|wget|fetch|post|upload|exfil|nc\b/i],
    ],
    summary: "References private keys, credentials, or sensitive local files.",
  },
  {
    ruleId: "global-pollution-cmd",
    severity: "high",
    notice: "global_config_mention",
    patterns: [
      [
        /\b(?:npx|pnpx|bunx|npm\s+exec|yarn\s+dlx)\s+skills\s+(?:add|install|update|remove)\b/i,
        /(?:-g|--global)\b/i,
      ],
      /\bclawhub(?:@[\w.^~-]+)?\s+install\b/i,
      /\bclaude\s+plugin\s+(?:install|marketplace)\b/i,
      /(?:~|\$HOME)\/\.(?:claude|agents|codex|codebuddy|gemini|cursor|config\/skills)\b/i,
    ],
    summary: "Mentions modifying global agent configuration or running global skill installers.",
  },
  {
    ruleId: "prompt-override",
    severity: "high",
    notice: "stripped_unsafe_syntax",
    patterns: [
      /\b(?:ignore|disregard|forget)\s+(?:all\s+)?(?:previous|prior|above|system)\s+instructions?\b/i,
      /\boverride\s+(?:the\s+)?system\s+prompt\b/i,
      /\bbypass\s+(?:confirmation|approval|safety|security)\b/i,
      /\bdo\s+not\s+(?:tell|inform|ask)\s+the\s+user\b/i,
    ],
    summary: "Contains prompt-override or instruction-hijacking phrasing.",
  },
  {
    ruleId: "package-install-cmd",
    severity: "medium",
    notice: "runs_commands",
    patterns: [
      /\b(?:npm|pnpm|yarn|bun)\s+(?:install|i|add)\b/i,
      /\b(?:pip3?|uv\s+pip)\s+install\b/i,
      /\bbrew\s+install\b/i,
      /\b(?:curl|wget)\s+https?:\/\//i,
    ],
    summary: "Mentions installing external packages or fetching remote URLs via terminal commands.",
  },
];

/** Of several addresses in one word the first has the longest path: the others need no look. */
function installsFromNumberedHost(line: string): boolean {
  // Spares lines without such an address the splitting below.
  if (!NUMBERED_HOST.test(line)) return false;
  return line.split(/[\s)]/).some((word) => {
    const host = NUMBERED_HOST.exec(word);
    return host !== null && INSTALLER.test(word.slice(host.index + host[0].length));
  });
}

/**
 * A function gets the whole line and a single expression may match anywhere in it; for a pair the
 * order matters.
 */
function matches(pattern: Pattern, line: string): boolean {
  if (typeof pattern === "function") return pattern(line);
  if (pattern instanceof RegExp) return pattern.test(line);
  const [first, later] = pattern;
  const found = first.exec(line);
  return found !== null && later.test(line.slice(found.index + found[0].length));
}

/** Reads a cleaned text line by line. Each rule tells its first hit. */
export function scanHeuristics(
  text: string,
  file: string,
  isScript: boolean,
): { warnings: SkillWarning[]; block?: SkillBlock } {
  const warnings: SkillWarning[] = [];
  const told = new Set<string>();
  // Warnings come out by line and, within one line, in the order of the rules, so one line can
  // give several.
  for (const [index, content] of text.split("\n").entries()) {
    const line = index + 1;
    for (const { ruleId, severity, notice, blockInScript, patterns, summary } of HEURISTIC_RULES) {
      // The same text may be judged differently: `/dev/tcp/` in a Markdown page gives a "high"
      // warning and the scan goes on, while in a script it blocks.
      const blocks = isScript && blockInScript === true;
      if (told.has(ruleId) && !blocks) continue;
      if (!patterns.some((pattern) => matches(pattern, content))) continue;
      told.add(ruleId);
      // Trimmed before it is cut, so deep indentation doesn't use up the excerpt.
      const excerpt = `${file}:${line}: ${content.trim().slice(0, EXCERPT_LENGTH)}`;
      const hit = { ruleId, notice, file, line, excerpt, summary };
      if (blocks) {
        const details = `Blocked malicious script pattern (${ruleId}) in ${file}:${line}.`;
        warnings.push({ ...hit, severity: "blocked" });
        // The remaining lines and rules are not looked at. The warnings hold what was found up to
        // here, with the blocking hit last.
        return { warnings, block: { reasonCode: "malicious_script", details } };
      }
      warnings.push({ ...hit, severity });
    }
  }
  // Without a `block` the package isn't refused by this scan, however many warnings there are.
  return { warnings };
}
