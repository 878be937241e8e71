import type { HostEvent } from "../../core/answers/agents.ts";
import { BUSY } from "./turn-work.ts";

/** How long what changes in a project may still come from a turn that has ended. */
const TURN_TAIL_MS = 3000;

/** Knows on which projects agents are at work. */
export class ProjectTurns {
  #tailMs: number;
  #now: () => number;
  /** Projects by the sessions that are in the middle of a turn. */
  #busy = new Map<string, string>();
  /** When the last turn on a project ended. */
  #ended = new Map<string, number>();

  constructor({ tailMs = TURN_TAIL_MS, now = Date.now } = {}) {
    this.#tailMs = tailMs;
    this.#now = now;
  }

  observe(event: HostEvent, projectOf: (sessionId: string) => string | null) {
    if (event.type !== "state_changed") return;
    const { sessionId, status } = event;
    const marked = this.#busy.get(sessionId);
    if (BUSY.has(status)) {
      const projectId = marked ?? projectOf(sessionId);
      if (projectId !== null) this.#busy.set(sessionId, projectId);
    } else if (marked !== undefined) {
      this.#busy.delete(sessionId);
      this.#ended.set(marked, this.#now());
    }
  }

  active(projectId: string): boolean {
    if ([...this.#busy.values()].includes(projectId)) return true;
    const endedAt = this.#ended.get(projectId);
    const isActive = endedAt !== undefined && this.#now() - endedAt < this.#tailMs;
    if (!isActive) this.#ended.delete(projectId);
    return isActive;
  }
}
