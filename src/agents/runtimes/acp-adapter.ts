import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { faultMessage, scoped } from "../../core/log.ts";
import { isRecord } from "../../core/payloads/fields.ts";
import type { Logger } from "../../platform/log.ts";
import { writeFileWhole } from "../../platform/write-file.ts";
import { type AgentRuntime, AgentRuntimes } from "./agent-runtimes.ts";
import { runLoginCommand } from "./commands.ts";
import type { AgentLauncher } from "./launchers.ts";
import { asRecord, asText } from "./loosely.ts";
import {
  type AgentAdapter,
  type AgentEffort,
  type AgentEventBody,
  type AgentEventSink,
  type AgentSessionInfo,
  type AgentSessionOptions,
  type AgentSessionStatus,
  type AgentSpec,
  type AuthMethod,
  type ConfigPatch,
  DEFAULT_AGENT_EFFORT,
  type ModelList,
  makeEvent,
  type PromptImage,
  type ToolCallRecord,
} from "./records.ts";
import { resetLoginPathCache } from "./search-path.ts";
import { modelsOf, SessionConfig } from "./session-config.ts";
import { eventOfUpdate, noteTool } from "./session-updates.ts";
import { serverCallOf } from "./tool-calls.ts";
import { decidePermission } from "./tool-permission.ts";
import { isAuthError, isCancelledError, TimedOut, withAbort, within } from "./waiting.ts";

export const ACP_TIMEOUTS = {
  initialize: 60_000,
  authenticate: 600_000,
  newSession: 60_000,
  loadSession: 120_000,
  closeSession: 15_000,
  /** For a cancelled turn to end before it is abandoned. */
  cancelGrace: 5000,
};

