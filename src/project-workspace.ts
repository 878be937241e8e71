import { join } from "node:path";
import type { AgentHost } from "./agents/host/agent-host.ts";
import { agentsFolder } from "./agents/runtimes/agent-paths.ts";
import { ProjectWorkspaces } from "./agents/runtimes/workspaces.ts";

/**
 * Finds the folder in which a project's agents work: that of a running one, or else where the next will
 * work. It may not exist yet; null when it can't be known.
 */
export function projectWorkspace(agents: AgentHost | null) {
  const left = new ProjectWorkspaces({
    root: join(agentsFolder(), "workspaces"),
    account: () => Promise.reject(new Error("nobody knows who has signed in")),
  });
  return async (projectId: string): Promise<string | null> => {
    for (const { sessionId } of agents?.listLive(projectId) ?? []) {
      const folder = agents?.workspaceOf(sessionId);
      if (folder) return folder;
    }
    const next = await agents?.workspaces.workspaceFor(projectId).catch(() => null);
    return next ?? left.dirFor(projectId).catch(() => null);
  };
}
