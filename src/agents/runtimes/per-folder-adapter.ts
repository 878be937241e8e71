/*
 * Spreads the sessions of one agent over an adapter for each folder, while a base adapter answers
 * what concerns no folder. Connecting, learning models and opening a session run inside #hold,
 * which makes the folder's adapter if there is none and counts the call. Open sessions are counted
 * as well, and later calls find their adapter by the session's id. When a call ends or a session
 * is left, #release disposes the adapter if both counts are zero. The list of models is kept
 * beyond the folders that it came from.
 */
import type {
  AgentAdapter,
  AgentEventSink,
  AgentSessionInfo,
  AgentSessionOptions,
  ConfigPatch,
  ModelList,
  PromptImage,
} from "./records.ts";

type Folder = {
  adapter: AgentAdapter;
  sessions: number;
  /** Calls under way. */
  pending: number;
  /**
   * The list last taken from this adapter, compared by identity and not by content.
   */
  seenModels?: ModelList;
};
type Session = {
  cwd: string;
  /**
   * The folder itself, not only its path: after a disposal the same path may lead to a new one.
   */
  folder: Folder;
  /** Set when it is over; settles when its folder has been left. */
  left?: Promise<void>;
};

/** An agent whose program works in one folder: each folder gets an adapter of its own while it is in use. */
export class PerFolderAdapter implements AgentAdapter {
  #make: (cwd: string | null) => AgentAdapter;
  /** Answers whatever needs no folder. */
  #base: AgentAdapter;
  #folders = new Map<string, Folder>();
  #sessions = new Map<string, Session>();
  /** Those that are being disposed: their programs may take a while to end. */
  #leaving = new Set<AgentAdapter>();
  #lastModels: ModelList | null = null;

  constructor(make: (cwd: string | null) => AgentAdapter) {
    this.#make = make;
    this.#base = make(null);
  }

  get id() {
    return this.#base.id;
  }

  get name() {
    return this.#base.name;
  }

  detect() {
    return this.#base.detect();
  }

  authMethods() {
    return this.#base.authMethods();
  }

  authenticate(methodId: string, signal?: AbortSignal) {
    return this.#base.authenticate(methodId, signal);
  }

  async install(signal?: AbortSignal) {
    if (!this.#base.install) throw new Error(`${this.name} is not installed by Tavren`);
    await this.#base.install(signal);
  }

  connect(cwd: string, signal?: AbortSignal) {
    return this.#hold(cwd, ({ adapter }) => adapter.connect(cwd, signal));
  }

  async learnModels(cwd: string, options: { fresh?: boolean; signedIn?: boolean } = {}) {
    const { fresh = false } = options;
    // A list that isn't empty answers for all folders, so no adapter is started for it.
    if (!fresh && this.#lastModels?.options.length) return;
    // Idle adapters go first, so that the folder gets a new one to ask. If its adapter is in use,
    // that one is asked.
    if (fresh) await this.#disposeIdle();
    await this.#hold(cwd, async (folder) => {
      await folder.adapter.learnModels?.(cwd, options);
      this.#noteModels(folder, fresh);
    });
  }

