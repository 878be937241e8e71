import { setTimeout as sleep } from "node:timers/promises";
import { faultMessage, scoped } from "./log.ts";

const log = scoped("shutdown");

export const SHUTDOWN_DEADLINE_MS = 5000;

const tasks: { name: string; run: () => unknown }[] = [];
let running: Promise<unknown> | undefined;

/** Names what has to be ended before the application quits. */
export function onShutdown(name: string, run: () => unknown) {
  tasks.push({ name, run });
}

/** Runs every task at once, and waits for them until the deadline. Happens once per process. */
export function runShutdown(deadlineMs: number): Promise<unknown> {
  running ??= Promise.race([
    Promise.all(tasks.map(finish)),
    sleep(deadlineMs, undefined, { ref: false }),
  ]);
  return running;
}

async function finish({ name, run }: (typeof tasks)[number]) {
  try {
    await run();
  } catch (error) {
    log.warn(`${name}: ${faultMessage(error)}`);
  }
}

type Application = {
  on(event: "will-quit", listener: (event: { hold(): void }) => void): unknown;
  quit(): void;
};

/**
 * Holds the quit until the tasks have run. "will-quit" comes when every window has closed: a
 * creator who chooses to stay must find everything still at work.
 */
export function quitAfterShutdown(app: Application, deadlineMs: number, quitting: () => void) {
  let stage: "running" | "stopping" | "stopped" = "running";
  app.on("will-quit", async (event) => {
    if (stage === "stopped") return;
    event.hold();
    if (stage === "stopping") return;
    stage = "stopping";
    quitting();
    await runShutdown(deadlineMs);
    stage = "stopped";
    setImmediate(() => app.quit());
  });
}
