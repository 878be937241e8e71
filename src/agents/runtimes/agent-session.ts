/*
 * Carries one conversation with an agent process, from opening through messages and Stop to
 * closing. open() loads an earlier conversation or begins a new one and then applies mode, model
 * and effort. prompt() runs one turn at a time and races the agent's answer against endings that
 * come from elsewhere, such as a lost process. Reports arrive in heard() and questions in
 * answerTo(), which share a map of tool calls. Two pieces of state hold this together: the running
 * turn, and a flag that the first ending sets for good. Events go to the sink with the id of the
 * turn they belong to.
 */
import { randomUUID } from "node:crypto";
import { faultMessage, faultText } from "../../core/log.ts";
import { mendableFault } from "../../core/mendable-faults.ts";
import { deadline, TimedOut } from "../../platform/deadline.ts";
import type { Logger } from "../../platform/log.ts";
import type { AgentRuntime, AgentRuntimes } from "./agent-runtimes.ts";
import type { AgentSetup } from "./agent-setup.ts";
import { asList, asRecord, asText } from "./loosely.ts";
import { openingRequest } from "./opening-request.ts";
import {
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
import { isAuthError, isCancelledError, isLostError, isRefusedRequest } from "./waiting.ts";

/** The published adapters end when a message of more than 32 MiB reaches them. */
const MAX_PICTURES_CHARS = 32_000_000;

/** Told where an agent ends its turn as it is refused something while it only plans. In a tag: no words of the creator. */
const GO_ON = `<studio_note>
Nothing may be changed, or run outside the sandbox, while you only plan. Go on without that, and don't ask for it again.
</studio_note>`;
/**
 * With 5, one message leads to at most six prompts: the creator's own and five notes. An agent
 * that still ends on a refusal after that has its turn reported as cancelled.
 */
const MAX_GO_ONS = 5;

/**
 * State of one message, from prompt() until #endTurn. Code that has waited compares this object
 * with the current #turn to learn whether its turn is still the running one.
 */
type Turn = {
  id: string;
  /**
   * Set by cancel(). It tells an ending that Stop brought about from one the agent chose itself
   * after a refusal.
   */
  isCancelled: boolean;
  /** What it was refused last: to carry its plan out, or something that it wanted to do meanwhile. */
  refused: "plan" | "work" | null;
  /**
   * Set just before the first request goes out. Until then Stop can end the turn without telling
   * the agent, and a failure is reported as a message that was not sent.
   */
  promptSent: boolean;
  cancelTimer?: NodeJS.Timeout;
  /** Settles when the turn ends in another way than by the agent's answer. */
  over: PromiseWithResolvers<string>;
};

type Needs = {
  spec: AgentSpec;
  runtimes: AgentRuntimes;
  setup: AgentSetup;
  timeouts: {
    /**
     * Also the limit for the requests that the settings send through #change.
     */
    newSession: number;
    loadSession: number;
    closeSession: number;
    /**
     * How long the agent may go on after Stop before its session is closed.
     */
    cancelGrace: number;
  };
  log: Pick<Logger, "info" | "warn">;
  onModels(models: ModelList): void;
  /** Called once, before anybody is told: from then on the session's id is free. */
  onOver(): void;
};

/** The agent opened no session at all. */
class NotOpened extends Error {}

/** One session with an agent: its settings, its turns and what the agent tells in it. */
export class AgentSession {
  readonly runtime: AgentRuntime;
  /** Kept current for whoever has opened the session. */
  readonly info: AgentSessionInfo;
  /** The agent's own id of the session, "" until it is known. */
  #providerSessionId = "";
  #needs: Needs;
  #sink: AgentEventSink;
  #effort: AgentEffort;
  #config: SessionConfig;
  /** The calls of the running turn, or of the last one. */
  #tools = new Map<string, ToolCallRecord>();
  /** The call whose plan was told last. */
  #toldPlan = "";
  #turn: Turn | null = null;
  /** From Stop until the next message. */
  #isStopped = false;
  /**
   * Goes from false to true once, in #leave, and stays so.
   */
  #isOver = false;

  constructor(
    runtime: AgentRuntime,
    options: AgentSessionOptions,
    sink: AgentEventSink,
    needs: Needs,
  ) {
    const { sessionId, projectId, mode, model, effort = DEFAULT_AGENT_EFFORT } = options;
    this.runtime = runtime;
    this.info = {
      sessionId,
      agentId: needs.spec.id,
      projectId,
      mode,
      ...(model && { model }),
      status: "starting",
      createdAt: Date.now(),
    };
    this.#needs = needs;
    this.#sink = sink;
    this.#effort = effort;
    this.#config = new SessionConfig({
      plan: needs.spec.plan,
      log: needs.log,
      // The agent's id of the session is not known yet. #change reads it at each call, so the
      // callback can be handed over this early.
      change: (method, params) => this.#change(method, params),
      onModels: needs.onModels,
    });
  }

  get isBusy(): boolean {
    return this.#turn !== null;
  }

  /** Whether what an agent says under its own id of a session is about this one. */
  isMeantBy(providerSessionId: unknown): boolean {
    // Until the id is known, an agent with a process for each session can be speaking of this one
    // alone, so whatever it says is accepted. Otherwise the ids must be equal.
    const isOnlyOne = this.#needs.spec.isolateSessions && !this.#providerSessionId;
    return isOnlyOne || this.#providerSessionId === providerSessionId;
  }

  /** Brings back the earlier conversation or begins a new one, as the creator wishes it. */
  async open(options: AgentSessionOptions): Promise<AgentSessionInfo> {
    this.#setStatus("starting");
    try {
      await this.#begin(options);
      await this.#applyWishes(options);
      // Both steps above wait for the agent, and close() or lost() may come meanwhile. Without
      // this check a session that is over would be announced as ready.
      if (this.#isOver) {
        throw new Error(
          `${this.#needs.spec.name}: the runtime stopped while the session was opening`,
        );
      }
    } catch (error) {
      // Stays null when the session did open and a setting failed afterwards; the status is then
      // "error", even for a sign-in error.
      const refusal = error instanceof NotOpened ? error.cause : null;
      // False when close() or lost() came first. They tell the status themselves, so it is not
      // overwritten below.
      const wasOpen = this.#leave();
      await this.#release();
      // It may never answer again: the next session gets a new process.
      if (refusal instanceof TimedOut) await this.#needs.runtimes.abortRuntimeIfIdle();
      if (wasOpen) {
        const status = refusal && isAuthError(refusal) ? "auth_required" : "error";
        this.#setStatus(status, faultMessage(refusal ?? error));
      }
      throw error;
    }

    const { info } = this;
    // The spread keeps what was noted on the way, such as the mark that the conversation was
    // resumed.
    info.meta = {
      ...info.meta,
      providerSessionId: this.#providerSessionId,
      availableModes: this.#config.availableModes,
      configOptions: this.#config.optionIds,
    };
    this.#noteMode();
    this.#setStatus("ready");
    const { mode, model, meta } = info;
    this.#emit({ type: "session_metadata", mode, ...(model && { model }), meta });
    return info;
  }

  async close() {
    // A second close, or one after the process was lost, ends here, so the session is not released
    // again.
    if (!this.#leave()) return;
    // The turn is still set during the release, because #closeInRuntime looks at it to decide
    // whether a cancel has to be sent.
    await this.#release();
    this.#endTurn({ type: "cancelled" });
    this.#setStatus("closed");
  }

  /** The agent's process has gone; without a reason, because it was asked to. */
  lost(reason: string | null) {
    this.#leave();
    // Without a reason a waiting prompt() resolves to "cancelled"; with one it rejects.
    this.#endTurn(reason ? { type: "failed", error: reason } : { type: "cancelled" });
    this.#setStatus("closed", reason ?? undefined);
  }

  async setConfig({ mode, model, effort }: ConfigPatch) {
    const announce = (changed: { mode: AgentMode } | { model: string }) => {
      // Each change waits for the agent, and the session may end in the meantime. The caller then
      // gets an error instead of an event being told for a session that is over.
      if (this.#isOver) throw new Error(`unknown session ${this.info.sessionId}`);
      this.#emit({ type: "session_metadata", ...changed });
    };
    if (mode) {
      await this.#config.applyMode(mode);
      this.info.mode = mode;
      this.#noteMode();
      announce({ mode });
    }
    // When applyModel answers that the model was not taken, info keeps the former one and nothing
    // is announced.
    if (model && (await this.#config.applyModel(model))) {
      this.info.model = model;
      await this.#config.applyEffort(this.#effort); // each model has efforts of its own
      announce({ model });
    }
    if (effort) {
      // Kept as well as sent, so that a later change of model can apply it again.
      this.#effort = effort;
      await this.#config.applyEffort(effort);
    }
  }

  async #begin(options: AgentSessionOptions) {
    const { runtime } = this;
    const { spec, log, timeouts, setup, runtimes } = this.#needs;
    const request = await openingRequest(spec, runtime.offers, options, log);
    let hasSignedIn = false;
    type Opening = "session/new" | "session/load";
    // Opens in either way and, where the spec allows it, signs in and asks once more. hasSignedIn
    // is shared by loading and beginning anew, so a load that still fails after the sign-in does
    // not lead to a second one.
    const ask = async (
      method: Opening,
      params: { sessionId?: string },
      ms: number,
      late: string,
    ) => {
      const answer = () => runtimes.openIn(runtime, method, params, ms, late);
      try {
        return await answer();
      } catch (error) {
        const isSignIn = spec.signInOnStart && !hasSignedIn && isAuthError(error);
        // Signing in unasked needs exactly one method. With none or several the error goes up to
        // the caller.
        const sole = isSignIn && setup.soleMethod(runtime);
        if (!sole) throw error;
        hasSignedIn = true;
        log.info(`signing in with ${sole.id} before the session opens`);
        await setup.signIn(runtime, sole.id);
        return answer();
      }
    };

    const earlier = options.resumeProviderSessionId;
    // If the runtime does not offer loading, the wish to resume is passed over and a new session
    // opens, without the resumed mark.
    if (earlier && runtime.offers.loadSession) {
      this.#providerSessionId = earlier; // the agent tells the conversation while it loads
      try {
        const late = `${spec.name} did not bring the conversation back in time`;
        const load = (more: { systemPrompt?: undefined }) => {
          // Order matters: an explicit undefined in "more" overrides the systemPrompt of the
          // request. Leaving the key out would keep it.
          const params = { ...request, ...more, sessionId: earlier };
          return ask("session/load", params, timeouts.loadSession, late);
        };
        const opened = load({}).catch((error) => {
          // After a turn that failed, Codex takes no instructions until it starts anew. It still has the former.
          if (isRefusedRequest(error)) return load({ systemPrompt: undefined });
          throw error;
        });
        this.#config.opened(await opened);
        this.info.meta = { resumed: true };
        return;
      } catch (error) {
        // Taken back, or reports about the conversation that failed to load would still count as
        // this session's while the new one opens.
        this.#providerSessionId = "";
        log.warn(`resume of ${earlier} failed, starting fresh: ${faultMessage(error)}`);
      }
    }
    try {
      const late = `${spec.name} did not open a session in time`;
      const opened = await ask("session/new", request, timeouts.newSession, late);
      this.#providerSessionId = asText(opened.sessionId);
      // Prompts, cancels and closing all name the session by this id, so an answer without one
      // counts as a failed opening.
      if (!this.#providerSessionId) throw new Error("the agent gave no session id");
      this.#config.opened(opened);
    } catch (cause) {
      const message = `${spec.name}: could not create session: ${faultMessage(cause)}`;
      // open() looks into the cause to tell a timeout or a needed sign-in from other failures.
      throw new NotOpened(message, { cause });
    }
  }

  async #applyWishes({ mode, model, preferredModel }: AgentSessionOptions) {
    await this.#config.applyMode(mode);
    if (model) {
      // The constructor put the wished model into info. It is removed when not taken, so that info
      // names no model that isn't in use. An error here makes the opening fail, unlike one for the
      // preferred model below, which is logged and passed over.
      if (!(await this.#config.applyModel(model))) delete this.info.model;
    } else if (preferredModel) {
      try {
        const isTaken = await this.#config.applyModel(preferredModel, { unlessCurrent: true });
        if (isTaken) this.info.model = preferredModel;
      } catch (error) {
        const why = faultMessage(error);
        this.#needs.log.warn(
          `the model used last time was not taken, the runtime's own stays: ${why}`,
        );
      }
    }
    await this.#config.applyEffort(this.#effort);
  }

  #noteMode() {
    const { currentModeId } = this.#config;
    // Meta is replaced instead of changed, so whoever holds the former object keeps its values.
    if (currentModeId) this.info.meta = { ...this.info.meta, currentModeId };
  }

  #change(method: string, params: object) {
    const { spec, timeouts } = this.#needs;
    const about = { sessionId: this.#providerSessionId, ...params };
    const request = this.runtime.conn.request(method, about);
    return deadline(request, timeouts.newSession, `${spec.name} did not answer in time`);
  }

  /** Whether it wasn't over before. What comes for it later changes nothing. */
  #leave(): boolean {
    if (this.#isOver) return false;
    // Set before onOver() runs, so that whatever it sets off finds the session over already.
    this.#isOver = true;
    this.#needs.onOver();
    return true;
  }

  /** Lets the agent end a session that nobody holds any more. */
  async #release() {
    const release = async () => {
      // The closing request needs the connection, so it comes before this session lets go of the
      // process.
      await this.#closeInRuntime();
      await this.#needs.runtimes.leave(this.runtime);
    };
    await this.#closing(release());
  }

  #closing(work: Promise<void>): Promise<void> {
    // The work has begun but is not finished when it is registered, so the runtimes can know which
    // conversation is still being closed.
    this.#needs.runtimes.noteClosing(this.#providerSessionId, work);
    return work;
  }

  async #closeInRuntime() {
    const { runtime } = this;
    // An empty id means that the agent named no session, so there is nothing to close.
    if (runtime.gone || !this.#providerSessionId) return;
    const { spec, timeouts, log, runtimes } = this.#needs;
    const params = { sessionId: this.#providerSessionId };
    const late = `${spec.name} stopped answering`;
    try {
      const { conn } = runtime;
      let closing: Promise<unknown> | undefined;
      if (runtime.offers.closeSession) closing = conn.request("session/close", params);
      else if (this.#turn) closing = conn.notify("session/cancel", params);
      if (closing) await deadline(closing, timeouts.closeSession, late);
    } catch (error) {
      if (runtime.gone) return;
      log.warn(`session ${this.info.sessionId} would not close: ${faultMessage(error)}`);
      // Silence past the limit counts as a process that is gone, whereas a refusal to close is
      // merely logged.
      if (error instanceof TimedOut) await runtimes.runtimeGone(runtime, late);
    }
  }

  // Turns

  async prompt(text: string, images: PromptImage[]): Promise<string> {
    if (this.#turn) throw new Error("a turn is already running");
    // Comes before any state changes: pictures that are too large throw here and leave the session
    // free for another message.
    const pictures = this.#picturesToSend(images);
    const over = Promise.withResolvers<string>();
    over.promise.catch(() => {}); // it may end before anybody waits for it
    const turn: Turn = {
      id: randomUUID(),
      isCancelled: false,
      refused: null,
      promptSent: false,
      over,
    };
    this.#turn = turn;
    this.#isStopped = false;
    // Kept until now so that reports which come after the last turn's end still find their calls.
    this.#tools.clear();
    this.#setStatus("running");
    const isCurrent = () => this.#turn === turn && !this.#isOver;
    try {
      const answer = this.#runTurn(turn, text, pictures);
      // After Stop or a lost process the answer may not come, and then "over" ends the wait. If
      // the answer rejects later, the race has already handled it.
      const stopReason = await Promise.race([answer, over.promise]);
      // Another path has ended the turn or is about to, and tells the events itself. The late
      // answer is dropped, and the caller gets what "over" is settled with.
      if (!isCurrent()) return over.promise;
      const end: AgentEventBody =
        stopReason === "cancelled" ? { type: "cancelled" } : { type: "completed", stopReason };
      this.#endTurn(end);
      this.#setStatus("ready");
      return stopReason;
    } catch (error) {
      if (!isCurrent()) return over.promise;
      // A cancellation error is a proper end only if Stop was asked for; unasked, it falls through
      // and counts as a failure.
      if (turn.isCancelled && isCancelledError(error)) {
        this.#endTurn({ type: "cancelled" });
        this.#setStatus("ready");
        return "cancelled";
      }
      const message = faultMessage(error);
      if (isLostError(error)) {
        const reason = mendableFault("agent.ended").message;
        this.lost(reason); // the next session brings the conversation back
        await this.#release();
        throw new Error(reason, { cause: error });
      }
      this.#endTurn({ type: "failed", error: message });
      this.#setStatus(isAuthError(error) ? "auth_required" : "error", message);
      throw error;
    }
  }

  #picturesToSend(images: PromptImage[]): PromptImage[] {
    const { spec, log } = this.#needs;
    if (images.length > 0 && !this.runtime.offers.images) {
      log.warn(`the runtime takes no images; ${images.length} sent as text only`);
      return [];
    }
    // Counts characters of picture data. The limit of 32,000,000 lies below the 33,554,432 bytes
    // of 32 MiB, which leaves about 1.5 million for the text and the rest of the message.
    const chars = images.reduce((sum, { data }) => sum + data.length, 0);
    if (spec.script && chars > MAX_PICTURES_CHARS) {
      throw new Error(
        `the pictures are too large for ${spec.name}: send fewer at once, or smaller ones`,
      );
    }
    return images;
  }

  async #runTurn(turn: Turn, text: string, pictures: PromptImage[]) {
    await this.#needs.runtimes.retireStale(this.runtime);
    // Stop or close may have come during the wait above. Returning here keeps the message of an
    // ended turn from being sent.
    if (turn.isCancelled || this.#isOver) return "cancelled";
    turn.promptSent = true;
    let stopReason = await this.#ask(text, pictures);
    for (let count = 0; count < MAX_GO_ONS; count++) {
      // Goes on just when the agent ended the turn itself after being refused some work. Example:
      // a command is refused and the answer is "cancelled", so the note is sent; if the agent then
      // answers "end_turn", the loop ends with that reason.
      if (stopReason !== "cancelled" || turn.isCancelled || turn.refused !== "work") break;
      // Cleared so that the next round needs a refusal of its own; the old one would otherwise
      // send the note again.
      turn.refused = null;
      stopReason = await this.#ask(GO_ON, []);
    }
    // A refusal to carry the plan out is how a planning turn ends. Its "cancelled" becomes
    // "end_turn", which prompt() reports as completed.
    const isPlanned = stopReason === "cancelled" && !turn.isCancelled && turn.refused === "plan";
    return isPlanned ? "end_turn" : stopReason;
  }

  async #ask(text: string, pictures: PromptImage[]): Promise<string> {
    const { stopReason } = await this.runtime.conn.request("session/prompt", {
      sessionId: this.#providerSessionId,
      prompt: [
        { type: "text", text },
        ...pictures.map(({ data, mimeType }) => ({ type: "image", data, mimeType })),
      ],
    });
    return asText(stopReason) || "end_turn";
  }

  async cancel() {
    const turn = this.#turn;
    const { timeouts, log } = this.#needs;
    if (!turn) return;
    turn.isCancelled = this.#isStopped = true;
    // The agent knows nothing of this turn yet, so it is ended here. #runTurn finds isCancelled
    // set after its wait and sends nothing.
    if (!turn.promptSent) {
      this.#endTurn({ type: "cancelled" });
      this.#setStatus("ready");
      return;
    }
    const abandon = () => this.#abandonTurn(turn);
    // A second Stop keeps the first timer, so asking again does not lengthen the grace. unref()
    // lets the studio exit while the timer is pending.
    turn.cancelTimer ??= setTimeout(abandon, timeouts.cancelGrace).unref();
    if (this.runtime.gone) return;
    try {
      // This does not end the turn. The agent is expected to answer the open prompt request, and
      // prompt() then tells the end; if no answer comes, the timer does it.
      await this.runtime.conn.notify("session/cancel", { sessionId: this.#providerSessionId });
    } catch (error) {
      log.warn(`cancel could not reach the runtime: ${faultMessage(error)}`);
      await abandon();
    }
  }

  async #abandonTurn(turn: Turn) {
    // Both the timer and a failed notification can lead here, perhaps after the turn has ended.
    // Going on then would close a session that is in use again.
    if (this.#turn !== turn || !this.#leave()) return;
    const { spec, log, runtimes } = this.#needs;
    const reason = `${spec.name} did not stop when asked; its session was closed`;
    log.warn(reason);
    // Without session/close the session can't be taken out of its process, so a process that has
    // no other sessions is ended whole. One that still has some is spared, and this turn gets a
    // cancel.
    const isUnused = !this.runtime.offers.closeSession && !runtimes.hasSessions();
    const mustEnd = spec.isolateSessions || isUnused;
    // Begun before #endTurn, because #closeInRuntime reads the turn to choose the cancel. It is
    // awaited after the events, so a slow closing does not hold them back.
    const closing = this.#closing(
      mustEnd ? runtimes.runtimeGone(this.runtime, reason) : this.#closeInRuntime(),
    );
    this.#endTurn({ type: "cancelled" });
    this.#setStatus("closed", reason);
    await closing;
  }

  /** The turn is cleared before anybody hears "ready" and sends the next message. */
  #endTurn(end: AgentEventBody) {
    const turn = this.#turn;
    if (!turn) return;
    // Comes before the turn is cleared, as #emit takes the turn's id from it.
    this.#emit(end);
    this.#turn = null;
    clearTimeout(turn.cancelTimer);
    // After a normal answer prompt() no longer waits for this promise, so "cancelled" reaches
    // nobody then.
    if (end.type !== "failed") turn.over.resolve("cancelled");
    else if (turn.promptSent) turn.over.reject(new Error(end.error));
    else {
      const message = `${this.#needs.spec.name}: the session ended before the message was sent`;
      turn.over.reject(new Error(message, { cause: end.error }));
    }
  }

  // What the agent reports and asks

  heard(update: Record<string, unknown>) {
    if (update.sessionUpdate === "config_option_update") {
      this.#config.noteOptions(update.configOptions);
      return;
    }
    const event = eventOfUpdate(update, { isInTurn: this.isBusy, tools: this.#tools });
    if (!event) return;
    // The agent can change its mode by itself. Settings and info are brought up to date before the
    // event, so a listener that reads info finds the new mode.
    if (event.type === "session_metadata" && event.meta?.currentModeId) {
      this.#config.currentModeId = event.meta.currentModeId;
      this.#noteMode();
    }
    this.#emit(event);
    this.#tellPlan(update);
  }

  /** The id of the option that answers the agent's question; null when none does. */
  answerTo(question: Record<string, unknown>): string | null {
    // Holds after the turn has been cleared too, so a question that arrives late is not granted.
    if (this.#isStopped) return null;
    const { mode } = this.info;
    const answer = answerPermission(question, { mode, tools: this.#tools, log: this.#needs.log });
    const { kind } = this.#tools.get(asText(asRecord(question.toolCall).toolCallId)) ?? {};
    const chosen = asList(question.options)
      .map(asRecord)
      .find((one) => one.optionId === answer);
    const isRefused = asText(chosen?.kind).startsWith("reject");
    const refused = kind === "switch_mode" ? "plan" : "work";
    // The latest question counts: one that is granted clears an earlier refusal, so #runTurn acts
    // on what came last before the agent stopped.
    if (this.#turn) this.#turn.refused = isRefused ? refused : null;
    this.#tellPlan(question.toolCall);
    return answer;
  }

  /** Claude Code says its plan only as it asks whether to carry it out. Others also say it themselves. */
  #tellPlan(report: unknown) {
    const messageId = asText(asRecord(report).toolCallId);
    const { name, input } = this.#tools.get(messageId) ?? {};
    const text = name === "ExitPlanMode" ? asText(asRecord(input).plan) : "";
    // The same call can come through heard() and again through answerTo(). Remembering its id
    // keeps the plan from being told twice.
    if (!text || messageId === this.#toldPlan) return;
    this.#toldPlan = messageId;
    this.#emit({ type: "message_delta", text, messageId });
  }

  #setStatus(status: AgentSessionStatus, error?: string) {
    this.info.status = status;
    this.#emit({ type: "state_changed", status, ...(error && { error }) });
  }

  #emit(body: AgentEventBody) {
    // These belong to the session, not to a turn, so they carry no turn id even while one runs.
    const isOutside = body.type === "session_metadata" || body.type === "user_message";
    const turnId = isOutside ? null : (this.#turn?.id ?? null);
    try {
      this.#sink(makeEvent(this.info.sessionId, turnId, body));
    } catch (error) {
      // Whoever listens badly must not hold up the session.
      this.#needs.log.warn(`nobody could be told of "${body.type}": ${faultText(error)}`);
    }
  }
}
