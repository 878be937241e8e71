/*
 * Lists the registered agents with what is known of their sign-in and models, and runs their
 * installing, connecting and signing in. A listing detects the agents through the registry and
 * adds the stored records, which connecting, authenticating and model reports keep up to date. All
 * setups of one agent share one place for an abort controller, so a new one ends the one before.
 * Storing a record tells nobody: callers follow it with `notifyAgentsChanged`, which drops the
 * cached list and also disowns a detection that still runs.
 */
import { mkdir } from "node:fs/promises";
import { z } from "zod";
import { JsonStore } from "../../core/json-store.ts";
import { faultMessage } from "../../core/log.ts";
import type { Logger } from "../../platform/log.ts";
import { clearVersionProbeCache } from "../runtimes/commands.ts";
import type { AgentId, AgentListing, ModelList } from "../runtimes/records.ts";
import { resetLoginPathCache } from "../runtimes/search-path.ts";
import type { AgentRegistry } from "./agent-registry.ts";

/** The product's own agent has no models to choose from before it runs. */
const WITHOUT_MODELS: AgentId = "tavren";

const SignInsSchema = z.object({ agents: z.record(z.string(), z.boolean()) });
const ModelOption = z.object({
  id: z.string(),
  name: z.string(),
  description: z.string().optional(),
});
const ModelsSchema = z.object({ options: z.array(ModelOption), current: z.string().optional() });
const ModelListsSchema = z.object({ agents: z.record(z.string(), ModelsSchema) });

type Records<T> = { get(agentId: string): T | undefined; set(agentId: string, value: T): void };

/** What is known of each agent. Without a file it lasts for this run. */
function recordsOf<T>(schema: z.ZodType<{ agents: Record<string, T> }>, file?: string): Records<T> {
  const store = file ? new JsonStore(file, schema, { agents: {} }) : null;
  // The records are held in memory from here on. The file is read when the store is made and
  // written on each change.
  let agents = store?.get().agents ?? {};
  return {
    get: (agentId) => agents[agentId],
    set(agentId, value) {
      // An equal value costs no write. The comparison is of JSON text, so the same fields in
      // another order count as a change.
      if (JSON.stringify(agents[agentId]) === JSON.stringify(value)) return;
      agents = { ...agents, [agentId]: value };
      store?.set({ agents });
    },
  };
}

export type AgentSignIns = Records<boolean>;
export const agentSignIns = (file?: string): AgentSignIns => recordsOf(SignInsSchema, file);

export type AgentModelLists = Records<ModelList>;
export const agentModelLists = (file?: string): AgentModelLists =>
  recordsOf(ModelListsSchema, file);

type Needs = {
  registry: AgentRegistry;
  signIns?: AgentSignIns;
  modelLists?: AgentModelLists;
  /** Where an agent is tried. */
  connectDir: string;
  /**
   * Without it the time is 0 and no list is reused, though calls at the same moment still share
   * one detection.
   */
  listCacheMs?: number;
  onAgentsChanged?(): void;
  log: Pick<Logger, "info" | "warn">;
};

/** The agents with what a creator does before a session: installing, signing in, choosing a model. */
export class KnownAgents {
  #needs: Needs;
  #signIns: AgentSignIns;
  #modelLists: AgentModelLists;
  #listed: { at: number; agents: AgentListing[] } | null = null;
  #listing: Promise<AgentListing[]> | null = null;
  /** One for each agent that is being set up. */
  #setups = new Map<AgentId, AbortController>();
  /**
   * `done` is what callers wait for, `stop` the signal of its setup. A cancelled installation
   * stays here until its work has ended, so that the next one can wait for it.
   */
  #installs = new Map<AgentId, { done: Promise<void>; stop: AbortSignal | undefined }>();
  #refreshes = new Map<AgentId, Promise<void>>();
  /**
   * Agents that were asked for their models in this run. They stay here even if the asking failed,
   * so listings don't ask again and again.
   */
  #learnt = new Set<AgentId>();

  constructor(needs: Needs) {
    this.#needs = needs;
    this.#signIns = needs.signIns ?? agentSignIns();
    this.#modelLists = needs.modelLists ?? agentModelLists();
  }

