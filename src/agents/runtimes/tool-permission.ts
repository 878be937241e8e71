import type { AgentMode, ConfirmationKind } from "../../core/answers/agents.ts";
import { V3_TOOL_IDS, V3_TOOLS } from "../../studio/tool-table.ts";
import { asRecord } from "./loosely.ts";

/** The name under which every agent session gets the studio's tools. */
export const TAVREN_MCP_NAME = "tavren_desktop";
export const TAVREN_MCP_NAMES: readonly string[] = [TAVREN_MCP_NAME, "tavren", "tavren-preview"];

const READ_PREFIXES = [
  "get_",
  "list_",
  "read_",
  "search_",
  "capture_",
  "review_",
  "inspect_",
  "find_",
  "preview_",
];
const PAID_PREFIXES = ["generate_", "submit_"];
const DESTRUCTIVE_PREFIXES = ["delete_", "remove_", "reset_"];

export const CHARGING_TOOLS: ReadonlySet<string> = new Set(
  V3_TOOLS.filter(({ charges }) => charges).map(({ id }) => id),
);
/** The actions for which a charging tool charges; one that is not here always does. */
const CHARGES_ONLY_WHEN = new Map<string, string[]>([
  ["get_transcript", []],
  ["rough_cut", []],
  ["manage_voices", ["clone", "design"]],
]);

export type ToolAnnotation = {
  readOnly: boolean;
  paid: boolean;
  localFile: boolean;
  destructive: boolean;
};

const LOOKING_TOOLS =
  "get_state capture_frame review_sequence visual_brief read_editing_guide read_frame read_skill " +
  "get_icons wait_jobs list_models list_voices list_projects list_assets list_frames list_skills " +
  "search_assets search_stock create_browser_handoff look open_page browser_open browser_read " +
  "browser_snapshot browser_wait list_publish_accounts computer_observe watch_cut ask_user " +
  "save_edit_plan search_external_skills inspect_external_skill draft_local_skill";
const CHANGING_TOOLS =
  "render_frames mount_code_stage browser_act browser_tabs assisted_publish computer_act " +
  "computer_pointer computer_window record_screen capture_page save_image download_video " +
  "render_graphic install_external_skill manage_external_skills export_local_skill";

/** What the prefix of a name would tell wrongly. */
const EXPLICIT = new Map<string, Partial<ToolAnnotation>>([
  ...LOOKING_TOOLS.split(" ").map((name) => [name, { readOnly: true }] as const),
  ...CHANGING_TOOLS.split(" ").map((name) => [name, { readOnly: false }] as const),
  ["clone_voice", { paid: true }],
  ["design_voice", { paid: true }],
  ["import_stock", { paid: false }],
  ["import_media", { localFile: true }],
  ["delete_voice", { destructive: true }],
  ["switch_project", { destructive: true }],
]);

const LOOKING_KINDS = new Set(["read", "search", "think", "fetch"]);
const BROWSER_PROFILE_GATED_TOOLS = new Set([
  "browser_open",
  "browser_read",
  "browser_snapshot",
  "browser_act",
  "browser_wait",
]);

export type PermissionDecision = { action: "allow" } | { action: "reject"; reason: string };

/** How agents write a tool's name, most certain first. The group is the tool's own name. */
const WRITTEN_NAMES = [
  ...TAVREN_MCP_NAMES.flatMap((server) => [`${pluginPrefix(server)}(.+)`, `mcp__${server}__(.+)`]),
  "mcp__[^_]+(?:_[^_]+)*__(.+)",
  ".*__(.*)",
  ...TAVREN_MCP_NAMES.map((server) => `${server}[/.](.+)`),
].map((pattern) => new RegExp(`^${pattern}$`, "s"));

/** Begins the name of a tool whose server came with a plugin of the agent. */
function pluginPrefix(server: string): string {
  return `mcp__plugin_[A-Za-z0-9_-]+_${server.replace(/\W/g, "\\$&")}__`;
}

/** A tool's own name, without the server that agents write before it. */
export function bareToolName(name: string): string {
  for (const written of WRITTEN_NAMES) {
    const own = written.exec(name)?.[1];
    if (own !== undefined) return own;
  }
  return name;
}

/** Whether a name belongs to a tool of the studio's own server. */
export function isTavrenTool(name: string, servers = TAVREN_MCP_NAMES): boolean {
  return servers.some(
    (server) =>
      [`mcp__${server}__`, `${server}__`, `${server}/`, `${server}.`].some((prefix) =>
        name.startsWith(prefix),
      ) || new RegExp(`^${pluginPrefix(server)}`).test(name),
  );
}

