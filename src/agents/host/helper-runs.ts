/*
 * Runs a short session of one agent on behalf of another and returns its last words, the media it
 * brought in and its folder. `delegate` sets the time limit and words the failure, while `#make`
 * prepares the workspace, registers the tool server, opens the session and takes one or two turns.
 * Both share a `Run` record, which `#hear` fills from the session's events and `imported` fills
 * with media, found by session id. Whatever the outcome, `#make` unregisters the session and
 * closes it if it opened.
 */
import { randomUUID } from "node:crypto";
import { faultMessage } from "../../core/log.ts";
import type { Logger } from "../../platform/log.ts";
import type { AgentEvent, AgentId } from "../runtimes/records.ts";
import type { LocalMcpServer } from "../tool-server/mcp-server.ts";
import type { ToolContext } from "../tool-server/tool-contract.ts";
import type { AgentRegistry } from "./agent-registry.ts";
import type { AgentWorkspaces } from "./agent-workspaces.ts";
import type { KnownAgents } from "./known-agents.ts";
import type { ProjectPlaces } from "./project-places.ts";

const DELEGATE_MS = 20 * 60_000;

/** What a helper has made and said so far. */
type Run = {
  media: unknown[];
  text: string;
  messageId?: string;
  /** What it says next is another message. */
  isSaid: boolean;
  failure: string | null;
};
export type HelperResult = { text: string; media: unknown[]; cwd: string };

type Order = {
  agentId: AgentId;
  /** The session that it works for. */
  from: string;
  projectId?: string;
  prompt: string;
  signal: AbortSignal;
  /** May ask for more after the first turn. */
  again?(result: HelperResult): Promise<string | null>;
};

type Needs = {
  registry: AgentRegistry;
  agents: KnownAgents;
  workspaces: AgentWorkspaces;
  mcp: LocalMcpServer;
  mcpName: string;
  places: ProjectPlaces;
  /** The project of a live session. */
  projectOf(sessionId: string): string;
  hasLiveSession(agentId: AgentId): boolean;
  toolContext(about: Omit<ToolContext, "textEnums"> & { agentId: AgentId }): ToolContext;
  systemPrompt(
    sessionId: string,
    about: { folder: string | null; dataFolder: string | null; helper: true },
  ): Promise<string>;
  delegateMs?: number;
  log: Pick<Logger, "info" | "warn">;
};

/** Short sessions in which one agent makes media for another, with its own generator. */
export class HelperRuns {
  #needs: Needs;
  #delegates = new Map<string, Run>();
  /**
   * Shared by the delegations of this object. An aborted controller stays aborted, so a delegation
   * begun after `stopAll` is stopped too.
   */
  #stop = new AbortController();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /** Notes media that a helper brought into the project. */
  imported(sessionId: string, media: unknown[]) {
    // Does nothing for a session that is not a running helper.
    this.#delegates.get(sessionId)?.media.push(...media);
  }

  /** Whether an agent could make media itself. Null for an unknown one. */
  async ownGenerator(agentId: AgentId): Promise<{ name: string; ready: boolean } | null> {
    const { registry, agents, hasLiveSession } = this.#needs;
    if (!registry.has(agentId)) return null;
    const adapter = registry.get(agentId);
    // A failed detection counts as not installed, so `ready` becomes false.
    const found = await adapter.detect().catch(() => null);
    const signedIn = found?.signedIn ?? agents.isSignedIn(agentId);
    const canWork = found?.installed === true && found.embeddable && signedIn !== false;
    // An unknown sign-in is not enough by itself: it takes a live session of that agent to count
    // as ready. A known false rules it out even then.
    const ready = canWork && (signedIn === true || hasLiveSession(agentId));
    return { name: adapter.name, ready };
  }

  stopAll() {
    this.#stop.abort();
  }

