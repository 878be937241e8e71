import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { AcpAdapter } from "../../src/agents/runtimes/acp-adapter.ts";
import { workerLauncher } from "../../src/agents/runtimes/launchers.ts";
import type {
  AgentEvent,
  AgentSessionOptions,
  AgentSpec,
} from "../../src/agents/runtimes/records.ts";
import type { HostEvent } from "../../src/core/answers/agents.ts";
import type { StandIn } from "./agent.ts";

type Needs = ConstructorParameters<typeof AcpAdapter>[0];

/** The stand-in agent behind the real adapter, in the real bootstrap worker. */
export function standInAdapter(
  presents: StandIn = {},
  spec: Partial<AgentSpec> = {},
  needs: Partial<Needs> = {},
) {
  const log: string[] = [];
  const adapter = new AcpAdapter({
    spec: {
      id: "codex",
      name: "Stand-in",
      script: join(import.meta.dirname, "agent.ts"),
      mcpName: "tavren_desktop",
      plan: {},
      detect: async () => ({ id: "codex", name: "Stand-in", installed: true, embeddable: true }),
      // The process's own environment goes along, with STAND_IN set over it.
      env: async () => ({ ...process.env, STAND_IN: JSON.stringify(presents) }) as never,
      ...spec,
    },
    launcher: workerLauncher(),
    clientInfo: { name: "test", version: "1" },
    log: { info: (text) => log.push(text), warn: (text) => log.push(text) },
    timeouts: { cancelGrace: 60_000 },
    ...needs,
  });

  /** Opens a session and keeps what it tells, also when it can't be opened. */
  async function open(options: Partial<AgentSessionOptions> = {}, events: AgentEvent[] = []) {
    // If this throws, nothing is returned, so a test that wants the events of a failed opening has
    // to pass its own array.
    const info = await adapter.createSession(
      {
        sessionId: randomUUID(),
        projectId: "p1",
        cwd: import.meta.dirname,
        mode: "edit",
        mcp: { name: "tavren_desktop", url: "http://127.0.0.1:9/mcp", headers: { a: "b" } },
        ...options,
      },
      (event) => events.push(event),
    );
    const { sessionId } = info;
    return {
      info,
      events,
      // Each argument becomes a line, and so one order: `prompt("say a", "wait")`.
      prompt: (...lines: string[]) => adapter.prompt(sessionId, lines.join("\n")),
      /** Each event in a few words. */
      told: () => events.splice(0).map(inShort),
    };
  }
  return { adapter, log, open, [Symbol.asyncDispose]: () => adapter.dispose() };
}

/**
 * A leading "*" marks an event that belongs to a turn: a delta with the text "hi" becomes
 * "*message_delta hi".
 */
export function inShort(event: HostEvent): string {
  const turn = event.turnId ? "*" : "";
  switch (event.type) {
    case "state_changed":
      // Without an error only the status is left, with no colon behind it.
      return [turn + event.status, event.error].filter(Boolean).join(": ");
    case "message_delta":
    case "user_message":
      return `${turn}${event.type} ${event.text}`;
    case "tool_started":
    case "tool_updated":
    case "tool_finished":
      return `${turn}${event.type} ${event.tool.title}`;
    case "failed":
      return `${turn}failed: ${event.error}`;
    default:
      return turn + event.type;
  }
}
