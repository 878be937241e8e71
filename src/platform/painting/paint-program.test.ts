/*
 * Starts real browsers to see that a failed start doesn't spoil the next, and that a locked
 * keyring doesn't hold up cookies. The tests share the promise of an emptied folder that the
 * module keeps, so the one that makes it fail has to come first.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { home } from "../../../tests/own-home.ts";
import { until } from "../../../tests/processes.ts";
import { folder } from "../identity.ts";
import { startPaintProgram } from "./paint-program.ts";

test("pages are drawn again once the disk takes their folders", async () => {
  const data = folder("userData");
  rmSync(data, { recursive: true, force: true });
  // A file in the folder's place lets nothing be made below it.
  writeFileSync(data, "");
  await assert.rejects(startPaintProgram([]));
  rmSync(data);
  mkdirSync(data, { recursive: true });
  // Gets through only if the rejected promise was forgotten, since a kept one would reject again.
  const program = await startPaintProgram([]);
  await program.close();
});

test("no page waits for the password of the user's keyring", async () => {
  const services = join(home, "data/dbus-1/services");
  mkdirSync(services, { recursive: true });
  // The bus starts this when the name is asked for, but sleep never claims it, so whoever asks is
  // left waiting.
  const locked = "[D-BUS Service]\nName=org.freedesktop.secrets\nExec=/bin/sleep 60\n";
  writeFileSync(join(services, "org.freedesktop.secrets.service"), locked);
  const bus = spawn("dbus-daemon", ["--session", "--nofork", "--print-address"]);
  let asked = "";
  bus.stderr.on("data", (text) => {
    asked += text;
  });
  const [address] = await once(bus.stdout, "data");
  // Has to be set before the start, which copies the environment for the browser.
  process.env.DBUS_SESSION_BUS_ADDRESS = String(address).trim();
  const program = await startPaintProgram([]);
  try {
    // All pages wait until the browser can read its cookies.
    const cookies = program.root.call("Storage.getCookies", {});
    let areRead = false;
    cookies.then(() => {
      areRead = true;
    }, assert.fail);
    // Ends on either outcome, so that a browser that asks for the keyring fails below and doesn't
    // hang here.
    await until(() => areRead || asked.includes("secrets"));
    assert.equal(areRead, true);
  } finally {
    await program.close();
    bus.kill();
  }
});
