/**
 * Claude Code runs this script before its file and shell tools, and obeys its verdict. It keeps an
 * agent away from the creator's own agent folders, the skills that the studio lays out for it, the
 * studio's private data and the programs that control the desktop.
 *
 * It is installed by itself and runs on whatever Node.js there is: it imports next to nothing.
 */
import { lstatSync, readlinkSync, realpathSync } from "node:fs";
import { homedir } from "node:os";
import { posix, win32 } from "node:path";
import { fileURLToPath } from "node:url";
import { fromShell } from "../../platform/files/shell-path.ts";

/** In the home folder. */
export const GLOBAL_AGENT_PATHS = [
  ".claude",
  ".claude.json",
  ".agents",
  ".codex",
  ".codebuddy",
  ".gemini",
  ".cursor",
  ".config/skills",
];
/** In the agent's workspace. */
export const WORKSPACE_SKILL_PATHS = [
  ".claude/skills",
  ".agents/skills",
  ".codebuddy/skills",
  ".tavren-skills.json",
];
const WORKSPACE_PATHS = [
  ...WORKSPACE_SKILL_PATHS,
  ".claude/settings.json",
  ".claude/settings.local.json",
];
/** In the studio's user-data folder. */
const PRIVATE_USER_DATA_PATHS = [
  "browser-profiles",
  "connectors",
  "dreamina",
  "agents/agent-desktop",
];

const SEARCH_TOOLS = new Set(["Grep", "Glob"]);
const WRITE_TOOLS = new Set(["Write", "Edit", "MultiEdit", "NotebookEdit"]);
const SHELL_TOOLS = new Set(["Bash", "PowerShell"]);

type Fields = Record<string, unknown>;
type Overrides = {
  env?: Record<string, string | undefined>;
  platform?: string;
  home?: string;
  workspace?: string;
  userData?: string;
};
type Verdict =
  | { decision: "allow" }
  | { decision: "deny"; output: { hookSpecificOutput: Record<string, string> } }
  | { decision: "invalid"; reason: string };

export function evaluateHookInput(input: unknown, overrides: Overrides = {}): Verdict {
  if (!isFields(input)) {
    return { decision: "invalid", reason: "Hook input must be a JSON object." };
  }
  const refusal = refusalOf(input, overrides);
  if (refusal === null) return { decision: "allow" };
  return {
    decision: "deny",
    output: {
      hookSpecificOutput: {
        hookEventName: String(input.hook_event_name),
        permissionDecision: "deny",
        permissionDecisionReason: refusal,
      },
    },
  };
}

/** The studio's private data, as an agent at work in this folder could reach it. */
export function privateFolders(workspace: string, userData?: string): string[] {
  return new Guarded(workspace, { workspace, userData }).privatePaths;
}

function refusalOf(input: Fields, overrides: Overrides): string | null {
  if (input.hook_event_name === "PreSkillShellCommand") {
    return "Skill shell preprocessing is disabled in Tavren Desktop.";
  }
  if (input.hook_event_name !== "PreToolUse") return null;

  const tool = String(input.tool_name);
  const args = isFields(input.tool_input) ? input.tool_input : {};
  const guarded = new Guarded(textOf(input.cwd), overrides);
  if (SHELL_TOOLS.has(tool)) return refusedCommand(textOf(args.command) ?? "", guarded);
  if (tool === "Read" || SEARCH_TOOLS.has(tool)) return refusedAccess(tool, args, guarded);
  if (WRITE_TOOLS.has(tool)) {
    return refusedAccess(tool, args, guarded) ?? refusedWrite(tool, args, guarded);
  }
  return null;
}

