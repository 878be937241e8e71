/*
 * Runs a bus daemon of its own in place of the system's, sends it the signals of the login service
 * and checks which events `power` emits. The daemon's address must be in the environment before
 * `watchPower` starts its monitor, which inherits it.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { test } from "node:test";
import { power, watchPower } from "./power-events.ts";
import { run } from "./run.ts";

test("sleep and lock are heard on the system's bus", async (t) => {
  const bus = spawn("dbus-daemon", ["--session", "--nofork", "--print-address"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  t.after(() => bus.kill());
  const [line] = await once(bus.stdout, "data");
  const address = String(line).trim();
  process.env.DBUS_SYSTEM_BUS_ADDRESS = address;
  const monitor = watchPower();
  t.after(() => monitor?.kill());

  const heard: string[] = [];
  for (const event of ["suspend", "resume", "lock", "unlock"] as const) {
    power.on(event, () => heard.push(event));
  }
  const tell = (path: string, signal: string, ...values: string[]) => {
    const object = ["--object-path", `/org/freedesktop/login1${path}`];
    const named = ["--signal", `org.freedesktop.login1.${signal}`, ...values];
    const args = ["emit", "--address", address, ...object, ...named];
    return run("gdbus", args, AbortSignal.timeout(10_000));
  };
  // A bus keeps no signals for late listeners, so the first is repeated until one is heard.
  while (!heard.length) await tell("/session/_1", "Session.Lock"); // until the monitor listens
  heard.length = 0;
  // Also carries true, but must not count as sleep.
  await tell("", "Manager.PrepareForShutdown", "true");
  await tell("", "Manager.PrepareForSleep", "true");
  await tell("", "Manager.PrepareForSleep", "false");
  await tell("/session/_1", "Session.Unlock");
  // Sent last, so once it is heard the earlier ones have been handled.
  if (!heard.includes("unlock")) await once(power, "unlock");
  assert.deepEqual(
    heard.filter((event) => event !== "lock"),
    ["suspend", "resume", "unlock"],
  );
});