  async delegate(order: Order): Promise<HelperResult> {
    const { registry, projectOf, log, delegateMs = DELEGATE_MS } = this.#needs;
    const { agentId, from } = order;
    const projectId = order.projectId ?? projectOf(from);
    const adapter = registry.get(agentId);
    const late = AbortSignal.timeout(delegateMs);
    // Whichever comes first ends the work: the caller, the time limit or `stopAll`.
    const stop = AbortSignal.any([order.signal, late, this.#stop.signal]);
    const whyStopped = () => new Error(late.aborted ? "it took too long" : "it was stopped");
    const run: Run = { media: [], text: "", isSaid: false, failure: null };
    try {
      return await this.#make(order, { projectId, run, stop, whyStopped });
    } catch (error) {
      // What the session itself reported goes before the caught error, which may only tell that
      // the turn ended.
      const reason = run.failure ?? faultMessage(error);
      log.warn(`[agent-host] ${agentId} did not make media for session ${from}: ${reason}`);
      const words = run.text.trim() && ` Its last words: ${run.text.trim()}`;
      throw new Error(`${adapter.name} failed: ${reason}.${words}`);
    }
  }

  async #make(
    { agentId, from, prompt, again }: Order,
    about: {
      projectId: string;
      run: Run;
      stop: AbortSignal;
      whyStopped(): Error;
    },
  ): Promise<HelperResult> {
    const { registry, workspaces, mcp, mcpName, places, toolContext, systemPrompt, log } =
      this.#needs;
    const { projectId, run, stop, whyStopped } = about;
    const adapter = registry.get(agentId);
    const sessionId = randomUUID();
    // Entered before the session opens, so that media and events can find the run from the start.
    this.#delegates.set(sessionId, run);
    const stopped = Promise.withResolvers<never>();
    // A stop may come while nothing races against this promise; without a handler that would be an
    // unhandled rejection.
    stopped.promise.catch(() => {});
    const onStop = () => stopped.reject(whyStopped());
    // An abort that came earlier fires no event, so it is checked by hand.
    if (stop.aborted) onStop();
    stop.addEventListener("abort", onStop);
    // Ends the waiting, not the work itself: `work` may still finish later, which the cleanup
    // below allows for.
    const unlessStopped = <T>(work: Promise<T>) => Promise.race([work, stopped.promise]);

    let opening: Promise<unknown> | undefined;
    let isOpen = false;
    try {
      // A head start that nobody waits for; if it fails, the steps below go on regardless.
      adapter.warm?.().catch(() => {});
      const { cwd, folder, dataFolder } = await unlessStopped(
        workspaces.prepare(projectId, agentId),
      );
      const ctx = { sessionId, projectId, mode: "edit", agentId, workspace: cwd } as const;
      // Must come before `createSession`, which is given the endpoint.
      const endpoint = mcp.register(toolContext({ ...ctx, helper: true }), mcpName);
      mcp.setNews(sessionId, places.newsFor(projectId, folder));
      const instructions = { folder, dataFolder, helper: true } as const;
      const prepared = await unlessStopped(systemPrompt(sessionId, instructions));
      // Null folders are left out, and the `Set` below lists a folder once if both are the same.
      const folders = [folder, dataFolder].filter((one) => one !== null);
      // Kept in a variable outside the `try`, so that cleanup can reach a session that opens after
      // the wait for it was given up.
      opening = adapter.createSession(
        {
          sessionId,
          projectId,
          cwd,
          mode: "edit",
          mcp: endpoint,
          systemPrompt: prepared,
          ...(folders.length > 0 && { additionalDirectories: [...new Set(folders)] }),
        },
        (event) => {
          // Events that arrive after cleanup began are dropped, so closing cannot mark the run as
          // failed.
          if (this.#delegates.has(sessionId)) this.#hear(run, agentId, event);
        },
      );
      await unlessStopped(opening);
      isOpen = true;
      log.info(`[agent-host] ${agentId} session ${sessionId} makes media for session ${from}`);

      const turn = async (text: string): Promise<HelperResult> => {
        // The second turn's words then replace those of the first instead of following them.
        run.isSaid = true;
        const stopReason = await unlessStopped(adapter.prompt(sessionId, text));
        // A turn can end normally although a `failed` event came during it.
        if (run.failure) throw new Error(run.failure);
        if (stopReason === "cancelled" || stopReason === "refusal") {
          throw new Error(`its turn ended (${stopReason})`);
        }
        // `media` is the run's own array, so after a second turn it holds what both turns brought.
        return { text: run.text.trim(), media: run.media, cwd };
      };
      const result = await turn(prompt);
      const more = await again?.(result);
      // Null or an empty text asks for nothing more, and the first result stands.
      return more ? await turn(more) : result;
    } finally {
      this.#delegates.delete(sessionId); // that its session closes is no failure
      stop.removeEventListener("abort", onStop);
      mcp.unregister(sessionId);
      const close = async () => {
        // A stopped turn may still be running in the adapter, so it is cancelled before the
        // session closes.
        if (stop.aborted) await adapter.cancel(sessionId).catch(() => {});
        await adapter.closeSession(sessionId);
      };
      // One that is still opening is closed when it has opened.
      if (isOpen) await close().catch(() => {});
      else opening?.then(close).catch(() => {});
    }
  }

  #hear(run: Run, agentId: AgentId, event: AgentEvent) {
    if (event.type === "message_delta") {
      // Pieces "Do" and "ne" with one id give "Done"; a piece with another id, or one after a tool
      // started, begins the text anew. So `text` holds only the latest message.
      const isNew = run.isSaid || event.messageId !== run.messageId;
      run.text = (isNew ? "" : run.text) + event.text;
      run.messageId = event.messageId;
      run.isSaid = false;
    }
    if (event.type === "tool_started") run.isSaid = true;
    if (event.type === "failed") run.failure = event.error;
    if (event.type !== "state_changed") return;
    if (event.status === "auth_required") {
      // Others are told only when `noteSignIn` gives a truthy answer.
      if (this.#needs.agents.noteSignIn(agentId, false)) this.#needs.agents.notifyAgentsChanged();
      run.failure = "it is not signed in";
    }
    if (event.status === "error" || event.status === "closed") {
      // Keeps an earlier reason: a session that needs a sign-in and then closes still reports "it
      // is not signed in".
      run.failure ??= event.error ?? "its session ended";
    }
  }
}
