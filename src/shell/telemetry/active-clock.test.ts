/*
 * Drives `ActiveClock` with a made-up time and idle period, so that hours pass at once, and checks
 * which spans are counted, when heartbeats come and when a session is replaced.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ActiveClock } from "./active-clock.ts";

const MINUTE_MS = 60_000;

function clockAt() {
  const time = { ms: 0, idle: 0 };
  const clock = new ActiveClock({ idleSeconds: () => time.idle, now: () => time.ms });
  /** Ticks every 5 seconds, as the application does, and gives the heartbeats. */
  const pass = (ms: number) => {
    const beats = [];
    // The last step is cut to what remains: 7000 ms would tick at 5000 and 7000.
    for (const end = time.ms + ms; time.ms < end; ) {
      time.ms += Math.min(5000, end - time.ms);
      beats.push(clock.tick()?.spans ?? []);
    }
    return beats.flat();
  };
  return { clock, time, pass };
}

// The heartbeat comes at five minutes: the creator was active for two, before `idle` rose to 60,
// the agent ran for all five and the export for one.
test("time counts for the creator, agents and exports side by side, and not while asleep", () => {
  const { clock, time, pass } = clockAt();
  clock.setFocused(true);
  clock.begin("agent");
  assert.deepEqual(pass(2 * MINUTE_MS), []);
  time.idle = 60;
  clock.begin("export");
  pass(MINUTE_MS);
  clock.end("export");
  clock.end("export"); // once too often
  assert.deepEqual(pass(2 * MINUTE_MS), [
    { active_ms: 2 * MINUTE_MS, agent_busy_ms: 5 * MINUTE_MS, export_busy_ms: MINUTE_MS },
  ]);

  pass(20_000);
  // Suspending sends the 20 seconds since the last heartbeat. The minute asleep then adds to
  // `total_ms` alone, hence 6:20 against the agent's 5:20.
  assert.equal(clock.setSuspended(true)?.spans.agent_busy_ms, 20_000);
  pass(MINUTE_MS);
  clock.setSuspended(false);
  assert.deepEqual(clock.endSession().spans, {
    active_ms: 2 * MINUTE_MS,
    total_ms: 6 * MINUTE_MS + 20_000,
    agent_busy_ms: 5 * MINUTE_MS + 20_000,
    export_busy_ms: MINUTE_MS,
  });
});

test("a short look is told of five minutes after it, a longer one at once", () => {
  const { clock, pass } = clockAt();
  // Four idle minutes first show that the five are counted from the look, not from the start.
  pass(4 * MINUTE_MS);
  clock.setFocused(true);
  pass(10_000);
  assert.equal(clock.setFocused(false), undefined);
  assert.deepEqual(pass(5 * MINUTE_MS - 5000), []);
  assert.equal((pass(5000)[0] as { active_ms: number }).active_ms, 10_000);
  assert.deepEqual(pass(20 * MINUTE_MS), []);
  clock.setFocused(true);
  pass(20_000);
  assert.equal(clock.setFocused(false)?.spans.active_ms, 20_000);
});

// A step of 40 seconds is too long to count as use, yet it still opens a new session, with zero
// time.
for (const [stepMs, countedMs] of [
  [5000, 5000],
  [40_000, 0],
] as const) {
  test(`after half an hour's rest a step of ${stepMs} ms begins a new session`, () => {
    const { clock, time } = clockAt();
    clock.setFocused(true);
    time.idle = 100;
    const before = clock.sessionId;
    time.ms = 30 * MINUTE_MS;
    clock.tick();
    // Rest alone keeps the session, and only the return of activity replaces it.
    assert.equal(clock.sessionId, before);
    time.ms += stepMs;
    time.idle = 0;
    clock.tick();
    assert.notEqual(clock.sessionId, before);
    const { active_ms, total_ms } = clock.endSession().spans;
    assert.deepEqual([active_ms, total_ms], [countedMs, countedMs]);
  });
}
