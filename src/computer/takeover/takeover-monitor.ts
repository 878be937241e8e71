import type { Locale } from "../../core/locales.ts";
import { withinPatience } from "../../platform/within-patience.ts";
import { throwIfCancelled } from "../agent-desktop.ts";
import { CodedError } from "../fault.ts";
import type { Point } from "../geometry-guard.ts";
import type { PillState } from "./pill-copy.ts";
import { isOnTheWay } from "./pointer-path.ts";

const KILL_SHORTCUT = "CommandOrControl+Shift+Escape";
const ESCAPE_SHORTCUT = "Escape";
const JOLT_THRESHOLD_PT = 120;
const JOLT_WINDOW_MS = 250;
const POLL_INTERVAL_MS = 16;
const OWN_ESCAPE_MS = 1500;
/** A timer may come a little before the clock says so. */
const TIMER_SLACK_MS = 20;
const PILL_MS = 10_000;
/** By then a studio that quits has ended all this. */
const REOPEN_MS = 1000;

type TakeoverReason = "escape" | "shortcut" | "mouse_jolt" | "pill_stop" | "chat_stop";
const ENDS_RECORDING = new Set<TakeoverReason>(["pill_stop", "chat_stop", "shortcut"]);

/** The pill's button, or the window's own: then it has gone. It is lost with the browser that shows it. */
export type PillPress = "stop" | "closed" | "lost";

export type PillHandle = {
  /** The number by which the system's recorder knows the pill's window. */
  macWindowId?: number;
  update(state: PillState): void;
  close(): void;
};

export type TakeoverNeeds = {
  getCursorPoint?(): Point | null;
  registerShortcut?(accelerator: string, pressed: () => void): boolean;
  unregisterShortcut?(accelerator: string): void;
  openPill?(state: PillState, pressed: (press: PillPress) => void): Promise<PillHandle | null>;
  getLocale?(): Locale;
  onTakeover?(chatId: string, reason: TakeoverReason): void;
  onStopRecording?(chatId: string, reason: TakeoverReason): void;
  now?(): number;
};

type HeadedLease = {
  sessionId: string;
  appLabel: string;
  controller: AbortController;
  /** Where the pointer was last seen. */
  anchorPoint: Point | null;
  anchorUpdatedAt: number;
  /** Where the step's own input will take it. */
  expected: Point[];
  suppressEscapeUntil: number;
  trippedReason?: TakeoverReason;
};

type LeaseHandle = {
  /** Aborted when the creator takes over. */
  signal: AbortSignal;
  release(): void;
  /** Fails when the creator has taken over. */
  checkTripped(): void;
};

type LeaseOptions = {
  /** Where the step's own input puts the pointer. */
  syntheticTarget?: Point | undefined;
  /** The step itself presses Escape. */
  sendsEscapeKey?: boolean;
};

/** Without the pill, work goes on all the same. */
async function pillThere(opened: Promise<void>, stop?: AbortSignal) {
  const late = AbortSignal.timeout(PILL_MS);
  await withinPatience(opened, { signal: stop ? AbortSignal.any([stop, late]) : late });
}

/** The creator has taken mouse and keyboard back. */
export class HumanTakeoverError extends CodedError {
  override name = "HumanTakeoverError";
  readonly reason: TakeoverReason;

  constructor(reason: TakeoverReason) {
    super("HUMAN_TAKEOVER", "");
    this.reason = reason;
    this.message = `HUMAN_TAKEOVER (${reason}): The creator took back mouse/keyboard control. Active physical input was stopped and headed permission for this session was revoked; ask before operating with headed: true again.`;
  }
}

/**
 * While an agent has the real pointer and keyboard, or films the screen, the creator can stop it at once:
 * by a key, by the pill's button, or by simply moving the mouse.
 */
export class TakeoverMonitor {
  #needs: TakeoverNeeds;
  #headedLease: HeadedLease | null = null;
  #recordingHud: { sessionId: string; targetLabel: string; elapsedSec: number } | null = null;
  #pill: PillHandle | null = null;
  #openingPill: Promise<void> | null = null;
  #poll: NodeJS.Timeout | undefined;
  #held = new Set<string>();

  constructor(needs: TakeoverNeeds = {}) {
    this.#needs = needs;
  }

