/*
 * Turns the event stream of agent sessions into counts of turns, with their length and outcome,
 * and into a busy signal. A prompt or the first busy state sets a session's start time, and an
 * ending event reads it, removes it and reports the turn. Both the busy set and the start times
 * are keyed by session, so one turn at a time is followed in each. Clearing a session ends its
 * busy signal without reporting a turn.
 */
import type { HostEvent } from "../../core/answers/agents.ts";
import { faultMessage } from "../../core/log.ts";
import type { AgentSessionInfo } from "../runtimes/records.ts";

/**
 * The first match wins, so the order matters: "the sign-in timed out" contains "sign" too, but
 * counts as `timeout`. The patterns are in lower case because the message is lowered before the
 * test.
 */
const ERROR_CODES: [code: string, words: RegExp][] = [
  ["not_installed", /not installed|enoent/],
  ["timeout", /timeout|timed out/],
  ["auth_required", /auth|sign|401|unauthorized/],
  ["cancelled", /cancel|abort/],
  ["network", /network|fetch|econn/],
];

/** What kind of failure it was, for who counts them. */
export function classifyAgentError(error: unknown): string {
  const message = faultMessage(error).toLowerCase();
  return ERROR_CODES.find(([, words]) => words.test(message))?.[0] ?? "failed";
}

export type AgentTelemetry = {
  track(event: string, props: Record<string, string | number | undefined>): void;
  beginAgentBusy(): void;
  endAgentBusy(): void;
};

/** Counts the turns of agents and how long they take. Without telemetry it does nothing. */
export function createAgentTelemetryTracker(
  telemetry: AgentTelemetry | undefined,
  sessionOf: (sessionId: string) => AgentSessionInfo | undefined,
) {
  const busy = new Set<string>();
  const startedAt = new Map<string, number>();

  // Passes on changes only, so repeated states don't call `beginAgentBusy` twice, and each end
  // follows a begin of the same session.
  function mark(sessionId: string, isBusy: boolean) {
    if (busy.has(sessionId) === isBusy) return;
    if (isBusy) {
      busy.add(sessionId);
      telemetry?.beginAgentBusy();
    } else {
      busy.delete(sessionId);
      telemetry?.endAgentBusy();
    }
  }

  return {
    observe(event: HostEvent) {
      const { type, sessionId, at } = event;
      if (!telemetry || event.replayed) return;
      if (type === "state_changed") {
        const isBusy = event.status === "running" || event.status === "awaiting_approval";
        mark(sessionId, isBusy);
        // A start that is already there stays, be it from `notePrompt` or from an earlier busy
        // state. A pause for approval therefore counts towards the turn's length.
        if (isBusy && !startedAt.has(sessionId)) startedAt.set(sessionId, at);
      }
      if (type !== "completed" && type !== "cancelled" && type !== "failed") return;
      // The ending event itself ends the busy signal, so a later "ready" state changes nothing.
      mark(sessionId, false);
      const start = startedAt.get(sessionId);
      // Without this the session's next turn would be timed from the start of this one.
      startedAt.delete(sessionId);
      const { agentId: provider, model } = sessionOf(sessionId) ?? {};
      // A turn whose start was not seen is reported without `took_ms`, and a start later than the
      // end gives 0 instead of a negative length.
      telemetry.track("agent_turn_completed", {
        ...(provider && { provider }),
        ...(model && { model }),
        ...(start !== undefined && { took_ms: Math.max(0, Math.round(at - start)) }),
        outcome: type === "completed" ? "ok" : type,
      });
    },

    notePrompt(sessionId: string, provider?: string, model?: string) {
      if (!telemetry) return;
      // Unlike `observe`, this replaces an earlier start, so the turn is timed from its prompt.
      // The event times must be milliseconds since the epoch as well, since `observe` subtracts
      // this value from them.
      startedAt.set(sessionId, Date.now());
      const about = { ...(provider && { provider }), ...(model && { model }) };
      telemetry.track("agent_turn_submitted", about);
    },

    clearSession(sessionId: string) {
      mark(sessionId, false);
      startedAt.delete(sessionId);
    },

    clearAll() {
      for (const sessionId of [...busy]) mark(sessionId, false);
      startedAt.clear();
    },
  };
}

export type AgentTelemetryTracker = ReturnType<typeof createAgentTelemetryTracker>;
