import { join } from "node:path";
import { folder } from "../../platform/identity.ts";
import type { AgentPaths } from "./agent-env.ts";

const adapterScript = (name: string) =>
  join(folder("application"), "node_modules", "@agentclientprotocol", name, "dist", "index.js");

/** The folder of all that the studio keeps for agents. */
export const agentsFolder = () => join(folder("userData"), "agents");

/** Where the agents of this computer find what they are started with. */
export function agentPaths(more: Partial<AgentPaths> = {}): AgentPaths {
  return {
    homesRoot: agentsFolder(),
    codexAcpScript: adapterScript("codex-acp"),
    claudeAcpScript: adapterScript("claude-agent-acp"),
    ...more,
  };
}
