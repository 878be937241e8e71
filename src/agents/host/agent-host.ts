/*
 * Opens, drives and closes conversations between pages and agents, and relays what happens in them
 * as events. A session is opened through its agent's adapter from the registry, then sits in a
 * shared map of live sessions beside an event history under the same id. Messages and cancels go
 * out to the adapter; its events come back through onEvent, which updates status and turn, settles
 * approvals, keeps the event and passes it to the sink. A session takes messages only once its
 * opening is finished. Closing drops the host's own state first and asks the adapter afterwards.
 */
import { randomUUID } from "node:crypto";
import type { HostEvent, HostEventBody } from "../../core/answers/agents.ts";
import { faultMessage, faultText } from "../../core/log.ts";
import type { AgentPrompt, AgentSessionCreate } from "../../core/payloads/agents.ts";
import type { Logger } from "../../platform/log.ts";
import {
  type AgentEffort,
  type AgentId,
  type AgentSessionInfo,
  type AgentSessionStatus,
  makeEvent,
} from "../runtimes/records.ts";
import type { ProjectWorkspaces } from "../runtimes/workspaces.ts";
import type { LocalMcpServer } from "../tool-server/mcp-server.ts";
import type { ToolContext } from "../tool-server/tool-contract.ts";
import type { AgentRegistry } from "./agent-registry.ts";
import { AgentWorkspaces, type Outfit, prepareWorkspace } from "./agent-workspaces.ts";
import { Approvals } from "./approvals.ts";
import { EventHistory } from "./event-history.ts";
import type { SpendSetting } from "./generation-settings.ts";
import { HelperRuns } from "./helper-runs.ts";
import { type AgentModelLists, type AgentSignIns, KnownAgents } from "./known-agents.ts";
import { notesOnPicked } from "./picked-skills.ts";
import { ProjectPlaces } from "./project-places.ts";
import { sessionInstructions } from "./session-instructions.ts";
import type { AgentSessionStore } from "./session-store.ts";
import type { SkillsService, ThemesService } from "./skill-services.ts";
import type { SkillTaint } from "./skill-taint.ts";
import { BUSY } from "./turn-work.ts";

const INSTRUCTIONS_MS = 10_000;
/**
 * A session in "error" stays in the live map until it is closed, whereas "closed" removes it. Code
 * that looks for a usable session therefore has to test for both.
 */
const ENDED = new Set<AgentSessionStatus>(["closed", "error"]);
const TEXT_ENUM_AGENTS = new Set<AgentId>(["gemini", "antigravity"]);

type LiveSession = {
  /**
   * One shared object: onEvent writes the status into it and listLive hands it out. setModel also
   * counts on its model having changed once setConfig resolves.
   */
  info: AgentSessionInfo;
  cwd: string;
  /** What the agent doesn't know yet of its project's folder. */
  folderNews(): string | null;
  /** The page that opened it. */
  ownerId: number | null;
  /** From the creator's message until the agent has it. */
  sending: boolean;
  /** Counts the messages: what was prepared for an earlier one is dropped. */
  sendSeq: number;
  /**
   * Set when a cancel comes while the message is still being prepared, so that #send drops it. The
   * next prompt resets it.
   */
  cancelPending: boolean;
  /**
   * Set by any "failed" event, so that a rejected adapter call after it isn't told as a second
   * failure.
   */
  turnFailed: boolean;
  /**
   * Taken from events that carry one, and null again once a turn has completed, failed or been
   * cancelled.
   */
  turnId: string | null;
  /**
   * When the creator sent the message that the turn answers. Between turns, when the last one ended: agents go
   * on by themselves as what they began beside it is done.
   */
  turnAt: number | null;
  askedFrom?: AgentSessionStatus;
};