  async listAgents({ fresh = false } = {}): Promise<AgentListing[]> {
    // This drops only the finished list. A detection that is already running is still joined
    // below.
    if (fresh) this.#listed = null;
    const { listCacheMs = 0 } = this.#needs;
    const listed = this.#listed;
    // `performance.now()` doesn't jump when the system clock is set. With 60,000 ms, a list is
    // reused up to 59,999 ms and no longer.
    if (listed && performance.now() - listed.at < listCacheMs) return listed.agents;
    if (this.#listing) return this.#listing;
    const listing = this.#detect();
    this.#listing = listing;
    try {
      const agents = await listing;
      // If the agents changed while this detection ran, `#listing` is no longer this one. Its
      // callers still get the result, but it isn't cached, and a newer detection stays in place.
      if (this.#listing === listing) this.#listed = { at: performance.now(), agents };
      return agents;
    } finally {
      if (this.#listing === listing) this.#listing = null;
    }
  }

  async #detect(): Promise<AgentListing[]> {
    const found = await this.#needs.registry.detectAll();
    return found.map((agent) => {
      if (!agent.installed) return agent;
      // What the detection itself says comes first, also when it says false. If neither source
      // knows, the field is left out, which is not the same as signed out.
      const signedIn = agent.signedIn ?? this.#signIns.get(agent.id);
      return this.#withModels({ ...agent, ...(signedIn !== undefined && { signedIn }) });
    });
  }

  isSignedIn(agentId: AgentId): boolean | undefined {
    return this.#signIns.get(agentId);
  }

  /** Tells whether that is new. */
  noteSignIn(agentId: AgentId, signedIn: boolean): boolean {
    // The first answer about an agent counts as new even if it is false, because nothing was
    // stored before.
    if (this.#signIns.get(agentId) === signedIn) return false;
    this.#signIns.set(agentId, signedIn);
    return true;
  }

  notifyAgentsChanged() {
    this.#listed = null;
    this.#listing = null; // what it finds is of before
    this.#needs.onAgentsChanged?.();
  }

  // Setting up

  install(agentId: AgentId): Promise<void> {
    const running = this.#installs.get(agentId);
    // Whoever asks during an installation gets the same promise. Only one whose signal is aborted
    // makes room for another.
    if (running && !running.stop?.aborted) return running.done;
    const done = this.#install(agentId, running?.done).finally(() => {
      // A cancelled installation may end after its successor was entered here, and must not remove
      // that one's entry.
      if (this.#installs.get(agentId) === install) this.#installs.delete(agentId);
    });
    // `#install` runs up to its first real wait before it returns, and by then `#setUp` has stored
    // the controller. An `await` put in before that would leave `stop` without the right signal,
    // and a cancelled installation would be taken for a running one.
    const install = { done, stop: this.#setups.get(agentId)?.signal };
    this.#installs.set(agentId, install);
    return done;
  }

  /** `givenUp` is an earlier one, which may still be at its files. */
  async #install(agentId: AgentId, givenUp?: Promise<void>) {
    const adapter = this.#needs.registry.get(agentId);
    if (!adapter.install) throw new Error(`${adapter.name} is not installed by Tavren`);
    this.#log(`installing ${agentId}`);
    await this.#setUp(agentId, async (signal) => {
      if (givenUp) {
        // The earlier error goes to those who asked for that installation. Here it matters only
        // that the work is over.
        await givenUp.catch(() => {});
        // This one may have been cancelled while it waited. Then the adapter isn't started at all.
        signal.throwIfAborted();
      }
      await adapter.install?.(signal);
    });
    // Reached only on success, as an error or a cancellation throws past it.
    this.notifyAgentsChanged();
  }

  async connect(agentId: AgentId): Promise<"connected" | "signed-out"> {
    const adapter = this.#needs.registry.get(agentId);
    const folder = await this.#tryingFolder();
    const status = await this.#setUp(agentId, (signal) => adapter.connect(folder, signal));
    const isConnected = status === "connected";
    // Being signed out is stored too. If connecting throws, the stored answer stays as it was.
    this.noteSignIn(agentId, isConnected);
    this.keepModels(agentId);
    this.#log(`${agentId} ${isConnected ? "connected" : "is not signed in"}`);
    this.notifyAgentsChanged();
    return status;
  }

  async authMethods(agentId: AgentId) {
    return this.#needs.registry.get(agentId).authMethods();
  }

  async authenticate(agentId: AgentId, methodId: string) {
    const adapter = this.#needs.registry.get(agentId);
    await this.#setUp(agentId, (signal) => adapter.authenticate(methodId, signal));
    // There is no status to look at as in `connect`: that the adapter came back without throwing
    // counts as signed in.
    this.noteSignIn(agentId, true);
    this.notifyAgentsChanged();
  }

