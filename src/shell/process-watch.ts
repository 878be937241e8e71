/*
 * Turns the ends of child processes and page renderers into log lines and problem reports, and
 * watches the main process for stalls. The pure parts, goneLine, goneReport and stallMeter, decide
 * what is worth telling; watchProcesses connects them to the events and a timer.
 */
import { scoped } from "../core/log.ts";
import { reportProblem } from "../core/reports.ts";
import { app } from "../platform/app.ts";
import { pages } from "../platform/browser/pages.ts";
import { userPresence } from "../platform/browser/user-presence.ts";
import { power } from "../platform/power-events.ts";
import { type ExitReason, type GoneProcess, processEnds } from "../platform/process-ends.ts";

/**
 * Other ends that are not clean, such as a crash or a kill, get no report here; for child
 * processes they are still logged.
 */
const REPORTED_EXITS: ExitReason[] = ["abnormal-exit", "launch-failed", "integrity-failure"];
const TICK_MS = 1000;
const STALL_MS = 5000;

const log = scoped("processes");

export function goneLine({ type, name, reason, exitCode }: GoneProcess): string | null {
  return reason === "clean-exit" ? null : `${name} (${type}) ended: ${reason}, exit ${exitCode}`;
}

export function goneReport({ type, name, reason, exitCode }: GoneProcess) {
  if (!REPORTED_EXITS.includes(reason)) return null;
  return {
    message: `the ${name} process ended: ${reason}`,
    extra: { type, exitCode },
    tags: { "event.process": name, "exit.reason": reason },
  };
}

/** Notices when a clock that should tick all the time has not. */
export function stallMeter(thresholdMs: number, now = () => performance.now()) {
  let lastMs = now();
  let isPaused = false;
  return {
    /** How long it has not ticked, if that is worth a word. */
    tick(): number | undefined {
      const gapMs = now() - lastMs;
      // Adding the gap moves lastMs to the moment just measured, without asking the clock twice.
      // This happens while paused too.
      lastMs += gapMs;
      return !isPaused && gapMs >= thresholdMs ? gapMs : undefined;
    },
    pause() {
      isPaused = true;
    },
    resume() {
      isPaused = false;
      // Starts the count anew, so the time asleep does not show up as a stall in the next tick.
      lastMs = now();
    },
  };
}

/** Writes down and reports processes that end, and a main process that was too busy to answer. */
export function watchProcesses() {
  let isQuitting = false;
  app.on("will-quit", () => {
    isQuitting = true;
  });
  const report = (gone: GoneProcess) => {
    const found = isQuitting ? null : goneReport(gone);
    if (found) reportProblem(found.message, found.extra, found.tags);
  };
  processEnds.on("gone", (gone) => {
    const line = goneLine(gone);
    if (line) log.warn(line);
    report(gone);
  });
  pages.on("created", (page) => {
    page.on("process-gone", (end) => report({ type: "renderer", name: "page", ...end }));
  });

  // A gap includes the regular second between two ticks, so a stall of 5000 ms shows as 6000.
  const meter = stallMeter(STALL_MS + TICK_MS);
  for (const event of ["suspend", "lock"] as const) power.on(event, meter.pause);
  for (const event of ["resume", "unlock"] as const) power.on(event, meter.resume);
  // The timer does not keep the process alive by itself.
  setInterval(() => {
    // Ticks before the focus is looked at, so that time without a focused page never adds up to a
    // stall.
    const gapMs = meter.tick();
    if (gapMs === undefined || !userPresence.focusedPage) return;
    // A gap of 7300 ms gives 6.3 s: the regular second is taken off and the rest rounded to
    // tenths.
    const seconds = Math.round((gapMs - TICK_MS) / 100) / 10;
    log.warn(`the app was busy for ${seconds} s and did not respond`);
    reportProblem("the app was busy and did not respond", { seconds });
  }, TICK_MS).unref();
}