function isFields(value: unknown): value is Fields {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

function textOf(value: unknown): string | undefined {
  return typeof value === "string" && value !== "" ? value : undefined;
}

/** Where everything lies that is guarded, for one call. */
class Guarded {
  readonly env: Record<string, string | undefined>;
  readonly platform: string;
  readonly path: typeof posix;
  readonly ignoresCase: boolean;
  readonly home: string;
  /** Relative paths start here. */
  readonly cwd: string;
  readonly userDataRoots: string[];
  readonly agentPaths: string[];
  readonly workspacePaths: string[];
  readonly privatePaths: string[];

  constructor(cwd: string | undefined, given: Overrides) {
    const env = given.env ?? process.env;
    const platform = given.platform ?? process.platform;
    this.env = env;
    this.platform = platform;
    this.path = platform === "win32" ? win32 : posix;
    this.ignoresCase = platform === "win32" || platform === "darwin";
    this.home = given.home || env.HOME || env.USERPROFILE || homedir();
    const workspace = given.workspace || env.TAVREN_GUARD_WORKSPACE || cwd;
    this.cwd = cwd ?? workspace ?? this.home;

    const forms = (path: string | undefined) => (path ? this.formsOf(path) : []);
    const below = (roots: string[], paths: string[]) =>
      roots.flatMap((root) => paths.flatMap((path) => forms(this.path.join(root, path))));

    this.userDataRoots = [
      ...forms(given.userData),
      ...forms(env.TAVREN_GUARD_USER_DATA),
      ...[...forms(workspace), ...forms(cwd)].flatMap(foldersOfWorkspaces).flatMap(forms),
      ...forms(this.path.join(this.#settingsFolder(platform), "Tavren")),
    ].filter((root, index, all) => all.indexOf(root) === index);
    this.agentPaths = [
      ...below(forms(this.home), GLOBAL_AGENT_PATHS),
      ...forms(env.CLAUDE_CONFIG_DIR),
      ...forms(env.CODEX_HOME),
    ];
    this.workspacePaths = below(forms(workspace), WORKSPACE_PATHS);
    this.privatePaths = below(this.userDataRoots, PRIVATE_USER_DATA_PATHS);
  }

  #settingsFolder(platform: string): string {
    if (platform === "darwin") return this.path.join(this.home, "Library", "Application Support");
    if (platform === "win32") return this.appData;
    return this.env.XDG_CONFIG_HOME || this.path.join(this.home, ".config");
  }

  get appData(): string {
    return this.env.APPDATA || this.path.join(this.home, "AppData", "Roaming");
  }

  /** A path as it is written and, where links lead elsewhere, as it really is. */
  formsOf(path: string): string[] {
    const written = this.path.resolve(this.cwd, path);
    const real = this.#realForm(written);
    return real === written ? [written] : [written, real];
  }

  /** What doesn't exist yet gets the real path of the folder that it would lie in. */
  #realForm(path: string, linksLeft = 40): string {
    for (let at = path; ; at = this.path.dirname(at)) {
      const rest = this.path.relative(at, path);
      if (exists(at)) {
        try {
          return this.path.join(realpathSync(at), rest);
        } catch {
          const target = linksLeft > 0 && linkTarget(at); // a link to what is not there
          if (!target) return path;
          const full = this.path.resolve(this.#realForm(this.path.dirname(at)), target, rest);
          return this.#realForm(full, linksLeft - 1);
        }
      }
      if (at === this.path.dirname(at)) return path;
    }
  }

  /** Whether a path is a folder or lies in it. */
  isWithin(path: string, folder: string): boolean {
    const [inner, outer] = [path, folder].map((one) => {
      const plain = this.path.normalize(one).replace(/[\\/]+$/, "");
      return this.ignoresCase ? plain.toLowerCase() : plain;
    }) as [string, string];
    return (
      inner === outer || inner.startsWith(outer + this.path.sep) || inner.startsWith(`${outer}/`)
    );
  }
}

function exists(path: string): boolean {
  try {
    lstatSync(path);
    return true;
  } catch {
    return false;
  }
}

function linkTarget(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}

/** Agents work in "agents/workspaces" of the user-data folder: so that is one, wherever it lies. */
function foldersOfWorkspaces(path: string): string[] {
  const found = path.matchAll(/[\\/]agents(?=[\\/]workspaces(?:[\\/]|$))/gi);
  return Array.from(found, ({ index }) => path.slice(0, index));
}

type Place = { named: string; forms: string[] };

/** The files and folders that a tool call names. */
function placesOf(tool: string, args: Fields, guarded: Guarded): Place[] {
  const place = (named: unknown, from = guarded.cwd): Place[] => {
    const path = typeof named === "string" ? expand(named.trim(), guarded) : "";
    if (!path) return [];
    return [{ named: named as string, forms: guarded.formsOf(guarded.path.resolve(from, path)) }];
  };

  const places = [...place(args.file_path), ...place(args.path)];
  if (tool === "Glob") {
    places.push(...place(fixedStart(args.pattern), place(args.path)[0]?.forms[0]));
  }
  if (tool === "NotebookEdit") places.push(...place(args.notebook_path));
  if (tool === "MultiEdit" && Array.isArray(args.edits)) {
    places.push(...args.edits.flatMap((edit) => place(isFields(edit) && edit.file_path)));
  }
  const searchesHere = SEARCH_TOOLS.has(tool) && places.length === 0;
  return searchesHere ? place(guarded.cwd) : places;
}

/** The folder in which a pattern begins to match; a pattern without wildcards as it is. */
function fixedStart(pattern: unknown): string {
  if (typeof pattern !== "string") return "";
  const wildcard = pattern.search(/[*?[{(]/);
  if (wildcard < 0) return pattern;
  return pattern
    .slice(0, wildcard)
    .trim()
    .replace(/[^\\/]+$/, "");
}

function expand(path: string, { home, appData, env, platform }: Guarded): string {
  let text = path.replace(/^~(?=$|[\\/])/, () => home);
  const values: [name: string, value: string | undefined][] = [
    ["HOME", home],
    ["USERPROFILE", home],
    ["APPDATA", appData],
    ["CLAUDE_CONFIG_DIR", env.CLAUDE_CONFIG_DIR],
    ["CODEX_HOME", env.CODEX_HOME],
    ["TAVREN_GUARD_USER_DATA", env.TAVREN_GUARD_USER_DATA],
  ];
  for (const [name, value] of values) {
    if (!value) continue;
    text = text
      .replace(new RegExp(`\\$(?:${name}\\b|\\{${name}\\})`, "g"), () => value)
      .replace(new RegExp(`%${name}%`, "gi"), () => value);
  }
  return fromShell(text, platform);
}

function refusedAccess(tool: string, args: Fields, guarded: Guarded): string | null {
  const reaches = (form: string) =>
    guarded.privatePaths.some(
      (path) =>
        guarded.isWithin(form, path) ||
        // It reads all that its folder contains, where others only look for names.
        (tool === "Grep" && guarded.isWithin(path, form)),
    );
  const hit = placesOf(tool, args, guarded).find(({ forms }) => forms.some(reaches));
  if (!hit) return null;
  return `Access to Tavren Desktop protected browser profiles, connectors, and account credentials (${hit.named}) is blocked.`;
}

function refusedWrite(tool: string, args: Fields, guarded: Guarded): string | null {
  for (const { named, forms } of placesOf(tool, args, guarded)) {
    const isIn = (paths: string[]) =>
      forms.some((form) => paths.some((path) => guarded.isWithin(form, path)));
    if (isIn(guarded.agentPaths)) {
      return `Writes to the user's global agent directory (${named}) are blocked in Tavren Desktop. Use Tavren's isolated external-skill tools instead.`;
    }
    if (isIn(guarded.workspacePaths)) {
      return `Writes to Tavren-managed workspace skill files (${named}) are blocked. Manage external skills through Tavren's external-skill tools.`;
    }
  }
  return null;
}

/** A program in one segment of a command and, where it takes both, what stands behind it. */
type Sign = { program: RegExp; behind?: RegExp };

const started = (program: string, flags = "i") => new RegExp(`(?:^|[\\s(\`])(?:${program})`, flags);

const INSTALLERS: Sign[] = [
  {
    program: started(String.raw`(?:npx|pnpx|bunx|(?:npm|pnpm|yarn)(?:\s+(?:exec|x|dlx))?)(?=\s)`),
    behind: /\bskills(?:@\S+)?(?:\s+-\S+){0,9}\s+(?:add|install|i|use)\b/i,
  },
  {
    program: started(String.raw`(?:npm|pnpm|yarn)(?=\s)`),
    behind: /^(?=.*\s(?:i|install|add)\s)(?=.*\s(?:-g|--global)(?:\s|$))(?=.*\bskills\b)/is,
  },
  {
    program: started(
      String.raw`(?:[^\s(\x60]*[\\/])?claude(?:\.exe)?\s+(?:plugins?\s+(?:install|add|uninstall|remove|marketplace)|marketplace)\b`,
    ),
  },
  {
    program: started(
      String.raw`(?:[^\s(\x60]*[\\/])?clawhub(?:\.exe)?(?:@\S+)?\s+(?:install|add|update)\b`,
    ),
  },
];

const INLINE_SCRIPT: Sign = {
  program: started(String.raw`(?:node|python3?|ruby|perl|php)(?:\.exe)?(?=\s)`),
  behind: /\s(?:-[ecr]|--eval)/i,
};

const CHANGES: Sign[] = [
  {
    program: started(
      String.raw`(?:rm|rmdir|mv|cp|ln|mkdir|touch|chmod|chown|install|tee|truncate|dd|rsync|unzip|tar|patch|wget|(?:Set|Add)-Content|Out-File|(?:New|Copy|Move|Remove|Rename)-Item)(?![\w-])`,
    ),
  },
  { program: started(String.raw`git\s+(?:clone|init|checkout|pull|reset|clean|apply)\b`) },
  { program: started(String.raw`curl(?=\s)`, ""), behind: /\s(?:-[A-Za-z]*[oO]|--output)\b/ },
  { program: started(String.raw`(?:sed|perl)(?=\s)`, ""), behind: /\s-[A-Za-z]*i/ },
  {
    program: started(
      String.raw`(?:node|python3?|ruby|perl|php|bash|sh|zsh|dash|ksh|pwsh|powershell)(?:\.exe)?(?=\s)`,
    ),
    behind: /\s(?:-[ecr]|-Command|--eval|<<)/i,
  },
];
const REDIRECTION = /(?:^|\D)1?>/;
const HARMLESS_REDIRECTION = /2\s*>\s*(?:&\s*1|\/dev\/null|nul)\b/gi;

const NAMED = String.raw`(?:[ \t]+(?!["']?-|#)(?:"(?:[^"$\x60]|\$(?!\())*"|'[^']*'|\\.|[^\s"'\\;&|<>()\x60])+)`;
const END = String.raw`[ \t]*(?:$|[\n;&)])`;
/** What commands only read: the sources of copies, files that are printed or listed, scripts that are run. */
const READ = new RegExp(
  String.raw`(?:^|[\n;&|])[ \t]*(?:${[
    String.raw`cp(?:[ \t]+-[afnprRuv]+)*${NAMED}+(?=${NAMED}${END})`,
    String.raw`(?:cat|head|tail)(?:[ \t]+-[cn\d]+|${NAMED})+(?=[ \t]*(?:$|[\n;&|>)]))`,
    String.raw`(?:ls|grep)(?:[ \t]+-\w+|${NAMED})+(?=${END})`, // others may be given the names
    `(?:node|python3?|bash|sh)${NAMED}`,
  ].join("|")})`,
  "g",
);

const DESKTOP_CONTROL = [
  /(?:^|[\s;&|("'`\\/])(?:agent-desktop(?:-macos-helper)?|tavren-recorder|screencapture)(?:\.exe)?(?=$|[\s;&|)"'`])/i,
  /\bCGEventCreate(?:MouseEvent|KeyboardEvent|ScrollWheelEvent)?\b/i,
  /\b(?:System\.Windows\.Forms\.SendKeys|SendKeys::SendWait|CopyFromScreen)\b/i,
];

/** Looks for the program first: so a command can't be too long for the time that the guard has. */
function shows(text: string, { program, behind }: Sign): boolean {
  return text.split(/[\n;&|]/).some((segment) => {
    const found = program.exec(segment);
    return found !== null && (behind?.test(segment.slice(found.index + found[0].length)) ?? true);
  });
}

function controlsDesktop(text: string): boolean {
  const script = text.search(/\bosascript\b/i);
  return (
    DESKTOP_CONTROL.some((pattern) => pattern.test(text)) ||
    (script >= 0 && /System Events/i.test(text.slice(script)))
  );
}

function refusedCommand(text: string, guarded: Guarded): string | null {
  if (INSTALLERS.some((sign) => shows(text, sign))) {
    return "External global skill/plugin installer commands are blocked in Tavren Desktop. Use Tavren's isolated external-skill tools instead.";
  }
  if (controlsDesktop(text)) {
    return "Direct execution of OS automation or screen-capture binaries from shell is blocked in Tavren Desktop. Use Tavren's MCP computer-use and recording tools instead.";
  }
  const names = namesIn(text, guarded);
  if (names.privateData()) {
    return "Shell access to Tavren Desktop protected browser profiles, connectors, and account credentials is blocked.";
  }

  const cleaned = text.replace(HARMLESS_REDIRECTION, " ");
  const isInline = shows(cleaned, INLINE_SCRIPT);
  if (isInline && names.quotedPrivateData()) {
    return "Inline scripts targeting Tavren Desktop protected browser profiles, connectors, or account credentials are blocked.";
  }
  if (!REDIRECTION.test(cleaned) && !CHANGES.some((sign) => shows(cleaned, sign))) return null;

  if (names.agentFolder()) {
    return "Shell commands that modify the user's global agent directories are blocked in Tavren Desktop.";
  }
  // Skills come with templates, fonts and scripts to work with.
  if (namesIn(cleaned.replace(READ, ";"), guarded).workspaceFile()) {
    return "Shell commands that modify Tavren-managed workspace skill files are blocked.";
  }
  if (isInline && names.quotedAgentPath()) {
    return "Inline scripts targeting protected global agent directories or workspace skill files are blocked in Tavren Desktop.";
  }
  return null;
}

/** A shell may close a quote before a slash, or open one behind it. */
const SLASH = String.raw`["']?[\\/]["']?`;

const anyOf = (patterns: string[]) => `(?:${patterns.join("|")})`;

/** A path as a shell may write it: with either slash, and blanks escaped. */
function written(path: string): string {
  const names = path.replace(/[\\/]+$/, "").split(/[\\/]+/);
  return names
    .map((name) => name.replace(/[^\w\s-]/g, "\\$&").replace(/\s/g, String.raw`\\?\s`))
    .join(SLASH);
}

/** A variable as sh, PowerShell and cmd write it. */
const variable = (name: string) => String.raw`(?:\$\{?(?:env:)?${name}\}?|%${name}%)`;

/**
 * Claude Code leaves answers that are too long for the model in such a file of its own folder. Only
 * scripts get anything out of them.
 */
const LONG_ANSWER = [
  ...["", "projects", String.raw`[\w-]+`, String.raw`[\w-]+`, "tool-results"],
  String.raw`[\w-]+\.\w+(?=(?:\\?["'\x60])?(?:$|[\s;&|<>),]))`,
].join(SLASH);

/** What a command names of the guarded places. */
function namesIn(command: string, guarded: Guarded) {
  const { env, userDataRoots, ignoresCase, platform } = guarded;
  const text = command
    .replace(/[\\/](?:\.?[\\/])+/g, "/")
    .replace(/(?<![^\s"'`=(<>:])\/[a-z]\//gi, (drive) => fromShell(drive, platform));
  const has = (pattern: string) => new RegExp(pattern, ignoresCase ? "i" : "").test(text);
  const hasPath = (pattern: string) =>
    has(String.raw`(?:^|[\s"'\x60=(/:\\<>])${pattern}(?=$|[\s/\\"'\x60;&|<>):,])`);
  const hasQuoted = (before: string, paths: string[]) =>
    has(String.raw`["'\x60]${before}${anyOf(paths.map(written))}(?=[\\/"'\x60]|$)`);

  const homes = guarded.formsOf(guarded.home);
  const home = anyOf(["~", variable("HOME"), variable("USERPROFILE"), ...homes.map(written)]);
  const inHome = (path: string) => home + SLASH + written(path);

  return {
    privateData() {
      const rootsInHome = userDataRoots.flatMap((root) =>
        homes
          .filter((folder) => guarded.isWithin(root, folder))
          .map((folder) => inHome(guarded.path.relative(folder, root))),
      );
      const settings = anyOf([
        inHome("Library/Application Support"),
        inHome("AppData/Roaming"),
        variable("APPDATA"),
        variable("XDG_CONFIG_HOME"),
      ]);
      const roots = anyOf([
        `${settings}${SLASH}Tavren`,
        variable("TAVREN_GUARD_USER_DATA"),
        String.raw`\.\.${SLASH}\.\.`,
        ...userDataRoots.map(written),
        ...rootsInHome,
      ]);
      return hasPath(roots + SLASH + anyOf(PRIVATE_USER_DATA_PATHS.map(written)));
    },
    quotedPrivateData: () => hasQuoted(String.raw`(?:[^"'\x60]*[\\/])?`, PRIVATE_USER_DATA_PATHS),
    agentFolder() {
      const moved = [env.CLAUDE_CONFIG_DIR, env.CODEX_HOME].filter((path) => path !== undefined);
      const folders = anyOf([
        ...GLOBAL_AGENT_PATHS.map(inHome),
        variable("CLAUDE_CONFIG_DIR"),
        variable("CODEX_HOME"),
        ...moved.filter(Boolean).flatMap((path) => guarded.formsOf(path).map(written)),
      ]);
      return hasPath(`${folders}(?!${LONG_ANSWER})`);
    },
    workspaceFile: () => hasPath(anyOf(WORKSPACE_PATHS.map(written))),
    quotedAgentPath: () =>
      hasQuoted(String.raw`[\\/]?`, [...GLOBAL_AGENT_PATHS, ...WORKSPACE_PATHS]),
  };
}

/** The first value of a flag, given as "--flag value" or "--flag=value". */
function argument(flag: string): string | undefined {
  const args = process.argv.slice(2);
  const values = args.map((arg, index) =>
    arg === flag ? args[index + 1] : arg.startsWith(`${flag}=`) ? arg.slice(flag.length + 1) : "",
  );
  return values.find(Boolean);
}

async function main() {
  let text = "";
  process.stdin.setEncoding("utf8");
  for await (const chunk of process.stdin) text += chunk;

  let input: unknown;
  try {
    input = JSON.parse(text);
  } catch {
    return fail("Tavren guard: invalid hook input JSON.");
  }
  const verdict = evaluateHookInput(input, {
    workspace: argument("--workspace"),
    userData: argument("--user-data"),
  });
  if (verdict.decision === "invalid") fail(`Tavren guard: ${verdict.reason}`);
  if (verdict.decision === "deny") process.stdout.write(`${JSON.stringify(verdict.output)}\n`);
}

function fail(message: string) {
  process.stderr.write(`${message}\n`);
  process.exitCode = 2;
}

const isStarted =
  process.argv[1] !== undefined &&
  exists(process.argv[1]) &&
  realpathSync(process.argv[1]) === realpathSync(fileURLToPath(import.meta.url));
if (isStarted) {
  main().catch((error: unknown) => {
    fail(`Tavren guard error: ${error instanceof Error ? error.message : String(error)}`);
  });
}
