/**
 * Finds out which skill a pasted line would install, working on the text alone. The line is cut
 * into words up to the first shell operator, then assignments and a package runner in front of the
 * tool are dropped. What is left is compared with the three known tools, and a line that fits none
 * of them, or names no source, gives null.
 */
const STOPS = new Set(["\n", "\r", "`", ";", "|", "&", "<", ">"]);
const ASSIGNMENT = /^[A-Z_][A-Z0-9_]*=/;
const PACKAGE_FLAGS = new Set(["-p", "--package"]);
const FLAGS_WITH_VALUE = new Set(["-a", "--agent", "--exclude", "--rename"]);

/** An installer's command, as far as it names a skill. Nothing of it is ever run. */
export type CliCommand = {
  tool: "skills" | "clawhub" | "claude-plugin";
  source: string;
  skill?: string;
  ref?: string;
  /** What followed would have been for a shell. */
  ignoredShellTail: boolean;
};

/** The words of a command line up to where a shell would begin something else. */
export function tokenizeCliPrefix(text: string): { tokens: string[]; ignoredShellTail: boolean } {
  const tokens: string[] = [];
  let word = "";
  let quote = "";
  // An empty word is not kept, so several spaces in a row or a bare pair of quotes add no token.
  const end = () => {
    if (word) tokens.push(word);
    word = "";
  };
  for (let at = 0; at < text.length; at++) {
    const character = text[at] ?? "";
    // Within quotes, spaces and stop characters are plain text. A backslash escapes the next
    // character in double quotes only, and a quote that is never closed takes in the rest of the
    // text.
    if (quote) {
      if (character === quote) quote = "";
      else if (character === "\\" && quote === '"' && at + 1 < text.length) word += text[++at];
      else word += character;
    } else if (character === '"' || character === "'") {
      // A quote does not end the word it stands in: a"b c"d becomes the one token ab cd.
      quote = character;
    } else if (STOPS.has(character) || text.startsWith("$(", at)) {
      end();
      // Only blank space after the stop is no tail, so a line break at the end gives false, while
      // a lone ; gives true.
      return { tokens, ignoredShellTail: text.slice(at).trim() !== "" };
    } else if (/\s/.test(character)) {
      end();
    } else {
      word += character;
    }
  }
  end();
  return { tokens, ignoredShellTail: false };
}

/** Null for a line that is no installer's command. */
export function parseCliCommand(line: string): CliCommand | null {
  const { tokens, ignoredShellTail } = tokenizeCliPrefix(line.trim().replace(/^\$\s+/, ""));
  if (tokens.length < 2) return null;
  const [word = "", ...rest] = withoutRunner(tokens);
  const command = word.toLowerCase();
  const verb = rest[0]?.toLowerCase() ?? "";
  const firstName = (from: number) => rest.slice(from).find((one) => !one.startsWith("-"));

  if (command === "skills" || command.startsWith("skills@")) {
    // A verb other than these two gives false and missing arguments give null; both end as null
    // below.
    const named = ["add", "use"].includes(verb) && skillsArguments(rest.slice(1));
    return named ? { tool: "skills", ...named, ignoredShellTail } : null;
  }
  if (command === "clawhub" || command.startsWith("clawhub@")) {
    const source = ["install", "add"].includes(verb) ? firstName(1) : undefined;
    return source === undefined ? null : { tool: "clawhub", source, ignoredShellTail };
  }
  if (command === "claude" && verb === "plugin" && rest[1]?.toLowerCase() === "install") {
    const source = firstName(2);
    return source === undefined ? null : { tool: "claude-plugin", source, ignoredShellTail };
  }
  return null;
}

function withoutRunner(tokens: string[]): string[] {
  // Settings for the environment come before the runner: CI=1 npx skills add a/b starts at npx.
  let at = tokens.findIndex((token) => !ASSIGNMENT.test(token));
  if (at < 0) return [];
  const [runner = "", verb = ""] = tokens.slice(at, at + 2).map((token) => token.toLowerCase());
  if (["npx", "pnpx", "bunx"].includes(runner)) {
    at++;
    // A package flag takes its value along: npx -y -p skills skills add a/b leaves skills add a/b.
    while (tokens[at]?.startsWith("-")) at += PACKAGE_FLAGS.has(tokens[at] ?? "") ? 2 : 1;
  } else if (
    (runner === "npm" && verb === "exec") ||
    (["yarn", "pnpm"].includes(runner) && verb === "dlx")
  ) {
    at += 2;
    // This also passes over the bare -- in npm exec -- skills add a/b.
    while (tokens[at]?.startsWith("-")) at++;
  }
  return tokens.slice(at);
}

/**
 * The first word that is neither a flag nor a flag's value is the source, and later ones are
 * ignored. For --skill and --ref the last one given counts.
 */
function skillsArguments(tokens: string[]): Pick<CliCommand, "source" | "skill" | "ref"> | null {
  const found: { source?: string; skill?: string; ref?: string } = {};
  for (let at = 0; at < tokens.length; at++) {
    const token = tokens[at] ?? "";
    if (token === "-s" || token === "--skill") found.skill = tokens[++at];
    else if (token.startsWith("--skill=")) found.skill = token.slice("--skill=".length);
    else if (token === "--ref") found.ref = tokens[++at];
    else if (token.startsWith("--ref=")) found.ref = token.slice("--ref=".length);
    else if (FLAGS_WITH_VALUE.has(token)) at++;
    else if (!token.startsWith("-")) found.source ??= token;
  }
  const { source, skill, ref } = found;
  // A flag at the very end reads past the tokens and gets undefined. Such a value, like an empty
  // one, leaves its key out of the answer altogether.
  return source === undefined ? null : { source, ...(skill && { skill }), ...(ref && { ref }) };
}
