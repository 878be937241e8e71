import type { AgentAdapter, AgentListing } from "../runtimes/records.ts";

/** The agents that the studio runs itself, and others that it only knows how to find. */
export class AgentRegistry {
  #adapters = new Map<string, AgentAdapter>();
  #detectors: (() => Promise<AgentListing>)[] = [];

  register(adapter: AgentAdapter): this {
    this.#adapters.set(adapter.id, adapter);
    return this;
  }

  registerExternal(detect: () => Promise<AgentListing>): this {
    this.#detectors.push(detect);
    return this;
  }

  get(id: string): AgentAdapter {
    const adapter = this.#adapters.get(id);
    if (!adapter) throw new Error(`no embedded adapter for ${id}`);
    return adapter;
  }

  has(id: string): boolean {
    return this.#adapters.has(id);
  }

  list(): AgentAdapter[] {
    return [...this.#adapters.values()];
  }

  /** An agent that can't be looked for is left out. */
  async detectAll(): Promise<AgentListing[]> {
    const detectors = [...this.list().map((one) => () => one.detect()), ...this.#detectors];
    const found = await Promise.allSettled(detectors.map(async (detect) => detect()));
    return found.flatMap((one) => (one.status === "fulfilled" ? [one.value] : []));
  }

  async disposeAll() {
    await Promise.allSettled(this.list().map(async (adapter) => adapter.dispose()));
  }
}
