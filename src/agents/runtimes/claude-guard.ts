/*
 * Finds a Node binary and a hook script, which together let Claude Code have its tool calls
 * checked before they run. Node is looked for first, so nothing is installed when there is none. A
 * failed install becomes a warning and a null, so the caller gets either a full guard or none.
 */
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { faultMessage } from "../../core/log.ts";
import type { AgentPaths } from "./agent-env.ts";
import { ifExists } from "./runtime-choice.ts";
import { findOnPath, resolveLoginPath } from "./search-path.ts";
import { installScript } from "./studio-command.ts";

const CLAUDE_GUARD_HOOK_FILE = "claude-guard-hook.mjs";
const SOURCE = join(import.meta.dirname, "claude-guard-hook.ts");

/** How Claude Code runs the guard of its tools. */
export type ClaudeGuard = { nodeBin: string; hookScript: string; userData?: string };

export async function installClaudeGuardHook(folder: string): Promise<string> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const path = join(folder, CLAUDE_GUARD_HOOK_FILE);
  await installScript(SOURCE, path);
  return path;
}

/** Null when there is nothing to run the guard with. */
export async function resolveClaudeGuard(paths: AgentPaths): Promise<ClaudeGuard | null> {
  const nodeBin = await findNode(paths);
  if (!nodeBin) return null;
  // A script named in the paths wins, and then nothing is installed. Either way the file must
  // exist, or the result is null.
  const hookScript = paths.guardHookScript ?? (await installOrWarn(paths));
  return hookScript && (await ifExists(hookScript)) ? { nodeBin, hookScript } : null;
}

async function findNode({ guardNodeBin, toolsBin }: AgentPaths): Promise<string | null> {
  // A binary set in the paths is final: when it is missing, the search doesn't go on to the tools
  // folder or the login path.
  if (guardNodeBin) return ifExists(guardNodeBin);
  const name = process.platform === "win32" ? "node.exe" : "node";
  const own = toolsBin ? await ifExists(join(toolsBin, name)) : null;
  return own ?? findOnPath(name, await resolveLoginPath());
}

async function installOrWarn({ homesRoot, log }: AgentPaths): Promise<string | null> {
  try {
    return await installClaudeGuardHook(homesRoot);
  } catch (error) {
    log?.warn(`claude: guard hook could not be installed: ${faultMessage(error)}`);
    return null;
  }
}
