import type { AgentSessionStatus, HostEvent } from "../../core/answers/agents.ts";
import { workEnded, workStarted } from "../../core/running-work.ts";

/** In the middle of a turn. */
export const BUSY: ReadonlySet<AgentSessionStatus> = new Set(["running", "awaiting_approval"]);

/** Has the window that a session belongs to ask before it closes in the middle of a turn. */
export function turnWork(ownerOf: (sessionId: string) => number | null) {
  const owners = new Map<string, number>();

  return (event: HostEvent) => {
    if (event.type !== "state_changed") return;
    const { sessionId, status } = event;
    const id = `agent:${sessionId}`;
    const marked = owners.get(sessionId);
    if (BUSY.has(status)) {
      const owner = marked === undefined ? ownerOf(sessionId) : null;
      if (owner === null) return;
      owners.set(sessionId, owner);
      workStarted(owner, id, "agent");
    } else if (marked !== undefined) {
      owners.delete(sessionId);
      workEnded(marked, id);
    }
  };
}
