/*
 * Starts real processes through both launchers and checks what a caller sees of them: arguments,
 * input, output, exit code and failed starts. Small scripts come from a temporary folder or go to
 * /bin/sh, and are driven through the streams of the handle. The tests in the two loops run once
 * for each launcher. The others look at the worker launcher alone, with programs that are slow to
 * end, close their output early or lose their owner.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import test from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { isRunning, until } from "../../../tests/processes.ts";
import { childProcessLauncher, workerLauncher } from "./launchers.ts";

const env = { PATH: process.env.PATH ?? "" };
/**
 * slice(1) drops only the Node binary, so the script's own path is the first argument that comes
 * back.
 */
const ECHO = `
  console.log("only for the log");
  process.stdout.write(JSON.stringify(process.argv.slice(1)));
  process.stdin.pipe(process.stdout);
`;

/**
 * The disposer lets `await using` remove the folder also when an assertion fails.
 */
async function withScript(source: string) {
  const temp = await mkdtempDisposable(join(tmpdir(), "tavren-launch-"));
  const script = join(temp.path, "agent.mjs");
  await writeFile(script, source);
  return { script, [Symbol.asyncDispose]: () => temp.remove() };
}

const launchers = {
  "a worker": workerLauncher(),
  "a child process": childProcessLauncher({ nodeBinary: process.execPath, onStderr: () => {} }),
};
for (const [what, launch] of Object.entries(launchers)) {
  test(`a script in ${what} has its arguments, its input and its output`, async () => {
    // In a plain child process console.log writes to the same output that is compared here, so
    // that line is taken out; the dot stops at the line's end.
    await using agent = await withScript(what === "a worker" ? ECHO : ECHO.replace(/.*log.*/, ""));
    const handle = await launch({ script: agent.script, args: ["--acp"], env });
    // Ending the input ends the script's pipe too; only then can it exit and text() see the end of
    // the output.
    handle.stream.writable.end("späť\n");
    const said = await text(handle.stream.readable);
    assert.equal(said, `${JSON.stringify([agent.script, "--acp"])}späť\n`);
    assert.equal(await handle.exited, 0);
  });

  test(`a script that can't be loaded ends ${what}, and a later message does no harm`, async () => {
    const handle = await launch({ script: "/nowhere/agent.mjs", env });
    assert.equal(await handle.exited, 1);
    // The callback's argument, an error or nothing, only resolves the promise, so a failed write
    // doesn't fail the test here.
    await new Promise((written) => handle.stream.writable.write("too late", written));
    await nextTurn(); // an error that nobody hears would end this process
  });
}

test("a worker that never begins to run fails its launch", async () => {
  // Node stops at the missing preload before it runs a bootstrap, so the launcher sees the exit
  // code 1 first.
  const broken = { ...env, NODE_OPTIONS: "--require=/nowhere/at-all.cjs" };
  const launch = workerLauncher()({ script: "/nowhere/agent.mjs", env: broken });
  await assert.rejects(launch, { message: "the agent runtime did not start (exit 1)" });
});

for (const [what, launch] of Object.entries(launchers)) {
  test(`a program that isn't there is named by ${what}`, async () => {
    const launching = launch({ script: "", command: "/nowhere/agent", env });
    await assert.rejects(launching, { message: "spawn /nowhere/agent ENOENT" });
  });
}

test("an agent's own program is spoken to, may take its time to end, and tells how it ended", async () => {
  // A shell runs its trap only between commands; the short sleeps let it answer TERM soon.
  const script =
    "trap 'echo bye; exit 4' TERM; read line; echo got $line; while :; do sleep 0.01; done";
  const about = { script: "", command: "/bin/sh", args: ["-c", script], env };
  const handle = await workerLauncher()(about);
  handle.stream.writable.write("hello\n");
  // Killing on the first output makes sure that the line was read before the signal comes.
  const said = text(handle.stream.readable.on("data", () => void handle.kill()));
  assert.equal(await said, "got hello\nbye\n");
  assert.equal(await handle.exited, 4);
});

test("an agent's own program that closes its output has said its last, though it runs on", async () => {
  // The shell closes its output and then becomes the sleep, so the output ends while the process
  // lives.
  const args = ["-c", "echo bye; exec >&-; exec sleep 600"];
  const handle = await workerLauncher()({ script: "", command: "/bin/sh", args, env });
  assert.equal(await text(handle.stream.readable), "bye\n");
  await handle.kill();
});

test("an agent's own program ends with a studio that is killed", async () => {
  // The exec keeps the process id, so the number printed first is that of the sleep.
  const studio = `
    import { workerLauncher } from ${JSON.stringify(join(import.meta.dirname, "launchers.ts"))};
    const args = ["-c", "echo $$; exec sleep 600"];
    const about = { script: "", command: "/bin/sh", args, env: process.env };
    (await workerLauncher()(about)).stream.readable.pipe(process.stdout);
  `;
  const owner = spawn(process.execPath, ["--input-type=module", "-e", studio]);
  // once() gives a list with one chunk, which Number reads as text: a chunk "123\n" becomes 123.
  const pid = Number(await once(owner.stdout, "data"));
  assert.ok(isRunning(pid));
  owner.kill("SIGKILL");
  await until(() => !isRunning(pid));
});
