/*
 * Queues usage events in memory, posts them to the site in batches and keeps unsent ones as JSON
 * lines in a file. Tracked events, new accounts and heartbeats of the active clock join one queue,
 * which is trimmed by age and length and flushed when a batch is full or a timer fires. A failed
 * request sets a back-off and saves the queue, and a later manager loads it. New items are refused
 * while telemetry is off or locked, and after shutdown has begun. Shutdown records the end of the
 * session and tries to send once more.
 */
import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { dirname } from "node:path";
import type { TelemetryState } from "../../core/answers/system.ts";
import { faultMessage } from "../../core/log.ts";
import type { Settings } from "../../core/settings.ts";
import {
  isTelemetryEventName,
  sanitizeTelemetryProps,
  type TelemetryEvent,
} from "../../core/telemetry-props.ts";
import { writeAtomicNow } from "../../platform/files/write-file.ts";
import type { Logger } from "../../platform/log.ts";
import { ActiveClock, type Heartbeat } from "./active-clock.ts";
import { parseQueueItem, type QueueItem, SAFE_ID_RE, SAFE_TOKEN_RE } from "./queue-items.ts";

const DESKTOP_TELEMETRY_PATH = "/api/desktop/telemetry";
const TELEMETRY_TICK_MS = 5000;
const TELEMETRY_FLUSH_INTERVAL_MS = 30_000;
const TELEMETRY_BATCH_SIZE = 20;
const TELEMETRY_MAX_QUEUE_ITEMS = 500;
const TELEMETRY_MAX_ITEM_AGE_MS = 7 * 24 * 60 * 60_000;
const TELEMETRY_SHUTDOWN_TIMEOUT_MS = 1500;
/** For all requests of one flush together. */
const TELEMETRY_REQUEST_TIMEOUT_MS = 8000;
/**
 * A batch begun with less time left still gets this long, so a flush can end a little after its
 * deadline.
 */
const LEAST_REQUEST_MS = 50;
/**
 * With no more than this left at shutdown, no last request is tried and the items stay in the
 * file.
 */
const LEAST_DRAIN_MS = 20;
/**
 * Waits after the first, second and third failure in a row; further failures repeat the last.
 */
const TELEMETRY_BACKOFF_MS = [30_000, 120_000, 600_000];

const SAFE_LOCALE_RE = /^[\w-]{1,16}$/;

export type Profile = { userId: string | null; plan: string | null };
type Stored = NonNullable<Settings["telemetry"]>;
type FlushOptions = { timeoutMs?: number; ignoreBackoff?: boolean; singleBatch?: boolean };

type Needs = {
  stored(): Stored | undefined;
  store(settings: Stored): void;
  queueFile: string;
  version: string;
  locale(): string;
  siteOrigin: string;
  /** Asks the product's site. */
  fetch(url: string, init: RequestInit): Promise<Response>;
  /** How long ago the creator last did something. */
  idleSeconds(): number;
  log: Pick<Logger, "warn">;
  lockedByEnv?: boolean;
  now?: () => number;
};

/** A few usage events for the product's site. They wait in a file while it can't be reached. */
export class TelemetryManager {
  #needs: Needs;
  #now: () => number;
  #isLocked: boolean;
  #userEnabled: boolean;
  #installId: string;
  #isFirstLaunch: boolean;
  #hasLaunched = false;
  #account: Profile = { userId: null, plan: null };
  #queue: QueueItem[] = [];
  #backoffStep = 0;
  #nextRetryAt = 0;
  #flushing: Promise<boolean> | undefined;
  #timers: NodeJS.Timeout[] = [];
  #shutdownPromise: Promise<void> | undefined;
  #listeners = new Set<(state: TelemetryState) => void>();
  #clock: ActiveClock;

