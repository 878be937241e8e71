/*
 * Takes a small application through a whole quit with four tasks: one that hangs, one that throws,
 * one that rejects and one that saves. The hanging one makes the deadline end the wait, and the
 * log must name both failures.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { folder } from "../platform/identity.ts";
import { setLogLevels } from "../platform/log.ts";
import { onShutdown, quitAfterShutdown } from "./shutdown.ts";

const home = mkdtempSync(join(tmpdir(), "shutdown-"));
// Set before anything is logged, so that the log lands in the temporary folder.
process.env.HOME = process.env.XDG_CONFIG_HOME = process.env.APPDATA = home;
after(() => rmSync(home, { recursive: true }));

class Application extends EventEmitter<{ "will-quit": [{ hold(): void }] }> {
  hasQuit = false;

  quit() {
    let held = false;
    // `emit` calls its listeners at once, so a hold counts only if it comes before the listener's
    // first `await`.
    this.emit("will-quit", { hold: () => (held = true) });
    this.hasQuit ||= !held;
  }
}

test("the quit waits for every task, but not for ever", async () => {
  setLogLevels({ console: "off", file: "info" });
  const ran: string[] = [];
  onShutdown("stuck", () => new Promise(() => ran.push("stuck")));
  onShutdown("throws", () => {
    throw new Error("no such folder");
  });
  onShutdown("rejects", () => Promise.reject("a text"));
  onShutdown("saves", async () => {
    await sleep(50);
    ran.push("saved");
  });

  const app = new Application();
  quitAfterShutdown(app, 500, () => ran.push("quitting"));
  const start = performance.now();
  app.quit();
  // Every task has started by the time `quit` returns; "saved" follows 50 ms later.
  assert.deepEqual(ran, ["quitting", "stuck"]);
  // A second quit during the wait is held too, and starts nothing again.
  app.quit();
  // These sleeps also keep the process alive, which the deadline's own timer doesn't.
  while (!app.hasQuit) await sleep(5);

  const tookMs = performance.now() - start;
  assert.ok(tookMs > 490 && tookMs < 5000, `took ${tookMs} ms`);
  assert.deepEqual(ran, ["quitting", "stuck", "saved"]);
  const log = readFileSync(join(folder("logs"), "main.log"), "utf8");
  assert.match(log, /warn \(shutdown\) throws: no such folder\n/);
  assert.match(log, /warn \(shutdown\) rejects: a text\n/);
});