/** Some agents join server and tool by single underscores: the usual way to write such a name. */
export function tavrenToolFromJoined(name: string): string | null {
  const byLength = TAVREN_MCP_NAMES.toSorted((a, b) => b.length - a.length);
  for (const server of byLength) {
    const tool = name.startsWith(`mcp_${server}_`) ? name.slice(`mcp_${server}_`.length) : "";
    if (tool) return `mcp__${server}__${tool}`;
  }
  return null;
}

const hasPrefix = (name: string, prefixes: string[]) =>
  prefixes.some((prefix) => name.startsWith(prefix));

/** Whether a call spends the creator's credits. */
export function chargeOf(toolName: string, args?: unknown): boolean {
  const name = bareToolName(toolName);
  if (CHARGING_TOOLS.has(name)) {
    const actions = CHARGES_ONLY_WHEN.get(name);
    return !actions || actions.includes(asRecord(args).action as string);
  }
  if (V3_TOOL_IDS.has(name)) return false;
  return EXPLICIT.get(name)?.paid ?? hasPrefix(name, PAID_PREFIXES);
}

export function annotateTool(toolName: string): ToolAnnotation {
  const name = bareToolName(toolName);
  const explicit = EXPLICIT.get(name);
  return {
    readOnly: explicit?.readOnly ?? hasPrefix(name, READ_PREFIXES),
    paid: CHARGING_TOOLS.has(name) || chargeOf(name),
    localFile: explicit?.localFile ?? false,
    destructive: explicit?.destructive ?? hasPrefix(name, DESTRUCTIVE_PREFIXES),
  };
}

export function isToolAllowedInMode(toolName: string, mode: AgentMode, args?: unknown): boolean {
  if (mode === "edit") return true;
  const name = bareToolName(toolName);
  if (name === "manage_external_skills" || name === "browser_tabs") {
    return asRecord(args).action === "list";
  }
  if (name === "read_body") {
    const { follow, file } = asRecord(args);
    return !follow && !file; // else it changes the timeline, or writes
  }
  return annotateTool(name).readOnly && !chargeOf(name, args);
}

/** What the creator is asked before a call runs; null when nothing. */
export function confirmationFor(toolName: string, args?: unknown): ConfirmationKind | null {
  const name = bareToolName(toolName);
  const { action, profile } = asRecord(args);
  const controlsBrowser = profile === "ephemeral" ? null : "browser_control";

  if (BROWSER_PROFILE_GATED_TOOLS.has(name)) return controlsBrowser;
  switch (name) {
    case "install_external_skill":
      return "load_external_skill";
    case "manage_external_skills":
      if (action === "promote" || action === "update") return "load_external_skill";
      return action === "remove" ? "delete_for_good" : null;
    case "assisted_publish":
      return "publish_video";
    case "browser_tabs":
      return action === "list" ? null : controlsBrowser;
    case "computer_observe":
      return action === "status" ? null : "computer_use";
    case "computer_act":
    case "computer_pointer":
    case "computer_window":
      return "computer_use";
    case "record_screen":
      return action === "start" ? "computer_use" : null;
    case "save_user_skill":
      return "save_to_account";
  }
  if (name.startsWith("delete_") || (name.startsWith("manage_") && action === "delete")) {
    return "delete_for_good";
  }
  return chargeOf(name, args) ? "spend_credits" : null;
}

/** Answers an agent program that asks whether it may run a tool. */
export function decidePermission(question: {
  toolName?: string;
  toolKind?: string;
  mode: AgentMode;
  input?: unknown;
}): PermissionDecision {
  const { toolName = "", toolKind = "", mode, input } = question;
  const allowed =
    mode === "edit" ||
    (isTavrenTool(toolName)
      ? isToolAllowedInMode(toolName, mode, input)
      : LOOKING_KINDS.has(toolKind));
  if (allowed) return { action: "allow" };
  return {
    action: "reject",
    reason: "plan mode is read-only; switch to edit mode to apply changes",
  };
}

/** The files that a call of import_media names. */
export function importMediaPaths(args: unknown): string[] {
  const { paths } = asRecord(args);
  if (!Array.isArray(paths)) return [];
  return paths.filter((path): path is string => typeof path === "string" && path.trim() !== "");
}

/** Whether a call of import_media names nothing and so is the site's to answer. */
export function importMediaAsksForToken(args: unknown): boolean {
  const paths = asRecord(args).paths ?? [];
  return Array.isArray(paths) && paths.length === 0;
}
