/*
 * Runs the command as a real child process, with a shell script in place of Claude's program. The
 * script prints an address, writes down its own process id and sleeps, so the test can see what
 * reaches the terminal and whether the script outlives the command.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import test from "node:test";
import { isRunning, until } from "../../../tests/processes.ts";

const COMMAND = join(import.meta.dirname, "command.ts");

test("a sign-in from a terminal tells where to go on, and ends with its command", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-command-"));
  const [program, pidFile] = [join(temp.path, "claude"), join(temp.path, "pid")];
  const script = `#!/bin/sh\necho "visit https://sign-in.example/1"\necho $$ > ${pidFile}\nsleep 600\n`;
  await writeFile(program, script, { mode: 0o755 });
  const env = {
    ...process.env,
    HOME: temp.path,
    XDG_CONFIG_HOME: temp.path,
    TAVREN_CLAUDE_PATH: program,
  };
  const signIn = (way: string) =>
    spawn(process.execPath, [COMMAND, "sign-in", "claude", way], { env });

  assert.match(await text(signIn("by-post").stderr), /no way "by-post".*\n.*claude-ai-login: /);

  const waiting = signIn("claude-ai-login");
  let said = "";
  waiting.stdout.on("data", (words) => {
    said += words;
  });
  await until(() => said.includes("https://sign-in.example/1"));
  // A file that is missing or still empty reads as Number(""), which is 0, so the wait goes on
  // until the id is there.
  const pid = await until(async () => Number(await readFile(pidFile, "utf8").catch(() => "")));
  waiting.kill("SIGHUP");
  // Code 1 without a signal shows that the command caught the hang-up, gave up the sign-in and
  // ended by itself.
  assert.deepEqual(await once(waiting, "exit"), [1, null]);
  assert.ok(!isRunning(pid));
});
