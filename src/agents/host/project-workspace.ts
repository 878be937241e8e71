import { join } from "node:path";
import { agentsFolder } from "../runtimes/agent-paths.ts";
import { ProjectWorkspaces } from "../runtimes/workspaces.ts";
import type { AgentHost } from "./agent-host.ts";

/**
 * Finds the folder in which a project's agents work: that of a running one, or else where the next will
 * work. It may not exist yet; null when it can't be known. `host` gives null when there are no agents.
 */
export function projectWorkspace(host: () => AgentHost | null) {
  const left = new ProjectWorkspaces({
    root: join(agentsFolder(), "workspaces"),
    account: () => Promise.reject(new Error("nobody knows who has signed in")),
  });
  return async (projectId: string): Promise<string | null> => {
    const agents = host();
    for (const { sessionId } of agents?.listLive(projectId) ?? []) {
      const folder = agents?.workspaceOf(sessionId);
      if (folder) return folder;
    }
    const next = await agents?.workspaces.workspaceFor(projectId).catch(() => null);
    return next ?? left.dirFor(projectId).catch(() => null);
  };
}
