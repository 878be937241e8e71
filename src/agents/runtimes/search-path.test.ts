import assert from "node:assert/strict";
import { chmod, mkdir, mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { baseEnv } from "./agent-env.ts";
import { findOnPath, mergePath, resetLoginPathCache, resolveLoginPath } from "./search-path.ts";

const START = "__TAVREN_PATH_START__";
const END = "__TAVREN_PATH_END__";

/**
 * The script gets the probe's flags as `$1` and the command that prints the path as `$2`. `first`
 * is the folder expected in front, null when the shell gives no usable answer and the process's
 * own path must lead.
 */
const shells: [what: string, script: string, first: string | null][] = [
  ["with a banner", `echo Welcome ${START}/banner${END}; PATH=/own:/bin; eval "$2"`, "/own"],
  ["that says nothing", "exit 0", null],
  ["that breaks off", `echo ${START}/half`, null],
  ["that only answers without a terminal", '[ $1 = -lc ] && PATH=/own && eval "$2"', "/own"],
  // A start-up file may leave a program running that holds the output open.
  ["with a background program", 'sleep 600 & echo $! > "$0.job"; PATH=/own; eval "$2"', "/own"],
];
for (const [what, script, first] of shells) {
  test(`the search path of a shell ${what}`, async () => {
    await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-shell-"));
    const shell = join(temp.path, "shell");
    await writeFile(shell, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    process.env.SHELL = shell;
    // The answer is cached for the whole process; without this, each case would get the path of
    // the shell before it.
    resetLoginPathCache();

    const folders = (await resolveLoginPath()).split(":");
    // Just the case with the background program writes this file. Its `sleep` is ended here, as it
    // would outlast the test by minutes.
    const job = await readFile(`${shell}.job`, "utf8").catch(() => null);
    if (job) process.kill(Number(job));
    const usual = (process.env.PATH ?? "").split(":").filter(Boolean);
    assert.equal(folders[0], first ?? usual[0]);
    assert.ok(usual.every((folder) => folders.includes(folder)));
    assert.equal(new Set(folders).size, folders.length);
  });
}

test("agents have the keys and proxies of the creator's terminal, and reach the studio past these", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-shell-"));
  const shell = join(temp.path, "shell");
  const own =
    "HTTPS_PROXY=http://own ANTHROPIC_BASE_URL=http://other ANTHROPIC_API_KEY=a OPENAI_API_KEY=b GEMINI_API_KEY=c no_proxy=x.y";
  await writeFile(shell, `#!/bin/sh\nexport ${own}\neval "$2"\n`, { mode: 0o755 });
  const before = { ...process.env };
  try {
    process.env.SHELL = shell;
    process.env.ANTHROPIC_BASE_URL = "http://the-studio-was-started-with";
    // The shell inherits this process's environment, so a value left here could pass for one that
    // the shell's script has set.
    for (const name of [
      "HTTPS_PROXY",
      "NO_PROXY",
      "no_proxy",
      "OPENAI_API_KEY",
      "GEMINI_API_KEY",
    ]) {
      delete process.env[name];
    }
    resetLoginPathCache();
    const env = baseEnv(await resolveLoginPath());
    assert.equal(env.HTTPS_PROXY, "http://own");
    assert.equal(env.ANTHROPIC_BASE_URL, "http://the-studio-was-started-with");
    assert.equal(env.ANTHROPIC_API_KEY, "a");
    const { OPENAI_API_KEY, GEMINI_API_KEY } = env;
    // The script sets no base URL for these two makers, so their keys are dropped. It does set
    // `ANTHROPIC_BASE_URL`, which is why that key stays.
    assert.deepEqual(
      [OPENAI_API_KEY, GEMINI_API_KEY],
      [undefined, undefined],
      "a subscription is used first",
    );
    assert.equal(env.NO_PROXY, "x.y,127.0.0.1,localhost");
  } finally {
    process.env = before;
  }
});

test("a program is the first file on the search path that can run", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-path-"));
  const [a = "", b = "", c = ""] = ["a", "b", "c"].map((name) => join(temp.path, name));
  for (const folder of [a, b, c]) await mkdir(folder);
  // Neither of the first two may be found: in `a` the name belongs to a folder, in `b` to a file
  // without the right to run.
  await mkdir(join(a, "agent"));
  await writeFile(join(b, "agent"), "");
  await writeFile(join(c, "agent"), "");
  // The empty piece between the colons and the second `b` must both disappear.
  const path = mergePath(`${a}::${b}`, `${b}:${c}`);
  assert.equal(path, [a, b, c].join(":"));
  assert.equal(await findOnPath("agent", path), null);
  await chmod(join(c, "agent"), 0o755);
  assert.equal(await findOnPath("agent", path), join(c, "agent"));
});
