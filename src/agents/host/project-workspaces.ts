import { join } from "node:path";
import { agentsFolder } from "../runtimes/agent-paths.ts";
import { ProjectWorkspaces } from "../runtimes/workspaces.ts";
import type { AgentHost } from "./agent-host.ts";

/**
 * Finds the folder in which a project's agents work: that of a running one, or else where the next will
 * work. It may not exist yet. Then come those in which they have worked for other accounts. `host` gives
 * null when there are no agents.
 */
export function projectWorkspaces(host: () => AgentHost | null) {
  const left = new ProjectWorkspaces({
    root: join(agentsFolder(), "workspaces"),
    account: () => Promise.reject(new Error("nobody knows who has signed in")),
  });
  async function current(projectId: string): Promise<string> {
    const agents = host();
    for (const { sessionId } of agents?.listLive(projectId) ?? []) {
      const folder = agents?.workspaceOf(sessionId);
      if (folder) return folder;
    }
    const next = await agents?.workspaces.workspaceFor(projectId).catch(() => null);
    return next ?? left.dirFor(projectId);
  }
  return async (projectId: string): Promise<string[]> => [
    ...new Set([await current(projectId), ...(await left.everyDirFor(projectId))]),
  ];
}