const CANCELLED = { outcome: { outcome: "cancelled" } };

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
  #needs: Needs;
  #spec: AgentSpec;
  #timeouts: typeof ACP_TIMEOUTS;
  #runtimes: AgentRuntimes;
  #log: Log;
  #sessions = new Map<string, SessionState>();
  /** The last model list that any session reported. */
  #reported: ModelList | null = null;

  constructor(needs: Needs) {
    const { spec, launcher, clientInfo, cwd, log = scoped("agents") } = needs;
    const about = (text: string) => `[agent:${spec.id}] ${text}`;
    this.id = spec.id;
    this.name = spec.name;
    this.#needs = needs;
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
      onGone: (runtime, reason) => this.#onRuntimeGone(runtime, reason),
    });
  }

  detect() {
    return this.#spec.detect();
  }

  models() {
    return this.#reported;
  }

  idle() {
    return this.#heldSessions().every(({ turn }) => !turn);
  }

  async warm() {
    await this.#retireStale(null);
    await this.#runtimes.ensure();
  }

  dispose() {
    return this.#runtimes.dispose();
  }

  // Sign-in and install

  async authMethods(): Promise<AuthMethod[]> {
    if (this.#spec.login) return this.#spec.login.methods;
    const running = this.#spec.isolateSessions ? this.#runtimes.any() : undefined;
    return this.#methodsOf(running ?? (await this.#runtimes.ensure()));
  }

  async authenticate(methodId: string, signal?: AbortSignal) {
    const what = "sign-in";
    const { login } = this.#spec;
    if (login) {
      if (!login.methods.some(({ id }) => id === methodId)) {
        throw new Error(`${this.name}: unknown sign-in method ${methodId}`);
      }
      const { runLogin = runLoginCommand } = this.#needs;
      return runLogin(await login.command(methodId), { what, signal });
    }
    const signIn = async () => {
      try {
        await this.#signIn(await this.#runtimes.ensure(), methodId);
      } catch (error) {
        if (error instanceof TimedOut) await this.#endIfIdle();
        throw error;
      }
    };
    await withAbort(signIn, signal, what, () => this.#endIfIdle());
  }

  async install(signal?: AbortSignal) {
    if (!this.#spec.install) throw new Error(`${this.name} is not installed by Tavren`);
    const { runInstall = runLoginCommand } = this.#needs;
    await runInstall(await this.#spec.install(), { what: "the install", signal });
    resetLoginPathCache();
  }

  connect(cwd: string, signal?: AbortSignal): Promise<"connected" | "signed-out"> {
    const connect = async () => {
      await this.#retireStale(null);
      return this.#inRuntime((runtime) => this.#tryToConnect(runtime, cwd, signal), signal);
    };
    return withAbort(connect, signal, "connect", () => this.#endIfIdle());
  }

  async learnModels(cwd: string, options: { fresh?: boolean; signedIn?: boolean } = {}) {
    const mayAsk = !this.#spec.signInOnStart || options.signedIn !== undefined;
    if (!options.fresh && (this.#reported || !mayAsk)) return;
    if (options.fresh && this.idle()) {
      await (this.#spec.isolateSessions ? this.#runtimes.endHeld() : this.dispose());
    }
    await this.#retireStale(null);
    try {
      await this.#inRuntime((runtime) => this.#probe(runtime, cwd));
    } catch (error) {
      if (!isAuthError(error)) throw error;
    }
  }

  async #tryToConnect(runtime: AgentRuntime, cwd: string, signal?: AbortSignal) {
    try {
      await this.#probe(runtime, cwd);
    } catch (error) {
      if (!isAuthError(error) || signal?.aborted) throw error;
      const method = this.#soleMethod(runtime);
      if (!method) return "signed-out";
      this.#log.info(`signing in with ${method.id} to connect`);
      await this.#signIn(runtime, method.id);
      await this.#probe(runtime, cwd);
    }
    return "connected";
  }

  /** Opens a session without tools and closes it again. */
  async #probe(runtime: AgentRuntime, cwd: string) {
    const request = runtime.conn.request("session/new", { cwd, mcpServers: [] });
    const late = `${this.name} did not open a session in time`;
    const opened = await within(request, this.#timeouts.newSession, late);
    this.#reported = modelsOf(opened) ?? this.#reported;
    if (!runtime.offers.closeSession) return;
    try {
      const closing = runtime.conn.request("session/close", { sessionId: opened.sessionId });
      await within(closing, this.#timeouts.closeSession, `${this.name} did not answer in time`);
    } catch (error) {
      this.#log.warn(`the session opened to connect would not close: ${faultMessage(error)}`);
    }
  }

  async #signIn(runtime: AgentRuntime, methodId: string) {
    const request = runtime.conn.request("authenticate", { methodId });
    const late = `${this.name} sign-in did not finish in time`;
    await within(request, this.#timeouts.authenticate, late);
  }

  #methodsOf({ offers, env }: AgentRuntime): AuthMethod[] {
    return this.#spec.filterAuthMethods?.(offers.authMethods, env) ?? offers.authMethods;
  }

  /** The way to sign in without asking the creator for one. */
  #soleMethod(runtime: AgentRuntime): AuthMethod | undefined {
    const methods = this.#spec.login ? [] : this.#methodsOf(runtime);
    return methods.length === 1 ? methods[0] : undefined;
  }

  /** Work that needs a process only for a moment. */
  async #inRuntime<T>(work: (runtime: AgentRuntime) => Promise<T>, signal?: AbortSignal) {
    if (!this.#spec.isolateSessions) return work(await this.#runtimes.ensure());
    const runtime = await this.#runtimes.claim();
    const end = () => this.#runtimes.end(runtime, null);
    signal?.addEventListener("abort", end);
    try {
      signal?.throwIfAborted();
      return await work(runtime);
    } finally {
      signal?.removeEventListener("abort", end);
      await end();
    }
  }

  async #endIfIdle() {
    if (this.#spec.isolateSessions) await this.#runtimes.endHeld();
    else if (this.#sessions.size === 0) await this.dispose();
  }

  /** Ends a process that must not serve on, such as one that holds an old sign-in. */
  async #retireStale(asking: SessionState | null) {
    const runtime = asking?.runtime ?? this.#runtimes.live;
    if (!runtime || runtime.gone || !this.#spec.stale) return;
    const verdict = await this.#spec.stale(runtime.env).catch(() => null);
    if (!verdict || runtime.gone || (!asking && runtime !== this.#runtimes.live)) return;
    const isBusy = asking ?? this.#heldSessions(runtime).some(({ turn }) => turn);
    if (verdict.when === "now" || !isBusy) await this.#runtimes.end(runtime, verdict.reason);
  }

  // Sessions

  async createSession(options: AgentSessionOptions, sink: AgentEventSink) {
    const { sessionId, projectId, mode, model, effort = DEFAULT_AGENT_EFFORT } = options;
    const assertNew = () => {
      if (this.#sessions.has(sessionId)) throw new Error(`session ${sessionId} already exists`);
    };
    assertNew();
    await this.#retireStale(null);
    const runtime = await (this.#spec.isolateSessions
      ? this.#runtimes.claim()
      : this.#runtimes.ensure());
    try {
      assertNew();
    } catch (error) {
      if (this.#spec.isolateSessions) await this.#runtimes.end(runtime, null);
      throw error;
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
        onModels: (models) => {
          this.#reported = models;
        },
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
      ...(config.currentModeId && { currentModeId: config.currentModeId }),
      configOptions: config.optionIds,
    };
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
    if (mode) {
      await config.setMode(mode);
      info.mode = mode;
      this.#emit(session, { type: "session_metadata", mode });
    }
    if (model && (await config.setModel(model))) {
      info.model = model;
      await config.setEffort(session.effort); // each model has efforts of its own
      this.#emit(session, { type: "session_metadata", model });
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

  #change({ runtime, providerSessionId }: SessionState, method: string, params: object) {
    const request = runtime.conn.request(method, { sessionId: providerSessionId, ...params });
    return within(request, this.#timeouts.newSession, `${this.name} did not answer in time`);
  }

  #take(sessionId: string): SessionState {
    const session = this.#sessions.get(sessionId);
    if (!session) throw new Error(`unknown session ${sessionId}`);
    return session;
  }

  #heldSessions(runtime?: AgentRuntime): SessionState[] {
    return [...this.#sessions.values()].filter((one) => !runtime || one.runtime === runtime);
  }

  #isHeld(session: SessionState): boolean {
    return this.#sessions.get(session.info.sessionId) === session;
  }

  /** Whether it was still held. What comes for it later changes nothing. */
  #forget(session: SessionState): boolean {
    return this.#isHeld(session) && this.#sessions.delete(session.info.sessionId);
  }

  #onRuntimeGone(runtime: AgentRuntime, reason: string | null) {
    for (const session of this.#heldSessions(runtime)) {
      this.#forget(session);
      this.#endTurn(session, reason ? { type: "failed", error: reason } : { type: "cancelled" });
      this.#setStatus(session, "closed", reason ?? undefined);
    }
  }

  /** Brings back the earlier conversation, or begins a new one. */
  async #open(session: SessionState, options: AgentSessionOptions) {
    const { runtime, info } = session;
    const request = await this.#openingRequest(runtime, options);
    const { newSession, loadSession } = this.#timeouts;
    let hasSignedIn = false;
    const ask = async (method: string, params: object, ms: number, late: string) => {
      const answer = () => within(runtime.conn.request(method, params), ms, late);
      try {
        return await answer();
      } catch (error) {
        const isSignIn = this.#spec.signInOnStart && !hasSignedIn && isAuthError(error);
        const sole = isSignIn && this.#soleMethod(runtime);
        if (!sole) throw error;
        hasSignedIn = true;
        this.#log.info(`signing in with ${sole.id} before the session opens`);
        await this.#signIn(runtime, sole.id);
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

  async #openingRequest({ offers }: AgentRuntime, options: AgentSessionOptions) {
    const { cwd, additionalDirectories, mcp, systemPrompt } = options;
    const headers = Object.entries(mcp.headers).map(([name, value]) => ({ name, value }));
    const meta: Record<string, unknown> = {};
    const request: Record<string, unknown> = {
      cwd,
      mcpServers: [{ type: "http", name: mcp.name, url: mcp.url, headers }],
    };
    if (additionalDirectories && offers.additionalDirectories) {
      request.additionalDirectories = additionalDirectories;
    }
    if (systemPrompt) {
      if (offers.systemPrompt) {
        request.systemPrompt = { mode: "append", content: [{ type: "text", text: systemPrompt }] };
      } else if (offers.antigravitySystemPrompt) {
        meta.antigravity = { systemPrompt: { append: systemPrompt } };
      } else if (this.#spec.instructionFile) {
        await writeOwnInstructions(cwd, this.#spec.instructionFile, systemPrompt);
      } else {
        this.#log.warn(
          "the runtime takes no system prompt; the session starts without Tavren's instructions",
        );
      }
    }
    Object.assign(meta, await this.#spec.sessionMeta?.(cwd));
    return Object.keys(meta).length > 0 ? { ...request, _meta: meta } : request;
  }

  /** Lets the agent end a session that nobody holds any more. */
  async #release(session: SessionState) {
    await this.#closeInRuntime(session);
    if (this.#spec.isolateSessions) await this.#runtimes.end(session.runtime, null);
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
    const over = Promise.withResolvers<string>();
    over.promise.catch(() => {}); // it may end before anybody waits for it
    const turn: Turn = { id: randomUUID(), isCancelled: false, promptSent: false, over };
    session.turn = turn;
    session.tools.clear();
    this.#setStatus(session, "running");
    try {
      const answer = this.#runTurn(session, turn, text, images);
      const stopReason = await Promise.race([answer, over.promise]);
      if (session.turn !== turn) return "cancelled";
      const isCancelled = stopReason === "cancelled";
      this.#endTurn(
        session,
        isCancelled ? { type: "cancelled" } : { type: "completed", stopReason },
      );
      this.#setStatus(session, "ready");
      return stopReason;
    } catch (error) {
      if (session.turn !== turn) throw error;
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

  async #runTurn(session: SessionState, turn: Turn, text: string, images: PromptImage[]) {
    await this.#retireStale(session);
    if (!this.#isHeld(session)) {
      throw new Error(`${this.name}: the session ended before the message was sent`);
    }
    if (turn.isCancelled) return "cancelled";
    const { conn, offers } = session.runtime;
    if (images.length > 0 && !offers.images) {
      this.#log.warn(`the runtime takes no images; ${images.length} sent as text only`);
    }
    const pictures = offers.images ? images : [];
    turn.promptSent = true;
    const { stopReason } = await conn.request("session/prompt", {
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
    if (end.type === "failed") turn.over.reject(new Error(end.error));
    else turn.over.resolve("cancelled");
  }

  // What the agent reports and asks

  #sessionFor(runtime: AgentRuntime, providerSessionId: unknown): SessionState | undefined {
    for (const session of this.#sessions.values()) {
      if (session.runtime !== runtime) continue;
      if (session.providerSessionId === providerSessionId) return session;
      if (this.#spec.isolateSessions && !session.providerSessionId) return session;
    }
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
    }
    this.#emit(session, event);
  }

  /** Answered by the rules of the session's mode. The creator's own cards are asked elsewhere. */
  #onRequestPermission(runtime: AgentRuntime | null, params: unknown): object {
    const { sessionId, toolCall, options } = asRecord(params);
    const session = runtime && this.#sessionFor(runtime, sessionId);
    if (!session || !isRecord(toolCall) || !Array.isArray(options)) return CANCELLED;
    const tool = noteTool(session.tools, toolCall);
    const serverCall = serverCallOf(tool);
    const decision = decidePermission({
      toolName: serverCall?.name ?? tool.name,
      toolKind: tool.kind,
      mode: session.info.mode,
      input: serverCall ? serverCall.args : tool.input,
    });
    if (decision.action === "reject") {
      this.#log.info(`refused ${tool.name ?? tool.title}: ${decision.reason}`);
    }
    const kinds =
      decision.action === "allow"
        ? ["allow_always", "allow_once"]
        : ["reject_once", "reject_always"];
    const offered = options.map(asRecord);
    const option = kinds.map((kind) => offered.find((one) => one.kind === kind)).find(Boolean);
    const optionId = asText(option?.optionId);
    return optionId ? { outcome: { outcome: "selected", optionId } } : CANCELLED;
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

/** Instructions for an agent that only reads them from a file of the working folder. */
export async function writeOwnInstructions(cwd: string, fileName: string, instructions: string) {
  const common = await readFile(join(cwd, "AGENTS.md"), "utf8").catch(() => "");
  const parts = [common.trim(), instructions.trim()].filter(Boolean);
  await writeFileWhole(join(cwd, fileName), `${parts.join("\n\n")}\n`);
}