  cancelSetup(agentId: AgentId) {
    // This only gives the signal. The work may take a while to stop, and its own caller sees how
    // it ended.
    this.#setups.get(agentId)?.abort();
    this.#setups.delete(agentId);
  }

  cancelAllSetups() {
    for (const agentId of [...this.#setups.keys()]) this.cancelSetup(agentId);
  }

  /** A new setup of an agent ends the one before. */
  async #setUp<T>(agentId: AgentId, work: (signal: AbortSignal) => T): Promise<Awaited<T>> {
    this.cancelSetup(agentId);
    const setup = new AbortController();
    this.#setups.set(agentId, setup);
    try {
      // The `await` holds `finally` back until the work is done. Without it the controller would
      // be removed at once and cancelling would find nothing.
      return await work(setup.signal);
    } finally {
      // After a newer setup has begun, the entry belongs to that one.
      if (this.#setups.get(agentId) === setup) this.#setups.delete(agentId);
    }
  }

  async #tryingFolder(): Promise<string> {
    await mkdir(this.#needs.connectDir, { recursive: true });
    return this.#needs.connectDir;
  }

  // Models

  /** Keeps the models that an agent reports now. Tells whether that changed anything. */
  keepModels(agentId: AgentId): boolean {
    const { registry } = this.#needs;
    if (agentId === WITHOUT_MODELS || !registry.has(agentId)) return false;
    const found = registry.get(agentId).models?.();
    if (!found) return false;
    const stored = this.#modelLists.get(agentId);
    // An empty report doesn't displace a stored list. With m1 stored and `options: []` reported,
    // m1 stays, and so does the stored `current` if there is one. If nothing was stored, the empty
    // report itself is kept.
    const keeps = found.options.length > 0 || !stored;
    const next = keeps
      ? found
      : { ...found, options: stored.options, ...(stored.current && { current: stored.current }) };
    if (JSON.stringify(next) === JSON.stringify(stored)) return false;
    this.#modelLists.set(agentId, next);
    return true;
  }

  #withModels(agent: AgentListing): AgentListing {
    const { id, signedIn } = agent;
    if (id === WITHOUT_MODELS) return agent;
    this.keepModels(id);
    const { options = [], current } = this.#modelLists.get(id) ?? {};
    // The listing doesn't wait for this. Once the models are there, `notifyAgentsChanged` drops
    // the cached list, and the next listing has them.
    if (signedIn && options.length === 0) void this.#learnModels(id);
    return {
      ...agent,
      ...(options.length > 0 && { models: options }),
      ...(current && { model: current }),
    };
  }

  async #learnModels(agentId: AgentId) {
    const { registry, log } = this.#needs;
    if (this.#learnt.has(agentId) || !registry.has(agentId)) return;
    const adapter = registry.get(agentId);
    if (!adapter.learnModels) return;
    // Marked before the first `await`, so that a listing made meanwhile doesn't start a second
    // asking.
    this.#learnt.add(agentId);
    try {
      await adapter.learnModels(await this.#tryingFolder(), { signedIn: true });
      this.keepModels(agentId);
      if (adapter.models?.()?.options.length) this.notifyAgentsChanged();
    } catch (error) {
      // Anything can be thrown, also null. `Object(null)` is an empty object, so reading `data`
      // from it doesn't fail in turn.
      const { data } = Object(error) as { data?: unknown };
      const why = [faultMessage(error), data === undefined ? "" : JSON.stringify(data)];
      const reason = why.filter(Boolean).join(" ");
      log.warn(`[agent-host] ${agentId} did not say which models it has: ${reason}`);
    }
  }

  async refreshModels(agentId: AgentId): Promise<void> {
    const { registry } = this.#needs;
    const adapter = registry.has(agentId) ? registry.get(agentId) : null;
    if (agentId === WITHOUT_MODELS || !adapter?.learnModels) return;
    const running = this.#refreshes.get(agentId);
    // Calls during a refresh share it, and its failure too: unlike in `#learnModels`, the error
    // reaches the caller.
    if (running) return running;
    const refresh = async () => {
      // Both caches go before the agent is asked, so that the answer doesn't rest on a search path
      // or version found earlier.
      resetLoginPathCache();
      clearVersionProbeCache();
      await adapter.learnModels?.(await this.#tryingFolder(), { fresh: true });
      this.keepModels(agentId);
      this.notifyAgentsChanged();
    };
    const refreshing = refresh().finally(() => this.#refreshes.delete(agentId));
    this.#refreshes.set(agentId, refreshing);
    return refreshing;
  }

  #log(text: string) {
    this.#needs.log.info(`[agent-host] ${text}`);
  }
}
