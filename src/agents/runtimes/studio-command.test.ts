/*
 * Installs one small command under a folder whose name holds a quote, a percent sign, a dollar
 * sign and spaces. The shell launcher is really run, while the Windows batch files are only read,
 * which works elsewhere because the platform is passed in. The steps share one set of settings, so
 * the second install finds what the first one wrote.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, readFile, stat, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { run } from "../../platform/run.ts";
import { installStudioCommand } from "./studio-command.ts";

test("a command is there with its arguments, wherever the studio's folders lie", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-command-"));
  const home = join(temp.path, "it's 100% $HOME");
  await mkdir(home);
  const node = join(home, "node");
  await symlink(process.execPath, node);
  const source = join(home, "source.ts");
  await writeFile(source, "const said: string[] = process.argv.slice(2);\nconsole.log(...said);");
  const command = {
    name: "say",
    source,
    script: join(home, "tools", "say.mjs"),
    bin: join(home, "tools", "bin"),
    node,
  };

  const bin = await installStudioCommand({ ...command, platform: "linux" });
  const launcher = join(bin, "say");
  const said = await run(launcher, ["a b", "$c", "'d'"], AbortSignal.timeout(30_000));
  assert.equal(said.toString(), "a b $c 'd'\n");

  const { ino } = await stat(launcher);
  await installStudioCommand({ ...command, platform: "linux" });
  assert.equal((await stat(launcher)).ino, ino); // what is as it should be is left alone

  // A single % would begin a variable in a batch file, so 100% must come out as 100%%, while the
  // last %* stays as it is to pass the arguments on.
  await installStudioCommand({ ...command, node: "C:\\100%\\node.exe", platform: "win32" });
  const batch = await readFile(join(bin, "say.cmd"), "utf8");
  assert.ok(batch.startsWith('@"C:\\100%%\\node.exe" "') && batch.endsWith('say.mjs" %*\r\n'));

  // With letters beyond ASCII in the path, the batch file must name both files from its own
  // folder, here one level up from bin.
  const user = join(home, "김민수");
  const own = {
    node: join(user, "node.exe"),
    script: join(user, "say.mjs"),
    bin: join(user, "bin"),
  };
  await installStudioCommand({ ...command, ...own, platform: "win32" });
  const plain = '@"%~dp0..\\node.exe" "%~dp0..\\say.mjs" %*\r\n';
  assert.equal(await readFile(join(own.bin, "say.cmd"), "utf8"), plain);
  const forGitsShell = `#!/bin/sh\nexec '${own.node.replace("'", "'\\''")}' `;
  assert.ok((await readFile(join(own.bin, "say"), "utf8")).startsWith(forGitsShell));
});
