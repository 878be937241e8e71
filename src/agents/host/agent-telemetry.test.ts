/*
 * Checks which telemetry calls a turn leads to, by writing them down in order, and which code an
 * error message gets. The events are made by hand with small numbers as times, so the measured
 * length can be worked out from them.
 */
import assert from "node:assert/strict";
import test from "node:test";
import type { HostEvent, HostEventBody } from "../../core/answers/agents.ts";
import { classifyAgentError, createAgentTelemetryTracker } from "./agent-telemetry.ts";

test("a turn counts once, from its first moment to its end", () => {
  const told: unknown[] = [];
  const tracker = createAgentTelemetryTracker(
    {
      track: (event, props) => told.push([event, props]),
      beginAgentBusy: () => told.push("busy"),
      endAgentBusy: () => told.push("idle"),
    },
    () => undefined,
  );
  const at = (at: number, body: HostEventBody, more: object = {}) =>
    tracker.observe({ sessionId: "s1", turnId: "t1", at, ...body, ...more } as HostEvent);
  // A replayed event must leave no trace: counted, it would put a completed turn at the head of
  // `told`.
  at(1, { type: "completed", stopReason: "end_turn" }, { replayed: true });
  at(10, { type: "state_changed", status: "running" });
  // Waiting for an approval is still busy, so neither this nor the return to running adds a second
  // "busy".
  at(20, { type: "state_changed", status: "awaiting_approval" });
  at(30, { type: "state_changed", status: "running" });
  at(45, { type: "completed", stopReason: "end_turn" });
  at(46, { type: "state_changed", status: "ready" });
  // 45 − 10 = 35: the turn is timed from the first running event, not from the one at 30.
  const turn = { took_ms: 35, outcome: "ok" };
  assert.deepEqual(told, ["busy", "idle", ["agent_turn_completed", turn]]);
});

/**
 * The sign-in message also fits the pattern for `auth_required`, so that row checks that timeouts
 * are looked for first.
 */
const errors: [message: string, code: string][] = [
  ["spawn claude ENOENT", "not_installed"],
  ["the sign-in timed out", "timeout"],
  ["HTTP 401: Unauthorized", "auth_required"],
  ["connect was cancelled", "cancelled"],
  ["fetch failed", "network"],
  ["out of credits", "failed"],
];
test("failures are counted by their kind", () => {
  for (const [message, code] of errors) assert.equal(classifyAgentError(new Error(message)), code);
});
