/*
 * Holds the open sessions in one table and routes traffic through it in both directions. Calls
 * from the application find their session by session id, while updates and permission questions
 * from an agent's process are matched by that process and the agent's own session id. Processes
 * are left to AgentRuntimes, and installing and signing in to AgentSetup; callbacks given to them
 * in the constructor lead back here. A session enters the table before it is opened and leaves it
 * through its onOver callback.
 */
import { scoped } from "../../core/log.ts";
import type { Logger } from "../../platform/log.ts";
import { type AgentRuntime, AgentRuntimes } from "./agent-runtimes.ts";
import { AgentSession } from "./agent-session.ts";
import { AgentSetup } from "./agent-setup.ts";
import type { runLoginCommand } from "./commands.ts";
import type { AgentLauncher } from "./launchers.ts";
import { asRecord } from "./loosely.ts";
import type {
  AgentAdapter,
  AgentEventSink,
  AgentSessionOptions,
  AgentSpec,
  ConfigPatch,
  ModelList,
  PromptImage,
} from "./records.ts";

export const ACP_TIMEOUTS = {
  initialize: 60_000,
  authenticate: 600_000,
  newSession: 60_000,
  loadSession: 120_000,
  closeSession: 15_000,
  /** For a cancelled turn to end before it is abandoned. */
  cancelGrace: 5000,
};

type Log = Pick<Logger, "info" | "warn">;

type Needs = {
  spec: AgentSpec;
  launcher: AgentLauncher;
  clientInfo: { name: string; version: string };
  /** The working folder of the agent's process. */
  cwd?: string;
  timeouts?: Partial<typeof ACP_TIMEOUTS>;
  log?: Log;
  runLogin?: typeof runLoginCommand;
  runInstall?: typeof runLoginCommand;
};

