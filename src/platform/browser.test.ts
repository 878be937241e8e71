/*
 * Lays out a profile as a browser that is long gone would leave it, with a lock that names a
 * living stranger, then prepares it, starts a browser on it and checks that only the stale remains
 * went.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { home } from "../../tests/own-home.ts";
import { startBrowser } from "./browser.ts";
import { prepareProfile } from "./browser-profile.ts";
import { ensureDisplay } from "./display.ts";

test("a lock left from before a restart costs no other program its life", async () => {
  const profile = join(home, "profile");
  const other = spawn("sleep", ["60"]);
  await mkdir(profile);
  // The holder's number is read after the last hyphen, so the link needs no real target.
  await symlink(`computer-${other.pid}`, join(profile, "SingletonLock"));
  const socket = join(home, "gone", "SingletonSocket");
  await mkdir(dirname(socket));
  await writeFile(socket, "");
  await symlink(socket, join(profile, "SingletonSocket"));

  await ensureDisplay();
  await prepareProfile(profile);
  const browser = await startBrowser({ profile });
  await browser.close();
  assert.ok(!existsSync(dirname(socket)));
  // Null means that no signal has ended `sleep`.
  assert.equal(other.signalCode, null);
  assert.ok(other.kill());
});
