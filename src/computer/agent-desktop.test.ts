/*
 * Runs the runner against small bash scripts in place of the real program, so that spawning,
 * killing, sessions and the reading of answers happen with real child processes. Each test builds
 * its own program, call log and state directory in a temporary directory, which `await using`
 * removes when the test ends. The log is what the session tests count and compare, since it shows
 * which commands reached the program and in what order.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { processesFor, until } from "../../tests/processes.ts";
import { AgentDesktopRunner } from "./agent-desktop.ts";

/** A program that does what a shell script says, and notes what it was called with. */
async function runnerOf(script: string) {
  const temp = await mkdtempDisposable(join(tmpdir(), "runner-"));
  const [program, calls] = [join(temp.path, "program"), join(temp.path, "calls")];
  // The arguments are logged before the script runs, so a call that hangs or is killed still
  // counts. Mode 755 lets the file be spawned as a program.
  await writeFile(program, `#!/bin/bash\necho "$*" >>'${calls}'\n${script}\n`, { mode: 0o755 });
  const homeDir = join(temp.path, "home");
  const runner = new AgentDesktopRunner({ binaryPath: () => program, homeDir });
  return {
    runner,
    // Until the first call there is no log, which reads as no calls; the filter drops the empty
    // piece after the last newline.
    calls: async () => (await readFile(calls, "utf8").catch(() => "")).split("\n").filter(Boolean),
    isAtWork: () => processesFor(program).size > 0,
    [Symbol.asyncDispose]: () => temp[Symbol.asyncDispose](),
  };
}

/**
 * In the first case only the second line begins with "{" once trimmed, so it is the answer, and
 * exit code 3 doesn't matter because there was output. `cat` gets an empty stdin, prints nothing
 * and ends with code 0, which still counts as a failure.
 */
const answers: [script: string, outcome: unknown][] = [
  [`echo 'started {'; echo ' {"ok":true,"data":1}'; echo bye; exit 3`, 1],
  [`cat`, "AGENT_DESKTOP_EXIT: exited with code=0 signal=null"],
  [`echo '[1]'`, "AGENT_DESKTOP_BAD_JSON: failed to parse stdout ([1])"],
  [`echo '{"ok":false}'`, "COMMAND_FAILED: agent-desktop look failed"],
  [
    `echo '{"ok":false,"error":{"code":"STALE","message":"it moved","suggestion":"look again"}}'`,
    "STALE: it moved (look again)",
  ],
];
for (const [script, outcome] of answers) {
  test(`what the program answers with ${script}`, async () => {
    await using at = await runnerOf(script);
    const answered = at.runner.exec(["look"]).then(
      ({ data }) => data,
      ({ message }) => message,
    );
    assert.equal(await answered, outcome);
  });
}

const SESSIONS = `if [ "$1" = session ]; then echo '{"ok":true,"data":{"id":"d1"}}'; else`;

test("the commands of a chat share a session, and end with the chat", async () => {
  // Ignoring TERM leaves each look running until the runner's SIGKILL, which comes 1500 ms later.
  await using at = await runnerOf(`${SESSIONS} trap '' TERM; while :; do sleep 0.05; done; fi`);
  const { runner } = at;
  const sessionId = "chat/ä-1";
  const looks = [1, 2].map(() =>
    assert.rejects(runner.exec(["look"], { sessionId }), /AGENT_DESKTOP_EXIT.*SIGKILL/),
  );
  // One session start and two looks must be logged first, or closing could come before there is a
  // look to kill.
  await until(async () => (await at.calls()).length === 3);
  await runner.closeSession(sessionId);
  await Promise.all(looks);
  const [start, ...others] = await at.calls();
  // "/" and "ä" are dropped from the chat's id, which leaves "chat-1".
  assert.equal(start, "session start --no-trace --name tavren-chat-1");
  const look = "look --session d1";
  assert.deepEqual(others, [look, look, "session end --session d1"]);
  await until(() => !at.isAtWork());
});

test("a call that is stopped while its session starts runs nothing", async () => {
  await using at = await runnerOf(`sleep 0.5; ${SESSIONS} echo '{"ok":true}'; fi`);
  const stop = new AbortController();
  const options = { sessionId: "s1", signal: stop.signal };
  // Started without the signal, so stopping the click leaves the start running; the click waits
  // for the same promise and then finds itself stopped.
  const started = at.runner.ensureSession("s1");
  const click = assert.rejects(at.runner.exec(["click"], options), /^AgentDesktopError: ABORTED/);
  stop.abort();
  await Promise.all([click, started]);
  assert.equal((await at.calls()).length, 1);
});