type Needs = {
  registry: AgentRegistry;
  store: AgentSessionStore;
  signIns?: AgentSignIns;
  modelLists?: AgentModelLists;
  mcp: LocalMcpServer;
  mcpName: string;
  workspaceRoot: string;
  connectDir: string;
  workspaces?: ProjectWorkspaces;
  skills?: SkillsService;
  themes?: ThemesService;
  skillTaint?: SkillTaint;
  /** Null for a project that has none. */
  projectFolder(projectId: string): Promise<string | null>;
  projectDataFolder(projectId: string): Promise<string | null>;
  confirmations: SpendSetting;
  /** Whether agents can use the creator's Jimeng account. */
  jimengCli?(): boolean;
  listCacheMs?: number;
  confirmHoldMs?: number;
  delegateMs?: number;
  /**
   * Called for a completed, cancelled or failed event even if the session is no longer live.
   */
  onTurnSettled?(sessionId: string, reason: "completed" | "cancelled" | "failed"): void;
  /**
   * Called at the end of #end, when the host no longer finds the session under this id.
   */
  onSessionClosed?(sessionId: string): void;
  onAgentsChanged?(): void;
  /** What else is at work for a removed project has to end. */
  onProjectRemoved?(projectId: string): void;
  sink(event: HostEvent): void;
  log: Pick<Logger, "info" | "warn">;
};

/** Every conversation with an agent: opened for a page, kept and told to all of them. */
export class AgentHost {
  readonly agents: KnownAgents;
  readonly approvals: Approvals;
  readonly helpers: HelperRuns;
  readonly workspaces: AgentWorkspaces;
  #needs: Needs;
  #places = new ProjectPlaces();
  #live = new Map<string, LiveSession>();
  /**
   * An entry is made before the agent opens and goes with the session, or at once if the opening
   * fails.
   */
  #kept = new Map<string, EventHistory>();
  /** Sessions whose agent may be telling an earlier conversation again. */
  #opening = new Set<string>();
  /**
   * Openings under way by project, agent and chat, so that requests made at the same time share
   * one session.
   */
  #starting = new Map<string, { ownerId: number | null; opening: Promise<AgentSessionInfo> }>();
  /**
   * Ids stay in here for good, because an opening that began before its page went may finish at
   * any time after.
   */
  #goneOwners = new Set<number>();
  /** How often each project has been removed: what was opened for it before has to go. */
  #removals = new Map<string, number>();

  constructor(needs: Needs) {
    this.#needs = needs;
    this.agents = new KnownAgents(needs);
    this.workspaces = new AgentWorkspaces({ ...needs, root: needs.workspaceRoot });
    this.approvals = new Approvals({
      mcpName: needs.mcpName,
      // Looked up at each call, so approvals see the session's present state, or undefined once it
      // has ended.
      session: (sessionId) => this.#live.get(sessionId),
      emit: (sessionId, turnId, body) => this.#emit(sessionId, turnId, body),
      spending: needs.confirmations,
      holdMs: needs.confirmHoldMs,
      log: needs.log,
    });
    this.helpers = new HelperRuns({
      ...needs,
      agents: this.agents,
      workspaces: this.workspaces,
      projectOf: (sessionId) => this.take(sessionId).info.projectId,
      hasLiveSession: (agentId) =>
        this.listLive().some((info) => info.agentId === agentId && !ENDED.has(info.status)),
      toolContext,
      places: this.#places,
      systemPrompt: (sessionId, about) => this.#systemPrompt(sessionId, about),
    });
  }

  // Opening and closing

  async createSession(
    options: AgentSessionCreate,
    ownerId: number | null = null,
  ): Promise<AgentSessionInfo> {
    if (options.fresh) return this.#start(options, ownerId);
    const { projectId, agentId, chatId = "" } = options;
    // A missing chat counts as "": project "p1" with agent "gemini" and no chat gives
    // "p1\ngemini\n".
    const key = [projectId, agentId, chatId].join("\n");
    let pending = this.#starting.get(key);
    // A loop, because during the wait another caller may have begun an opening whose page has gone
    // as well. The awaited promise settles only after its key is deleted, so the same entry isn't
    // met twice.
    while (pending && this.#hasGone(pending.ownerId)) {
      await pending.opening.catch(() => {}); // it is closed as soon as it is open
      pending = this.#starting.get(key);
    }
    // The session keeps the first caller as its owner, and the options of later callers have no
    // effect.
    if (pending) return pending.opening;
    // The callback of finally runs later than the set below, even if the opening fails at once, so
    // no stale entry stays behind. After a failure the next request starts anew.
    const opening = this.#start(options, ownerId).finally(() => this.#starting.delete(key));
    this.#starting.set(key, { ownerId, opening });
    return opening;
  }

