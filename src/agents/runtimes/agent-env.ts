import { delimiter } from "node:path";
import type { Logger } from "../../platform/log.ts";
import { loginVariables, resolveLoginPath } from "./search-path.ts";

/** Where everything lies that the agents are started with. */
export type AgentPaths = {
  /** The folder of the agents' homes and workspaces. */
  homesRoot: string;
  /** The folder of the studio's own tool programs: Node.js and ffmpeg. */
  toolsBin?: string;
  /** Program folders that an agent finds before and after all others. */
  frontBin?: string;
  fallbackBin?: string;
  codexAcpScript: string;
  claudeAcpScript: string;
  /** The skill files that Codex must not load. */
  codexHiddenSkills?(): Promise<string[]>;
  guardNodeBin?: string;
  guardHookScript?: string;
  log?: Pick<Logger, "warn">;
};

export function agentPath(
  loginPath: string,
  toolsBin?: string,
  lastBin?: string,
  firstBin?: string,
): string {
  return [firstBin, toolsBin, loginPath, lastBin].filter(Boolean).join(delimiter);
}

/** The search path of an agent. */
export async function pathFor(paths: AgentPaths): Promise<string> {
  return agentPath(await resolveLoginPath(), paths.toolsBin, paths.fallbackBin, paths.frontBin);
}

const STUDIOS_ALONE = /^(TAVREN_.*|NODE_OPTIONS|NODE_COMPILE_CACHE|UV_THREADPOOL_SIZE)$/;

/** Agents ask the studio for its tools there, which no proxy can. */
const LOOPBACK = "127.0.0.1,localhost";

/**
 * The studio's own environment, less what is the studio's alone, with what the creator's terminal has for
 * agents of theirs.
 */
export function baseEnv(searchPath: string, terminal = loginVariables()): Record<string, string> {
  const env = { ...terminal };
  for (const [name, value] of Object.entries(process.env)) {
    if (value !== undefined && !STUDIOS_ALONE.test(name)) env[name] = value;
  }
  const direct = [env.NO_PROXY ?? env.no_proxy, LOOPBACK].filter(Boolean).join();
  const proxies = { NO_PROXY: direct, no_proxy: direct };
  return { ...env, ...proxies, PATH: searchPath, DISABLE_TELEMETRY: "1", DO_NOT_TRACK: "1" };
}
