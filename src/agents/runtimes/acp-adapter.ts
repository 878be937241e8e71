import { randomUUID } from "node:crypto";
import { faultMessage, scoped } from "../../core/log.ts";
import type { Logger } from "../../platform/log.ts";
import { type AgentRuntime, AgentRuntimes } from "./agent-runtimes.ts";
import { AgentSetup } from "./agent-setup.ts";
import type { runLoginCommand } from "./commands.ts";
import type { AgentLauncher } from "./launchers.ts";
import { asRecord, asText } from "./loosely.ts";
import { openingRequest } from "./opening-request.ts";
import {
  type AgentAdapter,
  type AgentEffort,
  type AgentEventBody,
  type AgentEventSink,
  type AgentMode,
  type AgentSessionInfo,
  type AgentSessionOptions,
  type AgentSessionStatus,
  type AgentSpec,
  type ConfigPatch,
  DEFAULT_AGENT_EFFORT,
  type ModelList,
  makeEvent,
  type PromptImage,
  type ToolCallRecord,
} from "./records.ts";
import { SessionConfig } from "./session-config.ts";
import { answerPermission, eventOfUpdate } from "./session-updates.ts";
import { isAuthError, isCancelledError, TimedOut, within } from "./waiting.ts";

export const ACP_TIMEOUTS = {
  initialize: 60_000,
  authenticate: 600_000,
  newSession: 60_000,
  loadSession: 120_000,
  closeSession: 15_000,
  /** For a cancelled turn to end before it is abandoned. */
  cancelGrace: 5000,
};

/** The published adapters end when a message of more than 32 MiB reaches them. */
const MAX_PICTURES_CHARS = 32_000_000;

type SessionState = {
  runtime: AgentRuntime;
  info: AgentSessionInfo;
  /** The agent's own id of the session, "" until it is known. */
  providerSessionId: string;
  sink: AgentEventSink;
  effort: AgentEffort;
  config: SessionConfig;
  /** The calls of the running turn, or of the last one. */
  tools: Map<string, ToolCallRecord>;
  turn: Turn | null;
};

