import assert from "node:assert/strict";
import { chmod, mkdir, mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import test from "node:test";
import { AcpAdapter } from "./acp-adapter.ts";
import { baseEnv } from "./agent-env.ts";
import { claudeSpec } from "./claude-spec.ts";
import { antigravitySpec, geminiSpec, workbuddySpec } from "./native-agents.ts";
import type { AgentSpec } from "./records.ts";
import { compareRuntimeVersion, parseRuntimeVersion } from "./runtime-choice.ts";

const PROGRAMS = join(import.meta.dirname, "../../../tests/agent-programs");

/** A home folder where the stand-in programs are found first. */
async function creatorHome() {
  const temp = await mkdtempDisposable(join(tmpdir(), "tavren-specs-"));
  process.env.HOME = temp.path;
  const paths = {
    homesRoot: join(temp.path, "agents"),
    frontBin: PROGRAMS,
    codexAcpScript: "",
    claudeAcpScript: "",
  };
  // The dispose method lets a test write "await using", which removes the folder even when an
  // assertion fails.
  return { home: temp.path, paths, [Symbol.asyncDispose]: () => temp.remove() };
}

function adapterOf(spec: AgentSpec) {
  // Rejects, so a test that tried to start an agent would fail instead of launching one.
  const launcher = () => Promise.reject(new Error("no agent is started here"));
  return new AcpAdapter({ spec, launcher, clientInfo: { name: "test", version: "1" } });
}

async function program(path: string, script: string) {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, `#!/bin/sh\n${script}\n`);
  // Without the execute bit the script could not be run as a program.
  await chmod(path, 0o755);
}

test("an agent is installed by its vendor's script", async () => {
  await using creator = await creatorHome();
  const adapter = adapterOf(workbuddySpec(creator.paths, { searchPath: "" }));
  const { installed, installable, reason } = await adapter.detect();
  assert.deepEqual([installed, installable], [false, true]);
  assert.equal(reason, "The WorkBuddy CLI is not installed");

  process.env.STAND_IN_OFFLINE = "1";
  await assert.rejects(adapter.install(), { message: "curl: could not resolve host" });
  delete process.env.STAND_IN_OFFLINE;
  await adapter.install();
  assert.equal((await adapter.detect()).installed, true);

  // Without SystemRoot the command is expected to be the bare program name, also when the test
  // runs on Windows.
  delete process.env.SystemRoot;
  const onWindows = await workbuddySpec(creator.paths, { platform: "win32" }).install?.();
  assert.equal(onWindows?.command, "powershell.exe");
});

test("the creator signs in to Claude Code", async () => {
  await using creator = await creatorHome();
  process.env.TAVREN_CLAUDE_PATH = join(PROGRAMS, "claude");
  const adapter = adapterOf(claudeSpec(creator.paths));
  const { version, signedIn } = await adapter.detect();
  assert.deepEqual([version, signedIn], ["9.9.9 (stand-in) (override)", false]);

  const refused = { message: "the account has no credits" };
  // The failed method comes first, so the sign-in seen below is the work of the second one.
  await assert.rejects(adapter.authenticate("console-login"), refused);
  await adapter.authenticate("claude-ai-login");
  assert.equal((await adapter.detect()).signedIn, true);

  // An override that can't be run is reported with its cause; detection does not quietly turn to
  // another copy.
  process.env.TAVREN_CLAUDE_PATH = "/gone/claude";
  const gone = await adapter.detect();
  assert.match(gone.reason ?? "", /^Claude Code runtime \(override\) is not runnable: .*ENOENT/);
});

test("of several copies the newest that runs is taken", async () => {
  await using creator = await creatorHome();
  const searchPath = join(creator.home, "bin");
  const [found, installed] = [join(searchPath, "agy"), join(creator.home, ".local/bin/agy")];
  const spec = antigravitySpec(creator.paths, { home: creator.home, searchPath });
  // The async wrapper turns an error thrown directly by command() into a rejection, which
  // assert.rejects needs.
  await assert.rejects(async () => spec.command?.(), /The Antigravity CLI is not installed/);

  await program(found, "echo agy 1.4.0-beta.2");
  await program(installed, "echo agy 1.4.0");
  // Both copies run, and the release 1.4.0 beats 1.4.0-beta.2 although the beta lies on the search
  // path.
  assert.equal(await spec.command?.(), installed);
  await program(installed, "exit 1");
  // The newer copy now exits with 1, so the older one that still runs is taken.
  assert.equal(await spec.command?.(), found);
  await program(found, "exit 1");
  // When neither copy runs, a path is still given: the one on the search path.
  assert.equal(await spec.command?.(), found);

  const gemini = await geminiSpec(creator.paths).detect();
  assert.ok(process.platform === "darwin" || gemini.reason === "Gemini is not installed");
});

test("versions are compared as numbers, and a release is newer than what led to it", () => {
  // By text "1.10.0" would sort before "1.9.9"; as numbers 10 is more than 9. Two pre-releases of
  // one version count as equal, and text without a version is below 0.0.1.
  const pairs: [a: string, b: string, order: number][] = [
    ["1.10.0", "1.9.9", 1],
    ["codex-cli 1.4.0-beta.2", "1.4.0", -1],
    ["1.4.0-beta.2", "1.4.0-rc.1", 0],
    ["0.0.1", "unknown", 1],
    ["unknown", "dev", 0],
  ];
  for (const [a, b, order] of pairs) {
    // Only the sign is compared, as the size of the difference has no meaning here.
    const difference = compareRuntimeVersion(parseRuntimeVersion(a), parseRuntimeVersion(b));
    assert.equal(Math.sign(difference), order, `${a} and ${b}`);
  }
});

test("an agent sees nothing of what the studio was started with", () => {
  const node = { NODE_OPTIONS: "--no-warnings", NODE_COMPILE_CACHE: "/x", UV_THREADPOOL_SIZE: "9" };
  const studios = { TAVREN_ANYTHING: "1", ...node };
  // OWN is a variable of the creator's and must come through, unlike the studio's names set beside
  // it.
  Object.assign(process.env, studios, { OWN: "1" });
  const { PATH, OWN, DISABLE_TELEMETRY, ...env } = baseEnv("/bin");
  assert.deepEqual([PATH, OWN, DISABLE_TELEMETRY], ["/bin", "1", "1"]);
  // Compares names instead of values, so a studio variable that was passed on empty would be
  // noticed too.
  assert.deepEqual(
    Object.keys(env).filter((name) => name in studios),
    [],
  );
});