  constructor(needs: Needs) {
    const { now = Date.now, lockedByEnv = process.env.DISABLE_TELEMETRY === "1", version } = needs;
    this.#needs = needs;
    this.#now = now;
    this.#isLocked = lockedByEnv;
    this.#clock = new ActiveClock({ idleSeconds: needs.idleSeconds, now });
    const stored = needs.stored() ?? {};
    const { enabled, installId = "", lastVersion } = stored;
    this.#userEnabled = enabled !== false;
    // A missing or malformed install id makes this a first launch, with a new id.
    this.#isFirstLaunch = !SAFE_TOKEN_RE.test(installId);
    this.#installId = this.#isFirstLaunch ? randomUUID() : installId;
    // Written only when the id or the version is new, and not at all while locked, so a locked
    // start leaves the settings as they were.
    if (!lockedByEnv && (this.#isFirstLaunch || lastVersion !== version)) {
      needs.store({ ...stored, installId: this.#installId, lastVersion: version });
    }
    if (!this.isEnabled) return;
    // Has to come before the update event: loading replaces the whole queue and would lose what
    // was queued earlier.
    this.#load();
    if (lastVersion && lastVersion !== version) {
      this.track("app_updated", { from_version: lastVersion, to_version: version });
    }
  }

  get isEnabled(): boolean {
    return this.#userEnabled && !this.#isLocked;
  }

  get state(): TelemetryState {
    return { enabled: this.isEnabled, lockedByEnv: this.#isLocked };
  }

  get pendingCount(): number {
    return this.#queue.length;
  }

  /** Returns a function that ends the listening. */
  onChange(listener: (state: TelemetryState) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** The creator's own switch. Off, nothing is kept. */
  setEnabled(enabled: boolean): TelemetryState {
    if (this.#isLocked) return this.state;
    const hasChanged = enabled !== this.#userEnabled;
    this.#userEnabled = enabled;
    this.#needs.store({
      enabled,
      installId: this.#installId,
      lastVersion: this.#needs.version,
    });
    if (!enabled) {
      // A flush may still be waiting for its answer here. It sees afterwards that telemetry is off
      // and leaves the queue, the back-off and the file alone.
      this.#queue = [];
      this.#resetBackoff();
      this.#deleteFile();
    }
    // Runs over a copy, so listeners may add or remove listeners while they are told.
    if (hasChanged) for (const listener of [...this.#listeners]) listener(this.state);
    return this.state;
  }

  start() {
    // A second start would double the heartbeats and flushes; after shutdown the timers stay off.
    // They are unreferenced, so they don't keep the process alive.
    if (this.#timers.length > 0 || this.#shutdownPromise) return;
    this.#timers = [
      setInterval(() => this.#emitHeartbeat(this.#clock.tick()), TELEMETRY_TICK_MS).unref(),
      setInterval(() => this.flush(), TELEMETRY_FLUSH_INTERVAL_MS).unref(),
    ];
  }

  /** The first window shows its page. */
  launch(coldStartMs: number) {
    if (this.#hasLaunched) return;
    this.#hasLaunched = true;
    this.track("app_launched", {
      is_first_launch: this.#isFirstLaunch,
      cold_start_ms: Math.max(0, Math.round(coldStartMs)),
    });
  }

  /**
   * Arrow fields keep their "this", so they can be handed on as bare callbacks.
   */
  setFocused = (isFocused: boolean) => this.#emitHeartbeat(this.#clock.setFocused(isFocused));
  setSuspended = (isSuspended: boolean) =>
    this.#emitHeartbeat(this.#clock.setSuspended(isSuspended));
  beginAgentBusy = () => this.#emitHeartbeat(this.#clock.begin("agent"));
  endAgentBusy = () => this.#emitHeartbeat(this.#clock.end("agent"));
  beginExportBusy = () => this.#emitHeartbeat(this.#clock.begin("export"));
  endExportBusy = () => this.#emitHeartbeat(this.#clock.end("export"));

  setAccount({ userId, plan }: Profile) {
    const before = this.#account.userId;
    const { plan: safePlan } = sanitizeTelemetryProps({ plan });
    // An id outside the allowed characters counts as signed out, and a plan that cleaning removes
    // or empties counts as none.
    this.#account = {
      userId: userId !== null && SAFE_ID_RE.test(userId) ? userId : null,
      plan: typeof safePlan === "string" && safePlan ? safePlan : null,
    };
    const { userId: now } = this.#account;
    // An identification is queued when a user id appears or differs from the last one. A changed
    // plan alone shows only in later events; signing out and in again as the same user identifies
    // once more.
    if (!now || now === before || !this.#takesEvents) return;
    this.#enqueue({
      type: "identify",
      ...this.#stamp(),
      anonId: this.#installId,
      userId: now,
      ...(this.#account.plan && { properties: { plan: this.#account.plan } }),
    });
  }

  track = (event: string, properties: object = {}) => {
    if (!this.#takesEvents || !isTelemetryEventName(event)) return;
    this.#enqueue(this.#eventItem(event, properties));
  };

  /** Sends what waits. False when it has to wait longer. */
  async flush(options: FlushOptions = {}): Promise<boolean> {
    if (!this.isEnabled) return true;
    // Trimming first means that a queue of nothing but expired items ends here, with its file
    // deleted and no request made.
    this.#trim();
    if (this.#queue.length === 0) {
      this.#deleteFile();
      return true;
    }
    if (!options.ignoreBackoff && this.#isBackingOff) return false;
    // Callers that come while a flush runs share it, and their own options are ignored. This keeps
    // two requests from carrying the same items.
    this.#flushing ??= this.#flush(options).finally(() => {
      this.#flushing = undefined;
    });
    return this.#flushing;
  }

  /** Keeps what can't be sent any more for the next start. */
  shutdown(): Promise<void> {
    for (const timer of this.#timers) clearInterval(timer);
    // Later calls get the same promise, so the session ends once. From the moment it is set, new
    // events are refused.
    this.#shutdownPromise ??= this.#runShutdown();
    return this.#shutdownPromise;
  }

  get #takesEvents(): boolean {
    return this.isEnabled && !this.#shutdownPromise;
  }

  get #isBackingOff(): boolean {
    return this.#now() < this.#nextRetryAt;
  }

  #emitHeartbeat(heartbeat: Heartbeat | undefined) {
    if (!heartbeat || !this.#takesEvents) return;
    this.#enqueue(this.#eventItem("session_heartbeat", heartbeat.spans, heartbeat.sessionId));
  }

  #stamp() {
    return { eventId: randomUUID(), timestamp: new Date(this.#now()).toISOString() };
  }

  #eventItem(event: TelemetryEvent, given: object, sessionId = this.#clock.sessionId): QueueItem {
    const { userId, plan } = this.#account;
    // A plan among the given properties wins over the account's.
    const properties = plan && !("plan" in given) ? { ...given, plan } : { ...given };
    return {
      type: "event",
      event,
      ...this.#stamp(),
      distinctId: userId ?? this.#installId,
      sessionId,
      properties: sanitizeTelemetryProps(properties),
    };
  }

  #enqueue(item: QueueItem) {
    this.#queue.push(item);
    this.#trim();
    // During a back-off a full batch starts no request; the queue grows up to its limit until a
    // flush may try again.
    if (this.#queue.length >= TELEMETRY_BATCH_SIZE && !this.#isBackingOff) void this.flush();
  }

  #trim() {
    const oldest = this.#now() - TELEMETRY_MAX_ITEM_AGE_MS;
    const young = this.#queue.filter(({ timestamp }) => Date.parse(timestamp) >= oldest);
    // Keeps the newest 500: the 501st item pushes out the oldest.
    this.#queue = young.slice(-TELEMETRY_MAX_QUEUE_ITEMS);
  }

  async #flush(options: FlushOptions): Promise<boolean> {
    const { timeoutMs = TELEMETRY_REQUEST_TIMEOUT_MS, ignoreBackoff, singleBatch } = options;
    const { log } = this.#needs;
    const deadline = this.#now() + timeoutMs;
    while (this.isEnabled && this.#queue.length > 0) {
      if (!ignoreBackoff && this.#isBackingOff) return false;
      // The batch stays in the queue while it is sent, so a failure loses nothing.
      const batch = this.#queue.slice(0, TELEMETRY_BATCH_SIZE);
      let status: number;
      try {
        status = await this.#send(batch, Math.max(LEAST_REQUEST_MS, deadline - this.#now()));
      } catch (error) {
        // Switched off during the request: the queue is already empty, so there is nothing to
        // retry and no back-off to set.
        if (!this.isEnabled) return true;
        this.#backOff();
        log.warn(`telemetry flush failed: ${faultMessage(error)}`);
        return false;
      }
      if (!this.isEnabled) return true;
      // A 400 or 413 would fail again, so its batch is dropped like a sent one. A 429, a 503 or a
      // 302 keeps the batch and backs off.
      const isRejected = status >= 400 && status < 500 && status !== 429;
      if (!isRejected && (status < 200 || status > 299)) {
        this.#backOff();
        log.warn(`telemetry upstream error (${status}), retrying later`);
        return false;
      }
      if (isRejected) {
        log.warn(`telemetry batch rejected (${status}), dropped ${batch.length} item(s)`);
      }
      // Removed by id and not by position, because items may have been added or trimmed while the
      // request ran.
      const sent = new Set(batch.map(({ eventId }) => eventId));
      this.#queue = this.#queue.filter(({ eventId }) => !sent.has(eventId));
      this.#resetBackoff();
      // Saved after every batch, so a process that ends before the next one doesn't send this
      // batch again at the next start.
      this.#writeFile();
      // True although items may remain: the batch itself got through, and the rest goes with a
      // later flush.
      if (singleBatch || this.#now() >= deadline) return true;
    }
    return true;
  }

  async #send(events: QueueItem[], timeoutMs: number): Promise<number> {
    const { version, locale, siteOrigin, fetch } = this.#needs;
    // A locale such as "en.US" has a character outside the allowed set and is sent as "en".
    const spoken = locale();
    const answer = await fetch(siteOrigin + DESKTOP_TELEMETRY_PATH, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({
        installId: this.#installId,
        appVersion: version,
        platform: process.platform,
        arch: process.arch,
        locale: SAFE_LOCALE_RE.test(spoken) ? spoken : "en",
        events,
      }),
      signal: AbortSignal.timeout(timeoutMs),
    });
    // Only the status matters, so the body is let go unread.
    await answer.body?.cancel();
    return answer.status;
  }

  #backOff() {
    // Uses the current step before raising it: the first failure waits 30 s and moves to step 1,
    // the third waits 10 minutes and stays at step 2.
    this.#nextRetryAt = this.#now() + (TELEMETRY_BACKOFF_MS[this.#backoffStep] ?? 0);
    this.#backoffStep = Math.min(this.#backoffStep + 1, TELEMETRY_BACKOFF_MS.length - 1);
    this.#writeFile();
  }

  #resetBackoff() {
    this.#backoffStep = 0;
    this.#nextRetryAt = 0;
  }

  async #runShutdown() {
    if (!this.isEnabled) return;
    const { sessionId, spans } = this.#clock.endSession();
    // Pushed directly, because the usual way could start a flush with its 8 s limit, while
    // shutdown has 1.5 s.
    this.#queue.push(this.#eventItem("session_ended", spans, sessionId));
    // Saved before any request, so the items survive if the process ends during the last try.
    this.#writeFile();
    const late = Promise.withResolvers<void>();
    const timer = setTimeout(late.resolve, TELEMETRY_SHUTDOWN_TIMEOUT_MS);
    // The race is needed because draining first waits for a flush already under way, whose own
    // limit may be much longer.
    await Promise.race([this.#drain(this.#now() + TELEMETRY_SHUTDOWN_TIMEOUT_MS), late.promise]);
    clearTimeout(timer);
    this.#writeFile();
  }

  async #drain(deadline: number) {
    // A new flush would only join the running one and take over its options, so that one has to
    // end first.
    await this.#flushing;
    const timeoutMs = deadline - this.#now();
    if (timeoutMs > LEAST_DRAIN_MS) await this.flush({ timeoutMs, ignoreBackoff: true });
  }

  #load() {
    let text = "";
    try {
      text = readFileSync(this.#needs.queueFile, "utf8");
    } catch {
      return; // nothing was left
    }
    // Each line is read by itself, so a broken one, or the empty one after the last line break,
    // costs no other item.
    this.#queue = text.split("\n").flatMap((line) => {
      try {
        return parseQueueItem(JSON.parse(line)) ?? [];
      } catch {
        return [];
      }
    });
    this.#trim();
    if (this.#queue.length === 0) this.#deleteFile();
  }

  /** Usage events are worth no fault of their own: a disk that won't take them is left alone. */
  #writeFile() {
    // Keeps a flush or shutdown that ends late from bringing back the file that switching off
    // deleted.
    if (!this.isEnabled) return;
    this.#trim();
    if (this.#queue.length === 0) return this.#deleteFile();
    const { queueFile } = this.#needs;
    try {
      mkdirSync(dirname(queueFile), { recursive: true });
      writeAtomicNow(queueFile, this.#queue.map((item) => `${JSON.stringify(item)}\n`).join(""));
    } catch {}
  }

  #deleteFile() {
    try {
      rmSync(this.#needs.queueFile, { force: true });
    } catch {}
  }
}
