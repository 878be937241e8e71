import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { connect } from "node:net";
import test from "node:test";

const SCRIPT = `
import { ensureDisplay, isVirtual } from ${JSON.stringify(import.meta.resolve("./display.ts"))};
const said = await Promise.all([ensureDisplay(), ensureDisplay()]);
console.log(JSON.stringify({ said, display: process.env.DISPLAY, isVirtual: isVirtual() }));
`;

/** Runs a process that needs a display, up to the line in which it tells which one it has. */
async function start(env: NodeJS.ProcessEnv, then: string) {
  const child = spawn(process.execPath, ["--input-type=module", "--eval", SCRIPT + then], {
    env: { ...process.env, DISPLAY: "", WAYLAND_DISPLAY: "", ...env },
    stdio: ["ignore", "pipe", "inherit"],
  });
  const ended = once(child, "exit");
  const [line] = await once(child.stdout, "data");
  return { child, ended, ...JSON.parse(line) };
}

for (const [ending, then, signal] of [
  ["ends", 'await new Promise((done) => process.once("SIGTERM", done));', "SIGTERM"],
  ["is killed", "setInterval(() => {}, 1000);", "SIGKILL"],
] as const) {
  test(`a virtual display goes with its process when that ${ending}`, async () => {
    const { child, ended, said, display, isVirtual } = await start({}, then);
    assert.deepEqual(said, [`no display here: using a virtual one, ${display}`, undefined]);
    assert.ok(isVirtual);

    const socket = `/tmp/.X11-unix/X${display.slice(1)}`;
    const window = connect(socket);
    await once(window, "connect");
    child.kill(signal);
    await Promise.all([once(window, "close"), ended]);
    assert.ok(!existsSync(socket));
  });
}