/** An agent that speaks the Agent Client Protocol: its processes and its sessions. */
export class AcpAdapter implements AgentAdapter {
  readonly id: AgentSpec["id"];
  readonly name: string;
  #spec: AgentSpec;
  #timeouts: typeof ACP_TIMEOUTS;
  #runtimes: AgentRuntimes;
  #setup: AgentSetup;
  #log: Log;
  #sessions = new Map<string, AgentSession>();
  /** How many sessions are being opened. */
  #opening = 0;
  /** The last model list that any session reported. */
  #reported: ModelList | null = null;
  /**
   * An arrow function, so that it keeps its `this` when handed to the setup and to each session.
   * The last report wins, whoever made it.
   */
  #noteModels = (models: ModelList) => {
    this.#reported = models;
  };

  constructor(needs: Needs) {
    const { spec, launcher, clientInfo, cwd, runLogin, runInstall } = needs;
    const { log = scoped("agents") } = needs;
    const about = (text: string) => `[agent:${spec.id}] ${text}`;
    this.id = spec.id;
    this.name = spec.name;
    this.#log = {
      info: (text) => log.info(about(text)),
      warn: (text) => log.warn(about(text)),
    };
    this.#spec = spec;
    // A timeout that is left out keeps its default: `{ cancelGrace: 100 }` changes that one alone.
    this.#timeouts = { ...ACP_TIMEOUTS, ...needs.timeouts };
    this.#runtimes = new AgentRuntimes({
      spec,
      launcher,
      clientInfo,
      cwd,
      log: this.#log,
      initializeMs: this.#timeouts.initialize,
      onSessionUpdate: (runtime, params) => this.#onSessionUpdate(runtime, params),
      onRequestPermission: (runtime, params) => this.#onRequestPermission(runtime, params),
      isBusy: (runtime) => this.#sessionsOf(runtime).some(({ isBusy }) => isBusy),
      hasSessions: () => this.#sessions.size > 0,
      isHeld: (runtime, id) => this.#sessionFor(runtime, id) !== undefined,
      onGone: (runtime, reason) => {
        // The list is a copy, so a session may take itself out of the table while this loop runs.
        for (const session of this.#sessionsOf(runtime)) session.lost(reason);
      },
    });
    this.#setup = new AgentSetup({
      spec,
      runtimes: this.#runtimes,
      timeouts: this.#timeouts,
      log: this.#log,
      runLogin,
      runInstall,
      onModels: this.#noteModels,
    });
  }

  detect() {
    return this.#spec.detect();
  }

  models() {
    return this.#reported;
  }

  /**
   * True also when there are no sessions. A session that is still waiting for its runtime isn't in
   * the table yet and doesn't count here.
   */
  idle() {
    return [...this.#sessions.values()].every(({ isBusy }) => !isBusy);
  }

  async warm() {
    await this.#runtimes.retireStale();
    await this.#runtimes.ensureRuntime();
  }

  dispose() {
    return this.#runtimes.dispose();
  }

  install(signal?: AbortSignal) {
    return this.#setup.install(signal);
  }

  authMethods() {
    return this.#setup.authMethods();
  }

  authenticate(methodId: string, signal?: AbortSignal) {
    return this.#setup.authenticate(methodId, signal);
  }

  connect(cwd: string, signal?: AbortSignal) {
    return this.#setup.connect(cwd, signal);
  }

  async learnModels(cwd: string, options: { fresh?: boolean; signedIn?: boolean } = {}) {
    // An agent that signs in on start is asked only once the caller says it is signed in. With
    // `fresh`, neither this nor an already known list holds the question back.
    const mayAsk = !this.#spec.signInOnStart || options.signedIn;
    if (!options.fresh && (this.#reported || !mayAsk)) return;
    // The shared runtime is ended only when no session is busy or being opened. `idle` alone would
    // miss the ones that aren't in the table yet.
    if (options.fresh && this.#opening === 0 && this.idle()) await this.#runtimes.endShared();
    await this.#setup.learnModels(cwd);
  }

  // Sessions

  async createSession(options: AgentSessionOptions, sink: AgentEventSink) {
    this.#opening++;
    try {
      return await this.#open(options, sink);
    } finally {
      this.#opening--;
    }
  }

  async #open(options: AgentSessionOptions, sink: AgentEventSink) {
    const { sessionId } = options;
    const inUse = `session ${sessionId} already exists`;
    if (this.#sessions.has(sessionId)) throw new Error(inUse);
    const earlier = options.resumeProviderSessionId;
    // A conversation can be resumed only after an earlier closing of it has finished.
    if (earlier) await this.#runtimes.untilClosed(earlier);
    await this.#runtimes.retireStale();
    const runtime = await this.#runtimes.forSession();
    // The id is looked up again because others may run during the waits above. If two calls for
    // "a" both pass the first check, the first to get here registers its session; the second gives
    // its runtime back and throws.
    if (this.#sessions.has(sessionId)) {
      await this.#runtimes.leave(runtime);
      throw new Error(inUse);
    }
    const session = new AgentSession(runtime, options, sink, {
      spec: this.#spec,
      runtimes: this.#runtimes,
      setup: this.#setup,
      timeouts: this.#timeouts,
      log: this.#log,
      onModels: this.#noteModels,
      onOver: () => this.#sessions.delete(sessionId),
    });
    // Registered before it is opened, so that what the agent sends during the opening already
    // finds its session.
    this.#sessions.set(sessionId, session);
    return session.open(options);
  }

  async prompt(sessionId: string, text: string, images: PromptImage[] = []) {
    return this.#take(sessionId).prompt(text, images);
  }

  async cancel(sessionId: string) {
    await this.#take(sessionId).cancel();
  }

  async setConfig(sessionId: string, patch: ConfigPatch) {
    await this.#take(sessionId).setConfig(patch);
  }

  /**
   * Closing an unknown session does nothing, whereas `prompt`, `cancel` and `setConfig` throw for
   * one.
   */
  async closeSession(sessionId: string) {
    await this.#sessions.get(sessionId)?.close();
  }

  #take(sessionId: string): AgentSession {
    const session = this.#sessions.get(sessionId);
    if (!session) throw new Error(`unknown session ${sessionId}`);
    return session;
  }

  #sessionsOf(runtime: AgentRuntime | null): AgentSession[] {
    return [...this.#sessions.values()].filter((session) => session.runtime === runtime);
  }

  #sessionFor(runtime: AgentRuntime | null, providerSessionId: unknown) {
    // The table keeps the order of insertion, so if several sessions claim the id, the newest gets
    // the message.
    return this.#sessionsOf(runtime).findLast((session) => session.isMeantBy(providerSessionId));
  }

  #onSessionUpdate(runtime: AgentRuntime, params: unknown) {
    const { sessionId, update } = asRecord(params);
    this.#sessionFor(runtime, sessionId)?.heard(asRecord(update));
  }

  #onRequestPermission(runtime: AgentRuntime | null, params: unknown): object {
    const question = asRecord(params);
    const optionId = this.#sessionFor(runtime, question.sessionId)?.answerTo(question);
    // The agent gets an outcome in any case: without a matching session or a chosen option, the
    // question counts as cancelled.
    return { outcome: optionId ? { outcome: "selected", optionId } : { outcome: "cancelled" } };
  }
}
