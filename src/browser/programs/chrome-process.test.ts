import assert from "node:assert/strict";
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import test from "node:test";
import { collectProcessTreePids } from "./chrome-process.ts";

test("who looks after a browser's processes on Windows doesn't start a PowerShell each time", async (t) => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-processes-"));
  const asked = join(temp.path, "asked");
  const { pid, env } = process;
  const rows = [
    { ProcessId: 7, ParentProcessId: pid },
    { ProcessId: 8, ParentProcessId: 7 },
    { ProcessId: 9, ParentProcessId: 1 },
  ];
  const program = `#!/bin/sh\necho "$3" >> '${asked}'\necho '${JSON.stringify(rows)}'\n`;
  await writeFile(join(temp.path, "powershell.exe"), program, { mode: 0o755 });
  const [platform, path] = [process.platform, env.PATH];
  t.after(() => {
    Object.defineProperty(process, "platform", { value: platform });
    env.PATH = path;
  });
  env.PATH = [temp.path, path].join(delimiter);
  Object.defineProperty(process, "platform", { value: "win32" });
  for (let look = 0; look < 3; look++) {
    assert.deepEqual(await collectProcessTreePids(pid), new Set([pid, 7, 8]));
  }
  assert.equal(await readFile(asked, "utf8"), "-Command\n");
});
