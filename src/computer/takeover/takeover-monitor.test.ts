/*
 * Drives the monitor through a fake creator whose pointer, clock, shortcuts and pill are plain
 * values that a test sets and reads. The clock is fake but the monitor's timers are real, so tests
 * set `now` by hand and then wait for a poll or a timer to act on it. What the monitor reports
 * back is collected in order as short strings. The last tests check the pill's wording by itself.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { until } from "../../../tests/processes.ts";
import type { Point } from "../geometry-guard.ts";
import { formatPillCopy, type PillState } from "./pill-copy.ts";
import { type PillPress, TakeoverMonitor } from "./takeover-monitor.ts";

/** A creator with a mouse, keys and a pill to press. */
function creator() {
  const keys = new Map<string, () => void>();
  const told: string[] = [];
  const at = {
    pointer: { x: 0, y: 0 } as Point,
    now: 0,
    pill: null as PillState | null,
    // Does nothing until a pill opens; each opening replaces it with that pill's own callback.
    press: (_how: PillPress) => {},
  };
  const monitor = new TakeoverMonitor({
    getCursorPoint: () => at.pointer,
    // Map.set returns the map, so this stores the callback and answers true, as a successful
    // registration does.
    registerShortcut: (key, pressed) => keys.set(key, pressed).has(key),
    unregisterShortcut: (key) => void keys.delete(key),
    async openPill(state, press) {
      Object.assign(at, { pill: state, press });
      return {
        update: (next) => void Object.assign(at, { pill: next }),
        close: () => void Object.assign(at, { pill: null }),
      };
    },
    onTakeover: (chat, reason) => void told.push(`${chat} ${reason}`),
    onStopRecording: (chat) => void told.push(`${chat} stops recording`),
    now: () => at.now,
  });
  // Returns `at` itself, not a copy, so tests see later changes to `pill` and `press`.
  return Object.assign(at, { monitor, keys, told });
}

const far = { x: 900, y: 0 };
/**
 * The pointer starts at 0,0. A jolt is more than 120 points within 250 ms, unless it lies within
 * 120 of the line to the target. 500,20 is only 20 off that line; 300,400 is 500 away and 400 off
 * it, so it trips at 200 ms, while at 300 ms it merely becomes the new anchor.
 */
const moves: [what: string, to: Point, afterMs: number, isTakeover: boolean][] = [
  ["the step's own pointer, on its way", { x: 500, y: 20 }, 50, false],
  ["the step's own pointer, there", far, 50, false],
  ["the creator's, quickly elsewhere", { x: 300, y: 400 }, 200, true],
  ["the creator's, slowly", { x: 300, y: 400 }, 300, false],
];
for (const [what, to, afterMs, isTakeover] of moves) {
  test(`the pointer moves: ${what}`, async () => {
    const at = creator();
    const lease = await at.monitor.beginHeadedLease("a", "Figma", undefined, {
      syntheticTarget: far,
    });
    at.now = afterMs;
    at.pointer = to;
    // Real time, enough for several polls at 16 ms.
    await wait(80);
    assert.equal(lease.signal.aborted, isTakeover);
    assert.deepEqual(at.told, isTakeover ? ["a mouse_jolt"] : []);
    if (isTakeover) assert.throws(lease.checkTripped, /^HumanTakeoverError: HUMAN_TAKEOVER/);
    // After a trip this finds the lease no longer current and does nothing more; the trip itself
    // has closed the pill and freed the shortcuts.
    lease.release();
    assert.deepEqual([at.pill, at.keys.size], [null, 0]);
  });
}

test("Escape stops a step, but not the one that presses it", async () => {
  const at = creator();
  const options = { sendsEscapeKey: true };
  const lease = await at.monitor.beginHeadedLease("a", "Figma", undefined, options);
  assert.deepEqual([...at.keys.keys()], ["CommandOrControl+Shift+Escape"]);
  // Exactly the end of the suppression, which began at 0 and lasts 1500 ms. Escape is registered
  // only when the real timer fires and reads this clock, hence the wait below.
  at.now = 1500;
  await until(() => at.keys.has("Escape"));
  at.keys.get("Escape")?.();
  assert.deepEqual([lease.signal.aborted, at.told], [true, ["a escape"]]);
});

test("Stop ends the step of one chat first, then the recording of another", async () => {
  const at = creator();
  await at.monitor.noteRecordingStarted("a", "Display 0");
  at.monitor.noteRecordingProgress("a", 62.4);
  const lease = await at.monitor.beginHeadedLease("b", "Figma", undefined);
  const shown = () => at.pill && formatPillCopy(at.pill).statusText;
  // With both going on, the step's label wins over the recording's; 62.4 seconds show as 01:02.
  assert.equal(shown(), "Recording & operating Figma · 01:02");
  at.press("stop");
  assert.deepEqual([lease.signal.aborted, shown()], [true, "Recording Display 0 · 01:02"]);
  // The same pill was updated, not reopened, so its callback is still valid and now reaches the
  // recording.
  at.press("stop");
  assert.deepEqual(at.told, ["b pill_stop", "a pill_stop", "a stops recording"]);
  // Asking for the stop doesn't clear the recording from the pill; this report does.
  at.monitor.noteRecordingStopped("a");
  assert.equal(at.pill, null);
});

test("a pill that has been closed stops nobody", async () => {
  const at = creator();
  (await at.monitor.beginHeadedLease("a", "Figma", undefined)).release();
  // Belongs to the pill that the release closed, so the monitor ignores it even though another
  // pill is open.
  const former = at.press;
  const lease = await at.monitor.beginHeadedLease("b", "Figma", undefined);
  former("closed");
  at.pill = null;
  at.press("lost"); // with its browser
  assert.equal(lease.signal.aborted, false);
  // A lost pill leaves the lease alone and is opened again after a second; "closed" on the new one
  // does trip the lease.
  await until(() => at.pill !== null);
  at.press("closed");
  assert.equal(lease.signal.aborted, true);
});

test("a call that was stopped gets neither pointer nor keyboard", async () => {
  const at = creator();
  const stopped = AbortSignal.abort();
  await assert.rejects(at.monitor.beginHeadedLease("a", "Figma", stopped), /ABORTED/);
  // The signal is checked before the lease is made, so no pill was opened either.
  assert.equal(at.pill, null);
});

const copies: [state: Partial<PillState>, text: string, stop: string][] = [
  [{ mode: "recording", elapsedSec: 3725 }, "Recording Figma · 62:05", "Stop"],
  [{ mode: "operating", locale: "ja" }, "Operating Figma · Press Esc to take over", "Stop"],
  [{ mode: "recording", elapsedSec: 59.9, locale: "zh-TW" }, "正在录制 Figma · 00:59", "停止"],
];
for (const [state, statusText, stopLabel] of copies) {
  test(`the pill says "${statusText}"`, () => {
    // `state` is spread last, so each row overrides just the defaults it names.
    const whole = { mode: "operating", targetLabel: "Figma", locale: "en", ...state } as const;
    assert.deepEqual(formatPillCopy(whole), { statusText, stopLabel });
  });
}
