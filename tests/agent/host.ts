import assert from "node:assert/strict";
import { join } from "node:path";
import { AgentHost } from "../../src/agents/host/agent-host.ts";
import { AgentRegistry } from "../../src/agents/host/agent-registry.ts";
import { spendSetting } from "../../src/agents/host/generation-settings.ts";
import { AgentSessionStore } from "../../src/agents/host/session-store.ts";
import type { AgentSpec } from "../../src/agents/runtimes/records.ts";
import type { HostEvent } from "../../src/core/answers/agents.ts";
import { toolServer } from "../tool-server.ts";
import type { StandIn } from "./agent.ts";
import { inShort, standInAdapter } from "./stand-in.ts";

type Needs = ConstructorParameters<typeof AgentHost>[0];
/**
 * What is not `presents`, `spec` or `server` goes to the host and replaces the default of that
 * name. With a `sink` of its own, a test gets nothing from `events`, `told` or `next`.
 */
type More = Partial<Needs> & {
  presents?: StandIn;
  spec?: Partial<AgentSpec>;
  server?: Parameters<typeof toolServer>[0];
};

/** The real host with the stand-in agent, which is called "codex", and what pages would hear. */
export async function agentHost(folder: string, more: More = {}) {
  const { presents, spec, server, ...needs } = more;
  const studio = await toolServer(server);
  const { adapter } = standInAdapter(presents, spec);
  const events: HostEvent[] = [];
  const listeners = new Set<(event: HostEvent) => void>();
  const log: string[] = [];
  const note = (line: string) => void log.push(line);
  const host = new AgentHost({
    registry: new AgentRegistry().register(adapter),
    store: new AgentSessionStore(join(folder, "sessions.json")),
    mcp: studio.server,
    mcpName: "tavren_desktop",
    workspaceRoot: join(folder, "workspaces"),
    connectDir: join(folder, "connect"),
    projectFolder: async () => null,
    projectDataFolder: async () => null,
    confirmations: spendSetting({
      // No setting is stored, and an attempt to seal or open one fails the test.
      read: () => undefined,
      write() {},
      sealer: { isAvailable: async () => false, seal: assert.fail, open: assert.fail },
    }),
    sink(event) {
      events.push(event);
      // Goes over a copy, since `hear` removes itself from the set while it is being called.
      for (const listener of [...listeners]) listener(event);
    },
    log: { info: note, warn: note },
    ...needs,
  });

  return {
    host,
    studio,
    events,
    log,
    /** Each event in a few words, since the last time. */
    told: () => events.splice(0).map(inShort),
    open: (options: Partial<Parameters<AgentHost["createSession"]>[0]> = {}, owner = 1) =>
      host.createSession({ agentId: "codex", projectId: "p1", ...options }, owner),
    /** The next event of a kind. */
    next: <Type extends HostEvent["type"]>(type: Type) =>
      new Promise<HostEvent & { type: Type }>((resolve) => {
        // Hears only what comes after the call, so call `next` before doing what causes the event.
        const hear = (event: HostEvent) => {
          if (event.type !== type) return;
          listeners.delete(hear);
          resolve(event as HostEvent & { type: Type });
        };
        listeners.add(hear);
      }),
    [Symbol.asyncDispose]: () => host.dispose(),
  };
}