type Turn = {
  id: string;
  isCancelled: boolean;
  promptSent: boolean;
  cancelTimer?: NodeJS.Timeout;
  /** Settles when the turn ends in another way than by the agent's answer. */
  over: PromiseWithResolvers<string>;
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

/** An agent that speaks the Agent Client Protocol: its processes, its sessions and their turns. */
export class AcpAdapter implements AgentAdapter {
  readonly id: AgentSpec["id"];
  readonly name: string;
  #spec: AgentSpec;
  #timeouts: typeof ACP_TIMEOUTS;
  #runtimes: AgentRuntimes;
  #setup: AgentSetup;
  #log: Log;
  #sessions = new Map<string, SessionState>();
  /** The last model list that any session reported. */
  #reported: ModelList | null = null;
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
    this.#timeouts = { ...ACP_TIMEOUTS, ...needs.timeouts };
    this.#runtimes = new AgentRuntimes({
      spec,
      launcher,
      clientInfo,
      cwd,
      log: this.#log,
      initializeMs: this.#timeouts.initialize,
      onUpdate: (runtime, params) => this.#onSessionUpdate(runtime, params),
      onPermission: (runtime, params) => this.#onRequestPermission(runtime, params),
      isBusy: (runtime) => this.#sessionsOf(runtime).some(({ turn }) => turn),
      hasSessions: () => this.#sessions.size > 0,
      onGone: (runtime, reason) => this.#onRuntimeGone(runtime, reason),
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

  idle() {
    return [...this.#sessions.values()].every(({ turn }) => !turn);
  }

  async warm() {
    await this.#runtimes.retireStale();
    await this.#runtimes.ensure();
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
    const mayAsk = !this.#spec.signInOnStart || options.signedIn;
    if (!options.fresh && (this.#reported || !mayAsk)) return;
    if (options.fresh && this.idle()) await this.#runtimes.endShared();
    await this.#setup.learnModels(cwd);
  }

  // Sessions

  async createSession(options: AgentSessionOptions, sink: AgentEventSink) {
    const { sessionId, projectId, mode, model, effort = DEFAULT_AGENT_EFFORT } = options;
    const inUse = `session ${sessionId} already exists`;
    if (this.#sessions.has(sessionId)) throw new Error(inUse);
    await this.#runtimes.retireStale();
    const runtime = await this.#runtimes.forSession();
    if (this.#sessions.has(sessionId)) {
      await this.#runtimes.leave(runtime);
      throw new Error(inUse);
    }

    const session: SessionState = {
      runtime,
      info: {
        sessionId,
        agentId: this.id,
        projectId,
        mode,
        ...(model && { model }),
        status: "starting",
        createdAt: Date.now(),
      },
      providerSessionId: "",
      sink,
      effort,
      config: new SessionConfig({
        plan: this.#spec.plan,
        log: this.#log,
        change: (method, params) => this.#change(session, method, params),
        onModels: this.#noteModels,
      }),
      tools: new Map(),
      turn: null,
    };
    this.#sessions.set(sessionId, session);
    this.#setStatus(session, "starting");
    try {
      await this.#open(session, options);
      await this.#applyWishes(session, options);
      if (!this.#isHeld(session)) {
        throw new Error(`${this.name}: the runtime stopped while the session was opening`);
      }
    } catch (error) {
      const cause = (error as Error).cause ?? error;
      const wasHeld = this.#forget(session);
      await this.#release(session);
      if (wasHeld) {
        const status = isAuthError(cause) ? "auth_required" : "error";
        this.#setStatus(session, status, faultMessage(cause));
      }
      throw error;
    }

    const { info, config } = session;
    info.meta = {
      ...info.meta,
      providerSessionId: session.providerSessionId,
      availableModes: config.availableModes,
      configOptions: config.optionIds,
    };
    this.#noteMode(session);
    this.#setStatus(session, "ready");
    const { model: taken, meta } = info;
    this.#emit(session, { type: "session_metadata", mode, ...(taken && { model: taken }), meta });
    return info;
  }

  async closeSession(sessionId: string) {
    const session = this.#sessions.get(sessionId);
    if (!session || !this.#forget(session)) return;
    await this.#release(session);
    this.#endTurn(session, { type: "cancelled" });
    this.#setStatus(session, "closed");
  }

  async setConfig(sessionId: string, { mode, model, effort }: ConfigPatch) {
    const session = this.#take(sessionId);
    const { config, info } = session;
    const announce = (changed: { mode: AgentMode } | { model: string }) => {
      this.#take(sessionId); // it may have closed meanwhile
      this.#emit(session, { type: "session_metadata", ...changed });
    };
    if (mode) {
      await config.setMode(mode);
      info.mode = mode;
      this.#noteMode(session);
      announce({ mode });
    }
    if (model && (await config.setModel(model))) {
      info.model = model;
      await config.setEffort(session.effort); // each model has efforts of its own
      announce({ model });
    }
    if (effort) {
      session.effort = effort;
      await config.setEffort(effort);
    }
  }

  async #applyWishes({ config, info, effort }: SessionState, options: AgentSessionOptions) {
    const { mode, model, preferredModel } = options;
    await config.setMode(mode);
    if (model) {
      if (!(await config.setModel(model))) delete info.model;
    } else if (preferredModel) {
      try {
        const isTaken = await config.setModel(preferredModel, { unlessCurrent: true });
        if (isTaken) info.model = preferredModel;
      } catch (error) {
        const why = faultMessage(error);
        this.#log.warn(`the model used last time was not taken, the runtime's own stays: ${why}`);
      }
    }
    await config.setEffort(effort);
  }

  #noteMode({ info, config: { currentModeId } }: SessionState) {
    if (currentModeId) info.meta = { ...info.meta, currentModeId };
  }

  #change({ runtime, providerSessionId }: SessionState, method: string, params: object) {
    const request = runtime.conn.request(method, { sessionId: providerSessionId, ...params });
    return within(request, this.#timeouts.newSession, `${this.name} did not answer in time`);
  }

  #take(sessionId: string): SessionState {
    const session = this.#sessions.get(sessionId);
    if (!session) throw new Error(`unknown session ${sessionId}`);
    return session;
  }

  #sessionsOf(runtime: AgentRuntime): SessionState[] {
    return [...this.#sessions.values()].filter((session) => session.runtime === runtime);
  }

  #isHeld(session: SessionState): boolean {
    return this.#sessions.get(session.info.sessionId) === session;
  }

  /** Whether it was still held. What comes for it later changes nothing. */
  #forget(session: SessionState): boolean {
    return this.#isHeld(session) && this.#sessions.delete(session.info.sessionId);
  }

  #onRuntimeGone(runtime: AgentRuntime, reason: string | null) {
    for (const session of this.#sessionsOf(runtime)) {
      this.#forget(session);
      this.#endTurn(session, reason ? { type: "failed", error: reason } : { type: "cancelled" });
      this.#setStatus(session, "closed", reason ?? undefined);
    }
  }

  /** Brings back the earlier conversation, or begins a new one. */
  async #open(session: SessionState, options: AgentSessionOptions) {
    const { runtime, info } = session;
    const request = await openingRequest(this.#spec, runtime.offers, options, this.#log);
    const { newSession, loadSession } = this.#timeouts;
    let hasSignedIn = false;
    const ask = async (method: string, params: object, ms: number, late: string) => {
      const answer = () => within(runtime.conn.request(method, params), ms, late);
      try {
        return await answer();
      } catch (error) {
        const isSignIn = this.#spec.signInOnStart && !hasSignedIn && isAuthError(error);
        const sole = isSignIn && this.#setup.soleMethod(runtime);
        if (!sole) throw error;
        hasSignedIn = true;
        this.#log.info(`signing in with ${sole.id} before the session opens`);
        await this.#setup.signIn(runtime, sole.id);
        return answer();
      }
    };

    const earlier = options.resumeProviderSessionId;
    if (earlier && runtime.offers.loadSession) {
      session.providerSessionId = earlier; // the agent tells the conversation while it loads
      try {
        const late = `${this.name} did not bring the conversation back in time`;
        const params = { ...request, sessionId: earlier };
        session.config.opened(await ask("session/load", params, loadSession, late));
        info.meta = { resumed: true };
        return;
      } catch (error) {
        session.providerSessionId = "";
        this.#log.warn(`resume of ${earlier} failed, starting fresh: ${faultMessage(error)}`);
      }
    }
    try {
      const late = `${this.name} did not open a session in time`;
      const opened = await ask("session/new", request, newSession, late);
      session.providerSessionId = asText(opened.sessionId);
      if (!session.providerSessionId) throw new Error("the agent gave no session id");
      session.config.opened(opened);
    } catch (cause) {
      const message = `${this.name}: could not create session: ${faultMessage(cause)}`;
      throw new Error(message, { cause });
    }
  }

  /** Lets the agent end a session that nobody holds any more. */
  async #release(session: SessionState) {
    await this.#closeInRuntime(session);
    await this.#runtimes.leave(session.runtime);
  }

  async #closeInRuntime({ runtime, providerSessionId, info, turn }: SessionState) {
    if (runtime.gone || !providerSessionId) return;
    const { conn, offers } = runtime;
    const params = { sessionId: providerSessionId };
    const late = `${this.name} stopped answering`;
    try {
      if (offers.closeSession) {
        const closing = conn.request("session/close", params);
        await within(closing, this.#timeouts.closeSession, late);
      } else if (turn) {
        await conn.notify("session/cancel", params);
      }
    } catch (error) {
      if (runtime.gone) return;
      this.#log.warn(`session ${info.sessionId} would not close: ${faultMessage(error)}`);
      if (error instanceof TimedOut) await this.#runtimes.end(runtime, late);
    }
  }

  // Turns

  async prompt(sessionId: string, text: string, images: PromptImage[] = []): Promise<string> {
    const session = this.#take(sessionId);
    if (session.turn) throw new Error("a turn is already running");
    const pictures = this.#picturesToSend(session, images);
    const over = Promise.withResolvers<string>();
    over.promise.catch(() => {}); // it may end before anybody waits for it
    const turn: Turn = { id: randomUUID(), isCancelled: false, promptSent: false, over };
    session.turn = turn;
    session.tools.clear();
    this.#setStatus(session, "running");
    const isCurrent = () => session.turn === turn && this.#isHeld(session);
    try {
      const answer = this.#runTurn(session, turn, text, pictures);
      const stopReason = await Promise.race([answer, over.promise]);
      if (!isCurrent()) return over.promise;
      const end: AgentEventBody =
        stopReason === "cancelled" ? { type: "cancelled" } : { type: "completed", stopReason };
      this.#endTurn(session, end);
      this.#setStatus(session, "ready");
      return stopReason;
    } catch (error) {
      if (!isCurrent()) return over.promise;
      if (turn.isCancelled && isCancelledError(error)) {
        this.#endTurn(session, { type: "cancelled" });
        this.#setStatus(session, "ready");
        return "cancelled";
      }
      const message = faultMessage(error);
      this.#endTurn(session, { type: "failed", error: message });
      this.#setStatus(session, isAuthError(error) ? "auth_required" : "error", message);
      throw error;
    }
  }

  #picturesToSend({ runtime }: SessionState, images: PromptImage[]): PromptImage[] {
    if (images.length > 0 && !runtime.offers.images) {
      this.#log.warn(`the runtime takes no images; ${images.length} sent as text only`);
      return [];
    }
    const chars = images.reduce((sum, { data }) => sum + data.length, 0);
    if (this.#spec.script && chars > MAX_PICTURES_CHARS) {
      throw new Error(
        `the pictures are too large for ${this.name}: send fewer at once, or smaller ones`,
      );
    }
    return images;
  }

  async #runTurn(session: SessionState, turn: Turn, text: string, pictures: PromptImage[]) {
    await this.#runtimes.retireStale(session.runtime);
    if (turn.isCancelled || !this.#isHeld(session)) return "cancelled";
    turn.promptSent = true;
    const { stopReason } = await session.runtime.conn.request("session/prompt", {
      sessionId: session.providerSessionId,
      prompt: [
        { type: "text", text },
        ...pictures.map(({ data, mimeType }) => ({ type: "image", data, mimeType })),
      ],
    });
    return asText(stopReason) || "end_turn";
  }

  async cancel(sessionId: string) {
    const session = this.#take(sessionId);
    const { turn, runtime, providerSessionId } = session;
    if (!turn) return;
    turn.isCancelled = true;
    const abandon = () => this.#abandonTurn(session, turn);
    turn.cancelTimer ??= setTimeout(abandon, this.#timeouts.cancelGrace).unref();
    if (!turn.promptSent || runtime.gone) return;
    try {
      await runtime.conn.notify("session/cancel", { sessionId: providerSessionId });
    } catch (error) {
      this.#log.warn(`cancel could not reach the runtime: ${faultMessage(error)}`);
      await abandon();
    }
  }

  async #abandonTurn(session: SessionState, turn: Turn) {
    if (session.turn !== turn || !this.#forget(session)) return;
    const { runtime } = session;
    const reason = `${this.name} did not stop when asked; its session was closed`;
    this.#log.warn(reason);
    const isLast = this.#sessions.size === 0;
    const mustEnd = this.#spec.isolateSessions || (!runtime.offers.closeSession && isLast);
    const closing = mustEnd ? this.#runtimes.end(runtime, reason) : this.#closeInRuntime(session);
    this.#endTurn(session, { type: "cancelled" });
    this.#setStatus(session, "closed", reason);
    await closing;
  }

  /** The turn is cleared before anybody hears "ready" and sends the next message. */
  #endTurn(session: SessionState, end: AgentEventBody) {
    const { turn } = session;
    if (!turn) return;
    this.#emit(session, end);
    session.turn = null;
    clearTimeout(turn.cancelTimer);
    if (end.type !== "failed") turn.over.resolve("cancelled");
    else if (turn.promptSent) turn.over.reject(new Error(end.error));
    else {
      const message = `${this.name}: the session ended before the message was sent`;
      turn.over.reject(new Error(message, { cause: end.error }));
    }
  }

  // What the agent reports and asks

  #sessionFor(runtime: AgentRuntime, providerSessionId: unknown): SessionState | undefined {
    const { isolateSessions } = this.#spec;
    return this.#sessionsOf(runtime).findLast(
      (session) =>
        session.providerSessionId === providerSessionId ||
        (isolateSessions && !session.providerSessionId),
    );
  }

  #onSessionUpdate(runtime: AgentRuntime, params: unknown) {
    const { sessionId, update } = asRecord(params);
    const session = this.#sessionFor(runtime, sessionId);
    if (!session) return;
    const told = asRecord(update);
    if (told.sessionUpdate === "config_option_update") {
      session.config.noteOptions(told.configOptions);
      return;
    }
    const event = eventOfUpdate(told, { isInTurn: session.turn !== null, tools: session.tools });
    if (!event) return;
    if (event.type === "session_metadata" && event.meta?.currentModeId) {
      session.config.currentModeId = event.meta.currentModeId;
      this.#noteMode(session);
    }
    this.#emit(session, event);
  }

  #onRequestPermission(runtime: AgentRuntime | null, params: unknown): object {
    const { sessionId } = asRecord(params);
    const session = runtime && this.#sessionFor(runtime, sessionId);
    const optionId = session && this.#answerOf(session, asRecord(params));
    return { outcome: optionId ? { outcome: "selected", optionId } : { outcome: "cancelled" } };
  }

  #answerOf({ info, tools }: SessionState, question: Record<string, unknown>) {
    return answerPermission(question, { mode: info.mode, tools, log: this.#log });
  }

  #setStatus(session: SessionState, status: AgentSessionStatus, error?: string) {
    session.info.status = status;
    this.#emit(session, { type: "state_changed", status, ...(error && { error }) });
  }

  #emit(session: SessionState, body: AgentEventBody) {
    const isOutside = body.type === "session_metadata" || body.type === "user_message";
    const turnId = isOutside ? null : (session.turn?.id ?? null);
    session.sink(makeEvent(session.info.sessionId, turnId, body));
  }
}
