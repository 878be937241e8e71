/*
 * Starts a child process without display variables, lets it bring up a virtual display, then ends
 * it gently or by SIGKILL and checks that the X server goes too. The child prints one JSON line
 * and lives on until its input ends, so the test decides when it goes. Xvfb must be installed,
 * since real sockets and lock files are watched.
 */
import assert from "node:assert/strict";
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { connect } from "node:net";
import test from "node:test";
import { setTimeout as sleep } from "node:timers/promises";

/** Needs a display, tells which one it got, and ends with its input. */
const SCRIPT = `
import { ensureDisplay, isVirtual } from ${JSON.stringify(import.meta.resolve("./display.ts"))};
const [said, again = "nothing"] = await Promise.all([ensureDisplay(), ensureDisplay()]);
console.log(JSON.stringify({ said, again, display: process.env.DISPLAY, isVirtual: isVirtual() }));
process.stdin.resume();
`;

const endings: [how: string, end: (child: ChildProcess) => void][] = [
  ["ends", (child) => child.stdin?.end()],
  ["is killed", (child) => child.kill("SIGKILL")],
];
for (const [how, end] of endings) {
  test(`a virtual display goes when its process ${how}`, async (t) => {
    const child = spawn(process.execPath, ["--input-type=module", "--eval", SCRIPT], {
      env: { ...process.env, DISPLAY: "", WAYLAND_DISPLAY: "" },
      stdio: ["pipe", "pipe", "inherit"],
    });
    t.after(() => child.kill());
    const [line] = await once(child.stdout, "data");
    const { said, again, display, isVirtual } = JSON.parse(line);
    assert.equal(said, `no display here: using a virtual one, ${display}`);
    // The second call finds a start under way, awaits it and gives undefined, so the script's
    // default stands in.
    assert.equal(again, "nothing");
    assert.ok(isVirtual);

    const number = display.slice(1);
    const socket = `/tmp/.X11-unix/X${number}`;
    // Without resume() unread data could hold back "close".
    const window = connect(socket).resume();
    await once(window, "connect");
    // A server that is killed before it has taken the window in breaks the connection off.
    window.on("error", () => {});
    const closed = new Promise((resolve) => window.on("close", resolve));
    end(child);
    await Promise.all([closed, once(child, "exit")]);
    // A file left behind would keep this loop, and so the test, from ending.
    while (existsSync(socket) || existsSync(`/tmp/.X${number}-lock`)) await sleep(20);
  });
}
