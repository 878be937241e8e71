/*
 * Sorts elapsed time into creator activity, agent work and export work, and groups it into
 * sessions. The caller ticks the clock regularly and reports focus, suspension and work; a change
 * of focus, a suspension and the start or end of work tick first, so time up to then is counted
 * under the old state. Counted time goes into two sums: one is emptied when a heartbeat is handed
 * out, the other lasts for the session. After half an hour without activity, the next use rotates
 * to a new session id with empty sums.
 */
import { randomUUID } from "node:crypto";

const TELEMETRY_IDLE_CUTOFF_SEC = 60;
const TELEMETRY_SESSION_ROLLOVER_MS = 30 * 60_000;
const TELEMETRY_HEARTBEAT_INTERVAL_MS = 5 * 60_000;
/** Less than this is kept for the next heartbeat when the creator turns away. */
const TELEMETRY_BLUR_HEARTBEAT_MIN_MS = 15_000;
/** After a long rest, a longer step than this was not spent at work. */
const MAX_FIRST_STEP_MS = 10_000;

const KINDS = ["active_ms", "agent_busy_ms", "export_busy_ms"] as const;
type Spans = Record<(typeof KINDS)[number], number>;
type Work = "agent" | "export";

export type Heartbeat = { sessionId: string; spans: Spans };

const none = (): Spans => ({ active_ms: 0, agent_busy_ms: 0, export_busy_ms: 0 });

/** Measures how long the creator is active, and how long agents and exports are busy. */
export class ActiveClock {
  #idleSeconds: () => number;
  #now: () => number;
  #sessionId = randomUUID() as string;
  #sessionStartMs: number;
  #lastTickMs: number;
  #lastActivityMs: number;
  #lastHeartbeatMs: number;
  #windowFocused = false;
  #suspended = false;
  #busy = { agent: 0, export: 0 };
  /** Since the last heartbeat, and since the session began. */
  #bucket = none();
  #session = none();

  constructor(needs: { idleSeconds(): number; now(): number }) {
    this.#idleSeconds = needs.idleSeconds;
    this.#now = needs.now;
    const now = needs.now();
    this.#sessionStartMs = this.#lastTickMs = this.#lastActivityMs = this.#lastHeartbeatMs = now;
  }

  get sessionId(): string {
    return this.#sessionId;
  }

  tick(): Heartbeat | undefined {
    const now = this.#now();
    // A clock set back counts as no time passed. The last tick moves on even while suspended, so
    // that stretch isn't counted later.
    const passedMs = Math.max(0, now - this.#lastTickMs);
    this.#lastTickMs = now;
    if (this.#suspended) return;
    const holds = {
      active_ms: this.#windowFocused && this.#isUserThere(),
      agent_busy_ms: this.#busy.agent > 0,
      export_busy_ms: this.#busy.export > 0,
    };
    const kinds = KINDS.filter((kind) => holds[kind]);
    if (kinds.length > 0) {
      let addedMs = passedMs;
      // Must be asked before the last activity is moved below. After 31 minutes of rest, a 5 s
      // step is counted and the new session starts 5 s ago; a 40 s step counts as 0 and the
      // session starts now.
      if (this.#hasRested(now)) {
        if (passedMs > MAX_FIRST_STEP_MS) addedMs = 0;
        this.#rotate(now - addedMs);
      }
      this.#lastActivityMs = now;
      for (const kind of kinds) {
        this.#bucket[kind] += addedMs;
        this.#session[kind] += addedMs;
      }
    }
    if (now - this.#lastHeartbeatMs >= TELEMETRY_HEARTBEAT_INTERVAL_MS)
      return this.#heartbeat(now, 1);
  }

  setFocused(isFocused: boolean): Heartbeat | undefined {
    const due = this.tick();
    if (isFocused === this.#windowFocused) return due;
    this.#windowFocused = isFocused;
    const now = this.#now();
    // At most one heartbeat comes out of a call: the one the tick made wins, and otherwise a
    // bucket with at least 15 s in some kind is handed out.
    if (!isFocused) return due ?? this.#heartbeat(now, TELEMETRY_BLUR_HEARTBEAT_MIN_MS);
    if (!this.#suspended) {
      if (this.#hasRested(now)) this.#rotate(now);
      if (this.#isUserThere()) this.#lastActivityMs = now;
    }
    return due;
  }

  setSuspended(isSuspended: boolean): Heartbeat | undefined {
    if (isSuspended === this.#suspended) return;
    if (isSuspended) {
      const due = this.tick();
      this.#suspended = true;
      return due ?? this.#heartbeat(this.#now(), TELEMETRY_BLUR_HEARTBEAT_MIN_MS);
    }
    const now = this.#now();
    this.#suspended = false;
    // Without this the next tick would count the whole suspended stretch.
    this.#lastTickMs = now;
    const isInUse = this.#windowFocused || this.#busy.agent > 0 || this.#busy.export > 0;
    if (isInUse && this.#hasRested(now)) this.#rotate(now);
  }

  begin(work: Work): Heartbeat | undefined {
    const due = this.tick();
    const now = this.#now();
    // Work that overlaps other work of its kind only raises the count; the first one marks
    // activity and may open a new session.
    if (this.#busy[work] === 0 && !this.#suspended) {
      if (this.#hasRested(now)) this.#rotate(now);
      this.#lastActivityMs = now;
    }
    this.#busy[work]++;
    return due;
  }

  end(work: Work): Heartbeat | undefined {
    const due = this.tick();
    // An end without a begin leaves the count at zero.
    this.#busy[work] = Math.max(0, this.#busy[work] - 1);
    return due;
  }

  endSession() {
    this.tick();
    // Wall time since the session began, idle stretches included, so it can exceed the active
    // time.
    const total_ms = Math.round(Math.max(0, this.#now() - this.#sessionStartMs));
    const { active_ms, ...busy } = rounded(this.#session);
    return { sessionId: this.#sessionId, spans: { active_ms, total_ms, ...busy } };
  }

  #isUserThere(): boolean {
    return this.#idleSeconds() < TELEMETRY_IDLE_CUTOFF_SEC;
  }

  #hasRested(now: number): boolean {
    return now - this.#lastActivityMs >= TELEMETRY_SESSION_ROLLOVER_MS;
  }

  #heartbeat(now: number, leastMs: number): Heartbeat | undefined {
    // The five minutes start again even when too little was gathered. The bucket is kept then: 10
    // s at a blur are added to the next heartbeat.
    this.#lastHeartbeatMs = now;
    if (Math.max(...Object.values(this.#bucket)) < leastMs) return;
    const spans = rounded(this.#bucket);
    this.#bucket = none();
    return { sessionId: this.#sessionId, spans };
  }

  #rotate(at: number) {
    this.#sessionId = randomUUID();
    this.#sessionStartMs = this.#lastActivityMs = this.#lastHeartbeatMs = at;
    this.#bucket = none();
    this.#session = none();
  }
}

function rounded(spans: Spans): Spans {
  const round = (kind: keyof Spans) => Math.round(spans[kind]);
  return {
    active_ms: round("active_ms"),
    agent_busy_ms: round("agent_busy_ms"),
    export_busy_ms: round("export_busy_ms"),
  };
}