  #hasGone(ownerId: number | null): boolean {
    return ownerId !== null && this.#goneOwners.has(ownerId);
  }

  /**
   * Reuses a live session if it can, else prepares the folder, opens the agent, registers and
   * records the session, and only then checks whether it is still wanted.
   */
  async #start(options: AgentSessionCreate, ownerId: number | null): Promise<AgentSessionInfo> {
    const { store, registry, log } = this.#needs;
    const { agentId, projectId, chatId, fresh = false } = options;
    // Read before the first await and compared at the end. If the project is removed meanwhile,
    // the count goes from undefined to 1, say, and the new session is closed.
    const removals = this.#removals.get(projectId);
    const prefs = store.projectPrefs(projectId);
    const mode = options.mode ?? prefs?.mode ?? "edit";
    const isOfThisChat = (one: { agentId: AgentId; chatId?: string }) =>
      one.agentId === agentId && (one.chatId ?? "") === (chatId ?? "");
    if (!fresh) {
      for (const info of this.listLive(projectId).filter(isOfThisChat)) {
        // The live session is given back as it is: a mode, model or effort in the options isn't
        // applied to it.
        if (!ENDED.has(info.status)) return info;
        await this.closeSession(info.sessionId);
      }
    }
    const adapter = registry.get(agentId);
    // Not awaited, so warming up runs beside the preparation of the folder. Its failure is ignored
    // here.
    adapter.warm?.().catch(() => {});
    const cwd = await prepareWorkspace(await this.workspaces.workspaceFor(projectId));
    // The first match counts, so the order that the store gives decides which conversation is
    // resumed.
    const earlier = fresh
      ? undefined
      : store.sessionsFor(projectId).find((one) => one.providerSessionId && isOfThisChat(one));

    // Made here and not by the agent, since the tool server and the history need the id before the
    // agent opens.
    const sessionId = randomUUID();
    // The project's remembered model is passed on only if no model was asked for and it was
    // remembered for this same agent. It goes under a name of its own, apart from a model that was
    // asked for.
    const { info, folderNews } = await this.#open(sessionId, { ...options, mode }, cwd, {
      ...(!options.model && prefs?.agentId === agentId && { preferredModel: prefs.model }),
      ...(earlier && { resumeProviderSessionId: earlier.providerSessionId }),
    });
    // Has to be set on the info, as later requests find the session of their chat by it.
    if (chatId) info.chatId = chatId;
    // From here on take finds the session, so it can be prompted, cancelled and closed.
    this.#live.set(sessionId, {
      info,
      cwd,
      folderNews,
      ownerId,
      sending: false,
      sendSeq: 0,
      cancelPending: false,
      turnFailed: false,
      turnId: null,
      turnAt: null,
    });
    const { model, createdAt, meta } = info;
    const about = { agentId, mode, ...(model && { model }) };
    store.rememberProject(projectId, about);
    store.recordSession({
      ...about,
      sessionId,
      projectId,
      createdAt,
      ...(chatId && { chatId }),
      // An earlier conversation that didn't come back may do so next time, if nothing is said in this one.
      ...((meta?.resumed || !earlier) && { providerSessionId: meta?.providerSessionId }),
    });
    log.info(`[agent-host] session ${sessionId} (${agentId}, ${mode}) for project ${projectId}`);

    // Checked only now because closeSession goes by the live map: an unwanted session has to be in
    // it for all that it holds to be freed.
    let unwanted: string | undefined;
    if (ENDED.has(info.status)) {
      unwanted = `${adapter.name}: the session ended while it was opening`;
    } else if (this.#hasGone(ownerId)) {
      unwanted = "the window that asked for this session has closed";
    } else if (this.#removals.get(projectId) !== removals) {
      unwanted = "the project was removed while its agent was opening";
    }
    if (unwanted === undefined) return info;
    await this.closeSession(sessionId);
    throw new Error(unwanted);
  }

  /** Opens the agent's own session. Until that stands, nothing of it is kept. */
  async #open(
    sessionId: string,
    { agentId, projectId, mode, model, effort }: AgentSessionCreate & { mode: "plan" | "edit" },
    cwd: string,
    earlier: { preferredModel?: string; resumeProviderSessionId?: string },
  ): Promise<Pick<LiveSession, "info" | "folderNews">> {
    const { mcp, mcpName, registry, jimengCli } = this.#needs;
    const ctx = toolContext({ sessionId, projectId, mode, agentId, workspace: cwd });
    // Registered first, as the server's instructions are asked for by this session id and the
    // agent is given the endpoint when it opens.
    const endpoint = mcp.register(ctx, mcpName, (call) => this.approvals.confirm(sessionId, call));
    // Has to exist before the agent opens: events already arrive during that call, and onEvent
    // keeps them only where there is a history.
    this.#kept.set(sessionId, new EventHistory());
    this.#opening.add(sessionId);
    try {
      const [outfit, server] = await Promise.all([
        this.workspaces.outfit(cwd, projectId, agentId),
        this.#serverInstructions(sessionId),
      ]);
      // The tool server and the session share this one function, so tool answers and messages draw
      // on the same news.
      const folderNews = this.#places.newsFor(projectId, outfit.folder);
      mcp.setNews(sessionId, folderNews);
      const systemPrompt = sessionInstructions({
        ...outfit,
        mcpName,
        server,
        jimeng: jimengCli?.(),
        ownAgent: agentId === "tavren",
      });
      // Either folder may be null. If both are the same path, the Set below passes it on once.
      const folders = [outfit.folder, outfit.dataFolder].filter((one) => one !== null);
      const info = await registry.get(agentId).createSession(
        {
          sessionId,
          projectId,
          cwd,
          mode,
          mcp: endpoint,
          systemPrompt,
          ...earlier,
          ...(folders.length > 0 && { additionalDirectories: [...new Set(folders)] }),
          ...(model && { model }),
          ...(effort && { effort }),
        },
        (event) => {
          // An agent may turn out to be signed out at any time, also long after opening. Pages are
          // notified only if noteSignIn returns true; the event itself is passed on either way.
          const isSignedOut = event.type === "state_changed" && event.status === "auth_required";
          if (isSignedOut && this.agents.noteSignIn(agentId, false)) {
            this.agents.notifyAgentsChanged();
          }
          this.onEvent(event);
        },
      );
      // An array and not `||`, which would skip keepModels whenever noteSignIn returned true.
      const isNew = [this.agents.noteSignIn(agentId, true), this.agents.keepModels(agentId)];
      if (isNew.includes(true)) this.agents.notifyAgentsChanged();
      return { info, folderNews };
    } catch (error) {
      // Undoes what was set up above. Nothing is in the live map or the store yet, so the caller
      // has nothing to clean up.
      mcp.unregister(sessionId);
      this.#kept.delete(sessionId);
      throw error;
    } finally {
      // From here on events count as new. This has to happen on failure too, or the id would stay
      // in the set.
      this.#opening.delete(sessionId);
    }
  }

  async #systemPrompt(sessionId: string, about: Outfit & { helper: true }): Promise<string> {
    const server = await this.#serverInstructions(sessionId);
    return sessionInstructions({ ...about, mcpName: this.#needs.mcpName, server });
  }

  /** An agent begins without them when they take too long. */
  async #serverInstructions(sessionId: string): Promise<string | null> {
    const late = Promise.withResolvers<null>();
    // With unref this timer alone doesn't keep the process running.
    const timer = setTimeout(late.resolve, INSTRUCTIONS_MS, null).unref();
    // A failure counts as having no instructions. The catch also covers a rejection that comes
    // after the time is up, which nobody awaits any more.
    const asked = this.#needs.mcp.instructions(sessionId).catch(() => null);
    const instructions = await Promise.race([asked, late.promise]);
    clearTimeout(timer);
    return instructions;
  }

  /**
   * An unknown or already closed id is ignored, so closing twice does no harm.
   */
  async closeSession(sessionId: string) {
    const session = this.#live.get(sessionId);
    if (!session) return;
    // Comes before the adapter is asked, so a "closed" event from it finds no live session and
    // doesn't end this one again.
    this.#end(sessionId);
    await this.#needs.registry
      .get(session.info.agentId)
      .closeSession(sessionId)
      .catch(() => {});
  }

  /** The page has gone for good: what it opened goes with it. */
  async closeOwnedBy(ownerId: number) {
    // Noted before anything is closed: sessions still opening aren't in the live map yet, and
    // #start closes them when it finds their owner here.
    this.#goneOwners.add(ownerId);
    const owned = [...this.#live.values()].filter((session) => session.ownerId === ownerId);
    await Promise.all(owned.map(({ info }) => this.closeSession(info.sessionId)));
  }

  /**
   * The count goes up before the first await, so that openings under way notice the removal. Live
   * sessions are closed before the folder they work in is removed.
   */
  async removeWorkspaces(projectId: string) {
    this.#removals.set(projectId, (this.#removals.get(projectId) ?? 0) + 1);
    this.#needs.onProjectRemoved?.(projectId); // agents may take long to close
    const live = this.listLive(projectId);
    await Promise.all(live.map(({ sessionId }) => this.closeSession(sessionId)));
    await this.workspaces.remove(projectId);
    this.#places.leave(projectId);
  }

  /** Agents at work hear of it with their next tool's answer, all others with the next message. */
  projectMoved(projectId: string, folder: string) {
    this.#places.isAt(projectId, folder);
  }

  /**
   * Sessions are ended here without asking each adapter to close them, as disposeAll follows for
   * all adapters. The tool server closes last, so it is still there while the agents shut down.
   */
  async dispose() {
    const { registry, mcp } = this.#needs;
    this.agents.cancelAllSetups();
    this.helpers.stopAll();
    for (const sessionId of [...this.#live.keys()]) this.#end(sessionId);
    await registry.disposeAll();
    await mcp.close();
  }

  /** Frees all that is held for a session, which from then on doesn't exist. */
  #end(sessionId: string) {
    const { mcp, store, skillTaint, onSessionClosed } = this.#needs;
    // Has to come before the deletion, since approvals look their session up in the live map.
    this.approvals.answerApprovals(sessionId, true);
    this.#live.delete(sessionId);
    this.#kept.delete(sessionId);
    mcp.unregister(sessionId);
    store.endSession(sessionId);
    skillTaint?.clearSession(sessionId);
    onSessionClosed?.(sessionId);
  }

  // What is asked of a session

  take(sessionId: string): LiveSession {
    const session = this.#live.get(sessionId);
    // For callers that can't go on without the session. The lookups below answer an unknown id
    // with null, false or an empty list instead.
    if (!session) throw new Error(`unknown session ${sessionId}`);
    return session;
  }

  history(sessionId: string): HostEvent[] {
    return this.#kept.get(sessionId)?.all() ?? [];
  }

  /**
   * Sessions in "error" are listed too, and the infos are the host's own objects, not copies.
   */
  listLive(projectId?: string): AgentSessionInfo[] {
    const all = Array.from(this.#live.values(), ({ info }) => info);
    return projectId === undefined ? all : all.filter((info) => info.projectId === projectId);
  }

  /** Conversations that can be brought back, the newest first. */
  conversations(projectId: string): { agentId: AgentId; createdAt: number }[] {
    return this.#needs.store
      .sessionsFor(projectId)
      .filter(({ providerSessionId }) => providerSessionId)
      .map(({ agentId, createdAt }) => ({ agentId, createdAt }));
  }

  /**
   * Goes by the status alone. A message that is still being prepared shows in `sending`, which
   * prompt checks as well.
   */
  turnRunning(sessionId: string): boolean {
    const session = this.#live.get(sessionId);
    return session !== undefined && BUSY.has(session.info.status);
  }

  /**
   * Null for an unknown session, and for one that has had neither a message nor the end of a turn.
   */
  turnOf(sessionId: string): number | null {
    return this.#live.get(sessionId)?.turnAt ?? null;
  }

  ownerOf(sessionId: string): number | null {
    return this.#live.get(sessionId)?.ownerId ?? null;
  }

  workspaceOf(sessionId: string): string | null {
    return this.#live.get(sessionId)?.cwd ?? null;
  }

  async setModel(sessionId: string, model: string) {
    const { info } = this.take(sessionId);
    const { agentId, projectId, mode } = info;
    const adapter = this.#needs.registry.get(agentId);
    await adapter.setConfig(sessionId, { model });
    // A model that wasn't taken shows only in the info being unchanged. Throwing here keeps it out
    // of the project's preferences, from which the next session would take it.
    if (info.model !== model) throw new Error(`${adapter.name} does not offer the model ${model}`);
    this.#needs.store.rememberProject(projectId, { agentId, mode, model });
  }

  async setEffort(sessionId: string, effort: AgentEffort) {
    const { agentId } = this.take(sessionId).info;
    await this.#needs.registry.get(agentId).setConfig(sessionId, { effort });
  }

  helperFailed(sessionId: string, about: { agentId: AgentId; what: string; error: string }) {
    const session = this.#live.get(sessionId);
    if (!session) return;
    const { registry } = this.#needs;
    const { agentId } = about;
    // An id that the registry doesn't know serves as the name itself, since get is called only
    // after has.
    const agentName = registry.has(agentId) ? registry.get(agentId).name : agentId;
    this.#emit(sessionId, session.turnId, { type: "helper_failed", agentName, ...about });
  }

  // Turns

  /** Sends the creator's message. What comes of it is told by events. */
  prompt(
    sessionId: string,
    text: string,
    images: NonNullable<AgentPrompt["images"]> = [],
    skills: string[] = [],
  ) {
    const session = this.take(sessionId);
    // `sending` covers the time before the agent has the message, when the status isn't busy yet.
    if (session.sending || BUSY.has(session.info.status)) {
      throw new Error("a turn is already running");
    }
    const seq = ++session.sendSeq;
    session.turnFailed = session.cancelPending = false;
    session.sending = true;
    // Takes back the stop that an earlier cancel left on the session's tools.
    this.#needs.mcp.setStopped(sessionId, false);
    // Duplicates go and the first order stays: ["a", "b", "a"] becomes ["a", "b"].
    const names = [...new Set(skills)];
    // Made here and not through #emit, because the event's own time is needed as the start of the
    // turn.
    const told = makeEvent<HostEventBody>(sessionId, null, {
      type: "user_message",
      text,
      ...(names.length > 0 && { skills: names }),
    });
    session.turnAt = told.at;
    this.onEvent(told);
    const { providerSessionId } = session.info.meta ?? {};
    // Makes up for #start leaving the id out of the record when an earlier conversation didn't
    // come back: now that something is said in this one, it is the one to resume.
    if (providerSessionId) this.#needs.store.noteConversation(sessionId, providerSessionId);

    // False once the session has ended, a later message was sent or this one was cancelled.
    // Comparing the object also tells when the entry is gone.
    const isCurrent = () =>
      this.#live.get(sessionId) === session && session.sendSeq === seq && !session.cancelPending;
    // Not awaited: the caller returns at once, and a failure becomes a "failed" event.
    this.#send(session, { text, images, names, isCurrent }).catch((error) => {
      // Leaves a later message alone. If message 1 was cancelled and message 2 is being prepared,
      // sendSeq is 2, so a failure of 1 doesn't clear the flag of 2.
      if (session.sendSeq === seq) session.sending = false;
      if (!isCurrent()) return;
      this.#needs.log.warn(`[agent-host] turn failed for ${sessionId}: ${faultText(error)}`);
      if (session.turnFailed) return;
      this.#emit(sessionId, null, { type: "failed", error: faultMessage(error) });
    });
  }

  async #send(
    session: LiveSession,
    message: {
      text: string;
      images: NonNullable<AgentPrompt["images"]>;
      names: string[];
      isCurrent(): boolean;
    },
  ) {
    const { text, images, names, isCurrent } = message;
    const notes = await notesOnPicked(
      { ...this.#needs, workspaces: this.workspaces },
      session,
      names,
    );
    const { sessionId, agentId, projectId } = session.info;
    // If the lookup fails, the message goes out all the same, without an update of the place.
    const folder = await this.#needs.projectFolder(projectId).catch(() => null);
    // A cancel, a newer message or the closing of the session may have come during the waits
    // above.
    if (!isCurrent()) return;
    // From here on a cancel goes to the adapter, as the agent is about to have the message.
    session.sending = false;
    // Before folderNews is asked, so that a move found just now goes out with this message.
    if (folder !== null) this.#places.isAt(projectId, folder);
    // Empty parts are left out: with no news, one note "N" and the text "Hi", the agent gets "N",
    // a blank line and "Hi".
    const whole = [session.folderNews(), ...notes, text].filter(Boolean).join("\n\n");
    await this.#needs.registry.get(agentId).prompt(sessionId, whole, images);
  }

  /**
   * Pending approvals and running tools are stopped in either case. What follows depends on
   * whether the agent already has the message.
   */
  async cancel(sessionId: string) {
    const session = this.take(sessionId);
    const { info } = session;
    this.approvals.answerApprovals(sessionId);
    this.#needs.mcp.abortSession(sessionId);
    this.#needs.mcp.setStopped(sessionId, true);
    // The agent knows nothing of this message yet, so the adapter isn't asked. The host tells the
    // cancellation itself and #send stops at its check.
    if (session.sending) {
      session.sending = false;
      session.cancelPending = true;
      this.#emit(sessionId, session.turnId, { type: "cancelled" });
      if (info.status !== "ready") {
        this.#emit(sessionId, null, { type: "state_changed", status: "ready" });
      }
      return;
    }
    // Read before the await, during which the status may change.
    const wasBusy = BUSY.has(info.status);
    await this.#needs.registry.get(info.agentId).cancel(sessionId);
    const isIdle = this.#live.get(sessionId) === session && !BUSY.has(info.status);
    // With no turn running before and none begun since, the host tells the cancellation itself.
    if (!wasBusy && isIdle && !session.sending) {
      this.#emit(sessionId, null, { type: "cancelled" });
    }
  }

  // Events

  #emit(sessionId: string, turnId: string | null, body: HostEventBody) {
    this.onEvent(makeEvent(sessionId, turnId, body));
  }

  /** The one way of all that is told of sessions. */
  onEvent(event: HostEvent) {
    const { sessionId, type } = event;
    const session = this.#live.get(sessionId);
    const history = this.#kept.get(sessionId);
    const isOpening = this.#opening.has(sessionId);
    if (session) {
      if (type === "failed") session.turnFailed = true;
      if (event.turnId && !isOpening) session.turnId = event.turnId;
    }
    if (type === "completed" || type === "cancelled" || type === "failed") {
      // Approvals still open when a turn ends are answered here, so none outlives its turn.
      this.approvals.answerApprovals(sessionId, true);
      if (session) {
        session.turnId = null;
        session.turnAt = event.at;
      }
      this.#needs.onTurnSettled?.(sessionId, type);
    }
    if (type === "state_changed" && session) {
      session.info.status = event.status;
      // The event still reaches the sink below, though the session is gone by then.
      if (event.status === "closed") this.#end(sessionId);
      else if (event.status === "error") {
        // The session stays live with its history, so pages can still read it. #start closes it
        // when the same chat is opened again.
        this.#needs.store.endSession(sessionId);
        this.approvals.answerApprovals(sessionId, true);
      }
    }
    // States and metadata that come during opening concern the session being opened, so they
    // aren't marked as told again.
    const isState = type === "state_changed" || type === "session_metadata";
    const told: HostEvent = isOpening && !isState ? { ...event, replayed: true } : event;
    // Kept in its marked form, so a page that reads the history later can tell replayed events as
    // well. Without a history the event still goes to the sink.
    history?.keepEvent(told);
    this.#needs.sink(told);
  }
}

/** Some agents only take texts as the values that an argument may have. */
function toolContext(about: Omit<ToolContext, "textEnums"> & { agentId: AgentId }): ToolContext {
  // For "gemini" this adds textEnums: true. For agents outside the set the key is absent, as
  // spreading false adds nothing.
  return { ...about, ...(TEXT_ENUM_AGENTS.has(about.agentId) && { textEnums: true }) };
}
