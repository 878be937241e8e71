/*
 * Runs the wait for a profile folder against real links in a temporary folder: first with a lock
 * whose process has ended, then with one that is held by the test itself.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { mkdtempDisposable, readdir, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { waitForProfileUnlock } from "./profile-lock.ts";

test("a folder is free when its browser has gone, and waited for while it lives", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "profile-"));
  const lockFor = (pid: number | undefined) =>
    symlink(`host-${pid}`, join(temp.path, "SingletonLock"));
  // spawnSync returns after the program has ended, which leaves a process number that nobody runs
  // under.
  const { pid } = spawnSync("true");
  await lockFor(pid);
  await writeFile(join(temp.path, "SingletonCookie"), "");
  await waitForProfileUnlock(temp.path);
  assert.deepEqual(await readdir(temp.path), []);

  await lockFor(process.pid);
  const begun = performance.now();
  await waitForProfileUnlock(temp.path, { timeoutMs: 200, pollMs: 20 });
  // Ten milliseconds less than the limit leave room for timers that fire early.
  assert.ok(performance.now() - begun > 190);
  assert.deepEqual(await readdir(temp.path), ["SingletonLock"]);
});
