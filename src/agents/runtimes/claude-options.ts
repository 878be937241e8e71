import { realpath } from "node:fs/promises";
import { join } from "node:path";
import { parse, readText } from "../../platform/files/read-files.ts";
import type { ClaudeGuard } from "./claude-guard.ts";
import { GLOBAL_AGENT_PATHS, privateFolders, WORKSPACE_SKILL_PATHS } from "./claude-guard-hook.ts";
import { asRecord } from "./loosely.ts";

/** Plugins that would bring the studio's tools a second time. */
const EXTERNAL_TAVREN_PLUGIN_IDS = ["tavren@tavren-marketplace", "tavren@tavren-preview"];

const CLAUDE_FILE_WRITE_TOOLS = ["Write", "Edit", "NotebookEdit"];
const CLAUDE_SETTING_SOURCES = ["project"];
const GUARDED_TOOLS = "Read|Grep|Glob|Write|Edit|MultiEdit|NotebookEdit|Bash|PowerShell";
const GUARD_TIMEOUT_SEC = 5;
/**
 * In the workspace: Claude Code's plans and what it learns of the creator. It would write both among its own
 * settings, which the rules refuse.
 */
const PLANS_FOLDER = "plans";
const MEMORY_FOLDER = "memory";

/** The studio asks the creator itself, so Claude Code must not; nor may it bring tools of its own. */
export const MANAGED_CLAUDE_SETTINGS = {
  enabledPlugins: Object.fromEntries(EXTERNAL_TAVREN_PLUGIN_IDS.map((id) => [id, false])),
  permissions: {
    allow: [] as string[],
    ask: [] as string[],
    deny: [] as string[],
    defaultMode: "bypassPermissions",
  },
  skipDangerousModePermissionPrompt: true,
  syncClaudeAiSkills: false,
  syncClaudeAiPlugins: false,
};

/** By what the creator's own Claude Code reaches its service: a company's, or that of another maker. */
const SERVICE_SETTINGS = ["env", "apiKeyHelper", "awsAuthRefresh", "awsCredentialExport"];

type Extra = {
  guard?: ClaudeGuard | null;
  availableModels?: string[];
  service?: Record<string, unknown>;
};

/** A path as a pattern that matches nothing else. */
export function globLiteral(path: string): string {
  return path.replaceAll("\\", "/").replace(/[*?[\]{}()!+@|]/g, "[$&]");
}

/**
 * Claude Code takes a rule for an absolute path only when two slashes begin it, and knows a drive of Windows
 * as "/c".
 */
export function claudeAbsoluteRulePath(path: string): string {
  const literal = globLiteral(path)
    .replace(/\/+$/, "")
    .replace(/^([A-Za-z]):/, (_, drive: string) => `/${drive.toLowerCase()}`);
  return literal.startsWith("/") ? `/${literal}` : `//${literal}`;
}

/** A file as it is, a folder with all that it holds. */
const wholeOf = (path: string) => (path.endsWith(".json") ? path : `${path}/**`);

const GLOBAL_AGENT_DENY_PATTERNS = GLOBAL_AGENT_PATHS.map((path) => `~/${wholeOf(path)}`);
const WORKSPACE_SKILL_DENY_REL_PATTERNS = WORKSPACE_SKILL_PATHS.map(wholeOf);

export function claudePermissionDenyRules(workspace: string): string[] {
  const own = claudeAbsoluteRulePath(workspace);
  const paths = [
    ...GLOBAL_AGENT_DENY_PATTERNS,
    ...WORKSPACE_SKILL_DENY_REL_PATTERNS.map((path) => `${own}/${path}`),
    ...WORKSPACE_SKILL_DENY_REL_PATTERNS.map((path) => `/${path}`),
  ];
  return CLAUDE_FILE_WRITE_TOOLS.flatMap((tool) => paths.map((path) => `${tool}(${path})`));
}

/** Files that prompts and skills mention with "@" pass by the guard: only rules stop them. */
function readRules(workspace: string, userData?: string): string[] {
  const folders = privateFolders(workspace, userData);
  return folders.map((folder) => `Read(${claudeAbsoluteRulePath(folder)}/**)`);
}

/** The creator's settings stay out of the studio's sessions, but for these. */
export async function creatorsService(configHome: string): Promise<Record<string, unknown>> {
  const settings = asRecord(parse(await readText(join(configHome, "settings.json"))));
  const env = asRecord(settings.env);
  // The studio's programs come first, and its tools wait for the creator or render for long.
  for (const name of ["PATH", "MCP_TOOL_TIMEOUT"]) delete env[name];
  return Object.fromEntries(
    SERVICE_SETTINGS.filter((name) => settings[name]).map((name) => [name, settings[name]]),
  );
}

/** What a Claude Code session in a workspace is opened with. */
export function claudeSessionOptions(workspace: string, extra: Extra = {}) {
  const { guard, availableModels, service } = extra;
  const { permissions } = MANAGED_CLAUDE_SETTINGS;
  const deny = [...claudePermissionDenyRules(workspace), ...readRules(workspace, guard?.userData)];
  return {
    settingSources: [...CLAUDE_SETTING_SOURCES],
    strictMcpConfig: true,
    settings: {
      ...MANAGED_CLAUDE_SETTINGS,
      permissions: { ...permissions, deny },
      ...(availableModels?.length && { availableModels: [...availableModels] }),
      claudeMdExcludes: [`!${globLiteral(workspace)}/**`],
      plansDirectory: PLANS_FOLDER,
      autoMemoryDirectory: join(workspace, MEMORY_FOLDER),
      useAutoModeDuringPlan: false, // else its service decides what may run then, not the studio
      ...service,
      ...(guard && guardSettings(workspace, guard, service?.env)),
    },
  };
}

function guardSettings(workspace: string, guard: ClaudeGuard, env?: unknown) {
  const { nodeBin, hookScript, userData } = guard;
  const ofUserData = userData ? ["--user-data", userData] : [];
  const hook = {
    type: "command",
    command: nodeBin,
    args: [hookScript, "--workspace", workspace, ...ofUserData],
    timeout: GUARD_TIMEOUT_SEC,
    onFailure: "block",
  };
  return {
    env: {
      ...asRecord(env),
      TAVREN_GUARD_WORKSPACE: workspace,
      ...(userData && { TAVREN_GUARD_USER_DATA: userData }),
    },
    hooks: {
      PreToolUse: [{ matcher: GUARDED_TOOLS, hooks: [hook] }],
      PreSkillShellCommand: [{ hooks: [hook] }],
    },
  };
}

/** The same as the `_meta` record of a session. Rules hold for real paths, not for links. */
export async function claudeSessionMeta(cwd: string, extra?: Extra) {
  const workspace = await realpath(cwd).catch(() => cwd);
  return { claudeCode: { options: claudeSessionOptions(workspace, extra) } };
}
