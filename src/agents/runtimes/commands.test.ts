/*
 * Checks how programs are quoted, asked for their version and run for a sign-in or an install.
 * Apart from the Windows quoting, which is only compared as text, the tests run real shell
 * scripts. Those scripts leave traces in temporary files, a line for each run or a process id,
 * which show how often a program ran and whether it is gone.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { isRunning, until } from "../../../tests/processes.ts";
import { probeVersion, resolveSpawnCommand, runLoginCommand } from "./commands.ts";

const tempFolder = () => mkdtempDisposable(join(tmpdir(), "tavren-commands-"));
const env = { PATH: process.env.PATH ?? "" };
/**
 * Long enough that a slow computer doesn't fail a test. The cases about running out of time set
 * 100 ms instead.
 */
const PATIENCE_MS = 60_000;
const shell = (script: string) => ({ command: "/bin/sh", args: ["-c", script], env });

test("a command script of Windows gets its arguments as they are", () => {
  const args = ["plain", 'say "hi" & C:\\'];
  const given = resolveSpawnCommand("C:\\my tools\\agent.CMD", args, { COMSPEC: "cmd" }, "win32");
  const program = "C:\\my^ tools\\agent.CMD";
  const plain = '^^^"plain^^^"';
  // The inner quotes become \" and the last backslash is doubled, since a quote follows it. Then
  // carets are added twice: a quote turns into ^" and that into ^^^". The program's name above
  // gets them once.
  const quoted = '^^^"say^^^ \\^^^"hi\\^^^"^^^ ^^^&^^^ C:\\\\^^^"';
  assert.deepEqual(given, {
    file: "cmd",
    args: ["/d", "/s", "/c", `"${program} ${plain} ${quoted}"`],
    windowsVerbatimArguments: true,
  });
  const direct = { file: "agent.cmd", args, windowsVerbatimArguments: false };
  assert.deepEqual(resolveSpawnCommand("agent.cmd", args, {}, "linux"), direct);
});

test("a program is asked for its version until it tells, and again when it changes", async () => {
  await using temp = await tempFolder();
  const [program, asked] = [join(temp.path, "agent"), join(temp.path, "asked")];
  const replace = (script: string) =>
    writeFile(program, `#!/bin/sh\necho x >> ${asked}\n${script}\n`, { mode: 0o755 });

  // Leaving the arguments undefined makes probeVersion use its default, --version.
  const ask = () => probeVersion(program, undefined, env, PATIENCE_MS);
  // The first line looks like part of a stack trace and is skipped, so the second one becomes the
  // error.
  await replace("echo '    at Object.main' >&2; echo 'no licence' >&2; exit 1");
  const refused = { ok: false, error: "no licence" };
  assert.deepEqual(await ask(), refused);
  assert.deepEqual(await ask(), refused);
  await replace("echo; echo 1.2.3");
  const known = { ok: true, version: "1.2.3" };
  // Two questions at once share one run, because the probe is stored before its answer is there.
  assert.deepEqual(await Promise.all([ask(), ask()]), [known, known]);
  assert.deepEqual(await ask(), known);
  // The new script has another size, so the file's signature changes and the stored answer no
  // longer counts.
  await replace("echo 1.2.10");
  assert.deepEqual(await ask(), { ok: true, version: "1.2.10" });
  // Four runs: two refusals, which aren't kept, one for the three questions about 1.2.3, and one
  // after the change.
  assert.equal(await readFile(asked, "utf8"), "x\n".repeat(4));

  await replace("sleep 600");
  const late = { ok: false, error: `${program} did not answer in time` };
  assert.deepEqual(await probeVersion(program, [], env, 100), late);
});

/**
 * Without output the message comes from the exit code, otherwise from the last line that isn't
 * blank.
 */
const failures: [script: string, message: string, timeoutMs?: number][] = [
  ["exit 3", "sign-in exited with code 3"],
  ["kill -9 $$", "sign-in exited with code signal"],
  ["echo Opening; echo 'Error: denied' >&2; echo; exit 1", "Error: denied"],
  ["sleep 600", "sign-in was not completed in time", 100],
];
for (const [script, message, timeoutMs = PATIENCE_MS] of failures) {
  test(`a sign-in that fails with '${message}'`, async () => {
    await assert.rejects(runLoginCommand(shell(script), { timeoutMs }), { message });
  });
}

test("a cancelled install stops with all it started", async () => {
  await using temp = await tempFolder();
  const file = join(temp.path, "pid");
  const controller = new AbortController();
  const options = { what: "the install", signal: controller.signal };
  const cancelled = { name: "AbortError", message: "the install was cancelled" };

  // The shell starts sleep in the background and writes down its id, so the test looks at a
  // grandchild and not at the shell.
  const install = runLoginCommand(shell(`sleep 600 & echo $! > ${file}; wait`), options);
  const pid = await until(async () => Number(await readFile(file, "utf8").catch(() => "")));
  controller.abort();
  await assert.rejects(install, cancelled);
  assert.ok(!isRunning(pid));
  // The signal is aborted already, so nothing may start: the file keeps the old id.
  await assert.rejects(runLoginCommand(shell(`echo again > ${file}`), options), cancelled);
  assert.equal(Number(await readFile(file, "utf8")), pid);
});
