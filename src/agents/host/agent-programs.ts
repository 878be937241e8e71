/*
 * Builds the registry of agents that the studio can run. One set of paths, one launcher and one
 * client identity serve them all, and the small `adapter` factory joins these to a spec made from
 * the same paths. The order of registration is the order in which the registry lists them, because
 * it keeps them in a Map. One agent gets its adapters through a factory that takes a folder, and
 * another is registered only under a condition.
 */
import { scoped } from "../../core/log.ts";
import { SITE_ORIGIN } from "../../core/origins.ts";
import { application } from "../../platform/identity.ts";
import { appToolsBin } from "../../shell/app-tools.ts";
import { AcpAdapter } from "../runtimes/acp-adapter.ts";
import type { AgentPaths } from "../runtimes/agent-env.ts";
import { agentPaths } from "../runtimes/agent-paths.ts";
import type { AgentToken } from "../runtimes/agent-token.ts";
import { claudeSpec } from "../runtimes/claude-spec.ts";
import { codexSpec } from "../runtimes/codex-spec.ts";
import { workerLauncher } from "../runtimes/launchers.ts";
import { antigravitySpec, geminiSpec, workbuddySpec } from "../runtimes/native-agents.ts";
import { PerFolderAdapter } from "../runtimes/per-folder-adapter.ts";
import type { AgentSpec } from "../runtimes/records.ts";
import { tavrenSpec } from "../runtimes/tavren-spec.ts";
import { AgentRegistry } from "./agent-registry.ts";

const log = scoped("agents");

type Needs = Pick<AgentPaths, "frontBin" | "fallbackBin" | "codexHiddenSkills"> & {
  /** For the product's own agent. */
  token(): Promise<AgentToken | null>;
};

/** The agents that a creator can choose from. */
export function agentPrograms({ token, ...more }: Needs): AgentRegistry {
  const toolsBin = appToolsBin() ?? undefined;
  if (!toolsBin) {
    log.warn("the app has no runtime or ffmpeg of its own: agents use what the computer has");
  }
  const paths = agentPaths({ ...more, toolsBin, log });
  const launcher = workerLauncher();
  const clientInfo = { name: "tavren-desktop", version: application.version };
  const adapter = (spec: AgentSpec, cwd?: string) =>
    new AcpAdapter({ spec, launcher, clientInfo, log, cwd });

  // This spec is made once and shared by the adapters that the factory below makes for single
  // folders. A null folder becomes undefined there, which is how `adapter` is called for the
  // agents without a folder.
  const workbuddy = workbuddySpec(paths);
  const agents = new AgentRegistry()
    .register(adapter(codexSpec(paths)))
    .register(adapter(claudeSpec(paths)))
    .register(adapter(tavrenSpec(paths, { relayUrl: `${SITE_ORIGIN}/api/agent/anthropic`, token })))
    .register(new PerFolderAdapter((cwd) => adapter(workbuddy, cwd ?? undefined)));
  // Away from macOS this agent is listed only when the variable is set.
  if (process.platform === "darwin" || process.env.TAVREN_GEMINI_PATH) {
    agents.register(adapter(geminiSpec(paths)));
  }
  return agents.register(adapter(antigravitySpec(paths)));
}
