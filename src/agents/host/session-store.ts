import { z } from "zod";
import { JsonStore } from "../../core/json-store.ts";
import { AgentSessionCreate } from "../../core/payloads/agents.ts";

const MAX_SESSIONS = 200;

const { agentId, mode: asked } = AgentSessionCreate.shape;
const mode = asked.unwrap();

const ProjectPrefs = z.object({
  agentId,
  mode: mode.default("edit"),
  model: z.string().optional(),
});
const SessionRecord = z.object({
  sessionId: z.string(),
  agentId,
  projectId: z.string(),
  mode,
  chatId: z.string().optional(),
  model: z.string().optional(),
  /** The agent's own id of the conversation. */
  providerSessionId: z.string().optional(),
  createdAt: z.number(),
  endedAt: z.number().optional(),
});
/** Leaves out what doesn't pass, as of an agent that only a newer version knows. */
const recordOf = <T>(item: z.ZodType<T>) =>
  z.record(z.string(), z.unknown()).transform((all) =>
    Object.fromEntries(
      Object.entries(all).flatMap(([key, value]) => {
        const { data } = item.safeParse(value);
        return data === undefined ? [] : [[key, data] as const];
      }),
    ),
  );
const Sessions = z.object({
  projects: recordOf(ProjectPrefs),
  sessions: recordOf(SessionRecord),
});

export type ProjectPrefs = z.infer<typeof ProjectPrefs>;
export type SessionRecord = z.infer<typeof SessionRecord>;

/** Which agent worked last on each project, and the conversations that can be brought back. */
export class AgentSessionStore {
  #store: JsonStore<z.infer<typeof Sessions>>;
  /** Sessions of earlier runs: those of a run that was killed never got their end. */
  #earlier: ReadonlySet<string>;

  constructor(file: string) {
    this.#store = new JsonStore(file, Sessions, { projects: {}, sessions: {} });
    this.#earlier = new Set(Object.keys(this.#store.get().sessions));
  }

  projectPrefs(projectId: string): ProjectPrefs | undefined {
    const { projects } = this.#store.get();
    return Object.hasOwn(projects, projectId) ? projects[projectId] : undefined;
  }

  rememberProject(projectId: string, prefs: ProjectPrefs) {
    const { projects } = this.#store.get();
    this.#store.update({ projects: { ...projects, [projectId]: prefs } });
  }

  recordSession(record: SessionRecord) {
    const all = { ...this.#store.get().sessions, [record.sessionId]: record };
    const surplus = Object.keys(all).length - MAX_SESSIONS;
    const byAge = Object.values(all).sort((a, b) => a.createdAt - b.createdAt);
    // A conversation that goes on has a record for each time, of which the last brings it back.
    const last = new Map(byAge.map((one) => [one.providerSessionId, one]));
    const isNeeded = (one: SessionRecord) =>
      Number(one.providerSessionId !== undefined && last.get(one.providerSessionId) === one);
    const ended = byAge
      .filter(({ endedAt, sessionId }) => endedAt !== undefined || this.#earlier.has(sessionId))
      .sort((a, b) => isNeeded(a) - isNeeded(b));
    for (const { sessionId } of ended.slice(0, Math.max(surplus, 0))) delete all[sessionId];
    this.#store.update({ sessions: all });
  }

  /** From now on the session can be brought back, by the agent's own id. */
  noteConversation(sessionId: string, providerSessionId: string) {
    const known = this.#store.get().sessions[sessionId]?.providerSessionId;
    if (known !== providerSessionId) this.#change(sessionId, { providerSessionId });
  }

  endSession(sessionId: string) {
    this.#change(sessionId, { endedAt: Date.now() });
  }

  #change(sessionId: string, news: Partial<SessionRecord>) {
    const { sessions } = this.#store.get();
    const record = sessions[sessionId];
    if (!record) return;
    this.#store.update({ sessions: { ...sessions, [sessionId]: { ...record, ...news } } });
  }

  /** The newest first. */
  sessionsFor(projectId: string): SessionRecord[] {
    return Object.values(this.#store.get().sessions)
      .filter((record) => record.projectId === projectId)
      .sort((a, b) => b.createdAt - a.createdAt);
  }
}