  models(): ModelList | null {
    for (const folder of this.#folders.values()) this.#noteModels(folder);
    return this.#lastModels;
  }

  createSession(options: AgentSessionOptions, sink: AgentEventSink): Promise<AgentSessionInfo> {
    const { cwd, sessionId } = options;
    return this.#hold(cwd, async (folder) => {
      const info = await folder.adapter.createSession(options, (event) => {
        sink(event);
        // The caller has heard the event by now. An ordinary close may come by here too; #leave
        // lets a session count only once.
        const hasClosed = event.type === "state_changed" && event.status === "closed";
        const session = hasClosed && this.#sessions.get(sessionId);
        if (session) void this.#leave(sessionId, session); // the agent may have ended it by itself
      });
      // Counted while the call is still pending, so the folder is never without a claim in
      // between. A refused session throws before this and isn't counted.
      folder.sessions++;
      this.#sessions.set(sessionId, { cwd, folder });
      return info;
    });
  }

  /**
   * Being async turns the error about an unknown session into a rejection.
   */
  async prompt(sessionId: string, text: string, images?: PromptImage[]) {
    return this.#adapterOf(sessionId).prompt(sessionId, text, images);
  }

  async cancel(sessionId: string) {
    await this.#adapterOf(sessionId).cancel(sessionId);
  }

  async setConfig(sessionId: string, patch: ConfigPatch) {
    await this.#adapterOf(sessionId).setConfig(sessionId, patch);
  }

  async closeSession(sessionId: string) {
    const session = this.#sessions.get(sessionId);
    if (!session) return;
    try {
      await session.folder.adapter.closeSession(sessionId);
    } finally {
      // The folder is left even when closing fails; the caller still gets the error.
      await this.#leave(sessionId, session);
    }
  }

  async dispose() {
    const used = Array.from(this.#folders.values(), ({ adapter }) => adapter);
    // Cleared before anything is awaited, so that calls ending meanwhile no longer find their
    // folder and don't dispose its adapter again.
    this.#folders.clear();
    this.#sessions.clear();
    const all = [this.#base, ...used, ...this.#leaving];
    await Promise.all(all.map((adapter) => this.#dispose(adapter)));
  }

  async #dispose(adapter: AgentAdapter) {
    this.#leaving.add(adapter);
    // A failing disposal is passed over: it must not keep the others from being awaited, nor this
    // adapter in the set.
    await adapter.dispose().catch(() => {});
    this.#leaving.delete(adapter);
  }

  #adapterOf(sessionId: string): AgentAdapter {
    const session = this.#sessions.get(sessionId);
    if (!session) throw new Error(`unknown session ${sessionId}`);
    return session.folder.adapter;
  }

  #leave(sessionId: string, session: Session): Promise<void> {
    const leave = async () => {
      // The session may have been dropped with its folder, or its id given to another one; then
      // there is nothing to count down.
      if (this.#sessions.get(sessionId) !== session) return;
      this.#sessions.delete(sessionId);
      session.folder.sessions--;
      await this.#release(session.cwd, session.folder);
    };
    // A closed event and closeSession may both come here. The second gets the promise of the
    // first, so the count falls once and both wait for the same disposal.
    session.left ??= leave();
    return session.left;
  }

  /** Keeps the folder's adapter for as long as the work takes. */
  async #hold<T>(cwd: string, work: (folder: Folder) => Promise<T>): Promise<T> {
    // Nothing is awaited between looking up and storing, so calls that come together share one
    // adapter.
    const folder = this.#folders.get(cwd) ?? { adapter: this.#make(cwd), sessions: 0, pending: 0 };
    this.#folders.set(cwd, folder);
    folder.pending++;
    try {
      // Without the await the count would fall as soon as the work had begun.
      return await work(folder);
    } finally {
      folder.pending--;
      await this.#release(cwd, folder);
    }
  }

  async #release(cwd: string, folder: Folder) {
    // The last test spares a folder that was taken out already, or whose path now belongs to a
    // newer one.
    if (folder.sessions > 0 || folder.pending > 0 || this.#folders.get(cwd) !== folder) return;
    // Taken out before the wait, so that a call during the disposal gets a new adapter instead of
    // the ending one.
    this.#folders.delete(cwd);
    await this.#dispose(folder.adapter);
  }

  async #disposeIdle() {
    const idle = [...this.#folders].filter(
      ([, { adapter, sessions, pending }]) =>
        pending === 0 && (sessions === 0 || adapter.idle?.() === true),
    );
    for (const [cwd, folder] of idle) {
      this.#folders.delete(cwd);
      // These sessions end with their adapter; a later prompt to one fails as an unknown session.
      for (const [id, session] of this.#sessions) {
        if (session.folder === folder) this.#sessions.delete(id);
      }
    }
    await Promise.all(idle.map(([, { adapter }]) => this.#dispose(adapter)));
  }

  #noteModels(folder: Folder, force = false) {
    const models = folder.adapter.models?.();
    // A list seen before is skipped, so that reading all folders again doesn't put an older one
    // back over a newer. Force lets it count once more.
    if (!models || (models === folder.seenModels && !force)) return;
    folder.seenModels = models;
    // An empty list is taken only when there is none yet: after a list with one model, an empty
    // one changes nothing.
    if (models.options.length > 0 || !this.#lastModels) this.#lastModels = models;
  }
}
