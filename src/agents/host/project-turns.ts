import type { HostEvent } from "../../core/answers/agents.ts";
import { BUSY } from "./turn-work.ts";

/** How long what changes in a project may still come from a turn that has ended. */
const TURN_TAIL_MS = 3000;

type Needs = {
  tailMs?: number;
  now?: () => number;
  /** Has the paths of a project lead there for as long as agents are at work. */
  usePaths?: (projectId: string) => Disposable | undefined;
};

/** Knows on which projects agents are at work. */
export class ProjectTurns {
  #tailMs: number;
  #now: () => number;
  #usePaths: (projectId: string) => Disposable | undefined;
  /** Projects by the sessions that are in the middle of a turn. */
  #busy = new Map<string, { projectId: string; paths: Disposable | undefined }>();
  /** When the last turn on a project ended. */
  #ended = new Map<string, number>();

  constructor({
    tailMs = TURN_TAIL_MS,
    now = () => performance.now(),
    usePaths = () => undefined,
  }: Needs = {}) {
    this.#tailMs = tailMs;
    this.#now = now;
    this.#usePaths = usePaths;
  }

  observe(event: HostEvent, projectOf: (sessionId: string) => string | null) {
    if (event.type !== "state_changed") return;
    const { sessionId, status } = event;
    const marked = this.#busy.get(sessionId);
    if (BUSY.has(status)) {
      const projectId = marked ? null : projectOf(sessionId);
      if (projectId === null) return;
      this.#busy.set(sessionId, { projectId, paths: this.#usePaths(projectId) });
    } else if (marked) {
      this.#busy.delete(sessionId);
      this.#ended.set(marked.projectId, this.#now());
      marked.paths?.[Symbol.dispose]();
    }
  }

  active(projectId: string): boolean {
    if ([...this.#busy.values()].some((turn) => turn.projectId === projectId)) return true;
    const endedAt = this.#ended.get(projectId);
    const isActive = endedAt !== undefined && this.#now() - endedAt < this.#tailMs;
    if (!isActive) this.#ended.delete(projectId);
    return isActive;
  }
}