  get #now() {
    return this.#needs.now?.() ?? performance.now();
  }

  /** Lets a chat's step have the pointer and the keyboard. Another chat's step ends by that. */
  async beginHeadedLease(
    sessionId: string,
    appLabel: string,
    signal: AbortSignal | undefined,
    { syntheticTarget, sendsEscapeKey = false }: LeaseOptions = {},
  ): Promise<LeaseHandle> {
    throwIfCancelled(signal);
    const former = this.#headedLease;
    if (former && former.sessionId !== sessionId) this.trip(former.sessionId, "chat_stop");
    const lease: HeadedLease = {
      sessionId,
      appLabel,
      controller: new AbortController(),
      anchorPoint: this.#needs.getCursorPoint?.() ?? null,
      anchorUpdatedAt: this.#now,
      expected: syntheticTarget ? [syntheticTarget] : [],
      suppressEscapeUntil: sendsEscapeKey ? Number.POSITIVE_INFINITY : 0,
    };
    this.#headedLease = lease;
    const stopped = () => {
      if (!lease.trippedReason) this.trip(sessionId, "chat_stop");
    };
    signal?.addEventListener("abort", stopped, { once: true });
    const opened = this.#syncShortcutsAndPill();
    this.#watchPointer();
    await pillThere(opened, lease.controller.signal); // it takes the focus as it opens
    if (sendsEscapeKey) {
      lease.suppressEscapeUntil = this.#now + OWN_ESCAPE_MS;
      setTimeout(() => void this.#syncShortcutsAndPill(), OWN_ESCAPE_MS + TIMER_SLACK_MS).unref();
    }
    return {
      signal: lease.controller.signal,
      release: () => {
        signal?.removeEventListener("abort", stopped);
        if (this.#headedLease !== lease) return;
        this.#dropLease();
        void this.#syncShortcutsAndPill();
      },
      checkTripped() {
        const { trippedReason } = lease;
        if (trippedReason && trippedReason !== "chat_stop") {
          throw new HumanTakeoverError(trippedReason);
        }
      },
    };
  }

  /** The step is about to move the pointer there itself. */
  noteSyntheticPointerTarget(point: Point) {
    this.#headedLease?.expected.push(point);
  }

  // What the creator sees of a recording

  /** Settles when the pill is there, so that a film can leave it out. */
  async noteRecordingStarted(sessionId: string, targetLabel: string) {
    this.#recordingHud = { sessionId, targetLabel, elapsedSec: 0 };
    await pillThere(this.#syncShortcutsAndPill());
  }

  noteRecordingProgress(sessionId: string, elapsedSec: number) {
    if (this.#recordingHud?.sessionId !== sessionId) return;
    this.#recordingHud.elapsedSec = elapsedSec;
    const state = this.#computePillState();
    if (state) this.#pill?.update(state);
  }

  noteRecordingStopped(sessionId: string) {
    if (this.#recordingHud?.sessionId !== sessionId) return;
    this.#recordingHud = null;
    void this.#syncShortcutsAndPill();
  }

  /** The windows that belong in no film. */
  excludedWindowIds(): number[] {
    const id = this.#pill?.macWindowId ?? 0;
    return id > 0 ? [id] : [];
  }

  /** Takes the computer back from a chat. */
  trip(sessionId: string, reason: TakeoverReason) {
    const lease = this.#headedLease;
    if (lease?.sessionId === sessionId) {
      this.#dropLease();
      lease.trippedReason = reason;
      lease.controller.abort();
    }
    this.#needs.onTakeover?.(sessionId, reason);
    if (this.#recordingHud?.sessionId === sessionId && ENDS_RECORDING.has(reason)) {
      this.#needs.onStopRecording?.(sessionId, reason);
    }
    void this.#syncShortcutsAndPill();
  }

  clearSession(sessionId: string) {
    if (this.#headedLease?.sessionId === sessionId) this.trip(sessionId, "chat_stop");
    this.noteRecordingStopped(sessionId);
  }

  shutdown() {
    if (this.#headedLease) this.trip(this.#headedLease.sessionId, "chat_stop");
    this.#recordingHud = null;
    void this.#syncShortcutsAndPill();
  }

  #dropLease() {
    this.#headedLease = null;
    clearInterval(this.#poll);
    this.#poll = undefined;
  }

  // The pointer

  #watchPointer() {
    const { getCursorPoint } = this.#needs;
    if (!getCursorPoint || this.#poll) return;
    this.#poll = setInterval(() => this.#look(getCursorPoint()), POLL_INTERVAL_MS).unref();
  }

  #look(point: Point | null) {
    const lease = this.#headedLease;
    if (!lease || !point) return;
    const { anchorPoint: anchor, anchorUpdatedAt, expected } = lease;
    const isLate = this.#now - anchorUpdatedAt > JOLT_WINDOW_MS;
    const hasJolted =
      anchor !== null && Math.hypot(point.x - anchor.x, point.y - anchor.y) > JOLT_THRESHOLD_PT;
    const isOwn =
      hasJolted && expected.some((end) => isOnTheWay(point, anchor, end, JOLT_THRESHOLD_PT));
    if (hasJolted && !isLate && !isOwn) this.trip(lease.sessionId, "mouse_jolt");
    else if (!anchor || isLate || isOwn) {
      lease.anchorPoint = point;
      lease.anchorUpdatedAt = this.#now;
    }
  }

  // Shortcuts and pill

  #computePillState(): PillState | null {
    const [lease, recording] = [this.#headedLease, this.#recordingHud];
    const locale = this.#needs.getLocale?.() ?? "en";
    if (!recording) {
      return lease && { mode: "operating", targetLabel: lease.appLabel, locale };
    }
    const { elapsedSec, targetLabel } = recording;
    if (!lease) return { mode: "recording", targetLabel, elapsedSec, locale };
    const label = lease.appLabel || targetLabel;
    return { mode: "operating_and_recording", targetLabel: label, elapsedSec, locale };
  }

  /** Whose work the creator stops now. */
  #tripActive(reason: TakeoverReason) {
    const active = this.#headedLease ?? this.#recordingHud;
    if (active) this.trip(active.sessionId, reason);
  }

  /** Brings shortcuts and pill in line with what goes on. Settles when the pill is there. */
  async #syncShortcutsAndPill(): Promise<void> {
    const state = this.#computePillState();
    const lease = this.#headedLease;
    this.#hold(KILL_SHORTCUT, state !== null, () => this.#tripActive("shortcut"));
    // Held here, the key would never reach the application that the step presses it for.
    const isEscapeFree = lease !== null && this.#now >= lease.suppressEscapeUntil;
    this.#hold(ESCAPE_SHORTCUT, isEscapeFree, () => {
      if (this.#headedLease) this.#tripActive("escape");
    });
    if (!state) {
      this.#openingPill = null;
      this.#pill?.close();
      this.#pill = null;
    } else if (this.#pill) this.#pill.update(state);
    else await this.#openPill(state);
  }

  #hold(accelerator: string, isWanted: boolean, pressed: () => void) {
    const { registerShortcut, unregisterShortcut } = this.#needs;
    if (isWanted === this.#held.has(accelerator)) return;
    if (!isWanted) {
      this.#held.delete(accelerator);
      unregisterShortcut?.(accelerator);
    } else if (registerShortcut?.(accelerator, pressed)) this.#held.add(accelerator);
  }

  #openPill(state: PillState): Promise<void> {
    if (this.#openingPill) return this.#openingPill;
    let own: PillHandle | null = null;
    const pressed = (press: PillPress) => {
      const isThere = own ? this.#pill === own : this.#openingPill === opening;
      if (!isThere) return; // a pill that was closed here tells of it too
      if (press !== "stop") this.#pill = null; // another one comes if something still goes on
      if (press === "lost") setTimeout(() => void this.#syncShortcutsAndPill(), REOPEN_MS).unref();
      else this.#tripActive("pill_stop");
    };
    const opened = Promise.resolve(this.#needs.openPill?.(state, pressed)).catch(() => null);
    const opening = opened.then((pill) => {
      if (this.#openingPill !== opening) return pill?.close(); // nothing goes on any more
      this.#openingPill = null;
      own = pill ?? null;
      this.#pill = own;
      const current = this.#computePillState();
      if (current) pill?.update(current);
    });
    this.#openingPill = opening;
    return opening;
  }
}
