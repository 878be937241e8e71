/*
 * Checks how browsers are ended and their processes listed on Windows, without needing Windows.
 * Shell scripts take the place of its programs and answer as these would, while the processes that
 * get ended are real.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { otherSystem } from "../../../tests/other-system.ts";
import { collectProcessTreePids, gracefullyTerminateChrome } from "./chrome-process.ts";

/** Has one of its programs answer as Windows' own does. */
async function onWindows(folder: string, program: string, script: string) {
  await writeFile(join(folder, program), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return otherSystem("win32", folder);
}

test("a browser on Windows ends in order, and so keeps a sign-in of just now", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-processes-"));
  // The empty line is printed once the trap is set. A signal sent before that would end the shell
  // without code 7.
  const script = "trap 'exit 7' TERM; echo; while :; do sleep 0.05; done";
  const browser = spawn("sh", ["-c", script]);
  await once(browser.stdout, "data");
  // Without force it leaves a tree alone in which a program has no window.
  const answers = 'case "$*" in /F*) kill -9 "$3";; */T*) exit 1;; *) kill "$2";; esac';
  using _ = await onWindows(temp.path, "taskkill", answers);
  await gracefullyTerminateChrome(browser);
  // Only the trap exits with 7. Had it been killed by force, `exitCode` would be null.
  assert.equal(browser.exitCode, 7);
});

test("who looks after a browser's processes on Windows doesn't start a PowerShell each time", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-processes-"));
  const asked = join(temp.path, "asked");
  const { pid } = process;
  // 7 was started by this process and 8 by 7, so both belong to the tree. 9 has another parent and
  // must stay out.
  const rows = [
    { ProcessId: 7, ParentProcessId: pid },
    { ProcessId: 8, ParentProcessId: 7 },
    { ProcessId: 9, ParentProcessId: 1 },
  ];
  // Each start adds its third argument to the file, which is "-Command". A single line at the end
  // thus proves that three looks shared one list.
  const answers = `echo "$3" >> '${asked}'\necho '${JSON.stringify(rows)}'`;
  using _ = await onWindows(temp.path, "powershell.exe", answers);
  for (let look = 0; look < 3; look++) {
    assert.deepEqual(await collectProcessTreePids(pid), new Set([pid, 7, 8]));
  }
  assert.equal(await readFile(asked, "utf8"), "-Command\n");
});
