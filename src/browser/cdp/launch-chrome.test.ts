/*
 * Starts real browsers to check how they are driven and, above all, how they end. Each test has a
 * profile folder of its own, by which its processes are found. The cases cover a normal close, a
 * browser that is killed and a studio that is killed, the last two over both a pipe and a port.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { browserProgram } from "../../../tests/browser-program.ts";
import { home } from "../../../tests/own-home.ts";
import { isRunning, programsFor, until } from "../../../tests/processes.ts";
import { socketFolderOf } from "../../platform/browser/browser-profile.ts";
import { defaultIsProfileLockedByLiveProcess } from "../programs/profile-lock.ts";
import { launchExternalChromeTransport } from "./launch-chrome.ts";

const MODE = { windowMode: "headless-new" } as const;
/**
 * Shell code for the start of the browser program: it exits with 1 if any argument asks for a
 * pipe, which forces the launch to fall back to a port.
 */
const REFUSES_PIPES = `case "$*" in *--remote-debugging-pipe*) exit 1;; esac`;

test("a browser that refuses a pipe is driven over a port, and is gone when it is closed", async () => {
  const userDataDir = join(home, "refusing");
  const executablePath = browserProgram(home, REFUSES_PIPES);
  const transport = await launchExternalChromeTransport({ ...MODE, userDataDir, executablePath });
  const script = { expression: "6 * 7" };
  assert.equal((await transport.send("Runtime.evaluate", script)).result.value, 42);
  // Port 0 lets the system choose a free port, so browsers started side by side do not collide.
  assert.match(programsFor(userDataDir).join("\n"), /--remote-debugging-port=0/);
  await until(() => (transport.managedPids?.().size ?? 0) > 1); // its renderers, too
  assert.equal(await defaultIsProfileLockedByLiveProcess(userDataDir), true);
  // Looked up while the browser runs, so that the same folder can be checked again after the
  // close.
  const socketFolder = (await socketFolderOf(userDataDir)) ?? "";
  assert.equal(existsSync(socketFolder), true);
  await transport.close();
  assert.equal(existsSync(socketFolder), false);
  assert.equal(await defaultIsProfileLockedByLiveProcess(userDataDir), false);
  await until(() => programsFor(userDataDir).length === 0);
  await assert.rejects(transport.send("Page.enable"), {
    message: "target_closed: cannot send Page.enable to closed Chrome transport",
  });
});

// Both ways of connecting must behave alike when an end is abrupt, so the two tests are made once
// for each.
for (const preferWebSocketFallback of [false, true]) {
  const way = preferWebSocketFallback ? "port" : "pipe";
  test(`every call over a ${way} ends when the browser is killed`, async () => {
    const transport = await launchExternalChromeTransport({
      ...MODE,
      userDataDir: join(home, `killed-${way}`),
      executablePath: browserProgram(home),
      preferWebSocketFallback,
    });
    const ends: string[] = [];
    transport.onDetached((reason) => ends.push(reason));
    // This promise never settles, so the call can end only because the browser does.
    const endless = { expression: "new Promise(() => {})", awaitPromise: true };
    // The expectation is attached before the kill, so the rejection has a handler by the time it
    // comes.
    const left = assert.rejects(
      transport.send("Runtime.evaluate", endless),
      /^Error: target_closed/,
    );
    process.kill(transport.rootPid as number, "SIGKILL");
    await left;
    // One end is told once, even though the process and its connection both go away.
    assert.equal(ends.length, 1);
    assert.equal(transport.isConnected, false);
    // Closing must still work after the browser has died by itself.
    await transport.close();
  });

  test(`a browser with a ${way} ends with the studio, however that ends`, async () => {
    const userDataDir = join(home, `orphan-${way}`);
    const launch = { ...MODE, userDataDir, preferWebSocketFallback };
    const given = JSON.stringify({ ...launch, executablePath: browserProgram(home) });
    // Runs in a Node process of its own that plays the studio. The module's address is resolved
    // here because a script given on the command line has no file to resolve a relative import
    // from, and JSON.stringify turns the values into valid literals.
    const script = `
      const { launchExternalChromeTransport } = await import(${JSON.stringify(import.meta.resolve("./launch-chrome.ts"))});
      const { rootPid } = await launchExternalChromeTransport(${given});
      console.log(rootPid);`;
    const studio = spawn(process.execPath, ["--input-type=module", "-e", script], {
      stdio: ["ignore", "pipe", "inherit"],
    });
    // The id is printed only after the launch has resolved, so the first output means that the
    // browser is up.
    const [said] = await once(studio.stdout, "data");
    assert.ok(isRunning(Number(said)));
    // SIGKILL cannot be caught, so no exit handler in the studio gets to stop the browser. It has
    // to end without the studio's help.
    studio.kill("SIGKILL");
    await until(() => programsFor(userDataDir).length === 0);
  });
}
