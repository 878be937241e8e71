/*
 * Prepares agent homes in temporary folders and reads back what lands on disk: the configuration,
 * the file modes and the sign-in. The sign-in is covered as a link, as a copy kept in step on
 * Windows, and as a file of the home's own. The last test checks the rules and settings made for
 * Claude Code.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, readFile, readlink, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { otherSystem } from "../../../tests/other-system.ts";
import { until } from "../../../tests/processes.ts";
import { linkIfPresent, prepareClaudeConfigDir, prepareCodexHome } from "./agent-homes.ts";
import { claudePermissionDenyRules, claudeSessionMeta } from "./claude-options.ts";

test("Codex gets a home of its own with the creator's sign-in", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-homes-"));
  const userHome = join(temp.path, "creator");
  const dir = join(temp.path, "agents", "codex-home");
  await mkdir(userHome);
  const prepare = (hiddenSkills: string[] = []) =>
    prepareCodexHome({ dir, userHome, hiddenSkills });

  await prepare();
  const plain = [
    "# Managed by Tavren Desktop: rewritten on every start.",
    "[features]",
    "plugins = false",
    "apps = false",
    "",
    "[skills.bundled]",
    "enabled = false\n",
  ].join("\n");
  const config = () => readFile(join(dir, "config.toml"), "utf8");
  // Only the beginning is compared, because the section of the studio's own tool server follows.
  assert.ok((await config()).startsWith(plain));
  assert.equal((await stat(dir)).mode & 0o777, 0o700);
  // The creator has not signed in yet, so no link may be left that leads nowhere.
  await assert.rejects(readlink(join(dir, "auth.json")), { code: "ENOENT" });

  const signIn = join(userHome, "auth.json");
  await writeFile(signIn, "creator");
  // Two starts at once may both find no link. The one whose symlink fails falls back to a copy,
  // which must give way to the existing link and not write through it into the creator's file.
  await Promise.all([prepare(['C:\\a "b"\\SKILL.md']), prepare(['C:\\a "b"\\SKILL.md'])]);
  // The path is written as a quoted string: each backslash is doubled and each quote escaped.
  const hidden = '\n[[skills.config]]\npath = "C:\\\\a \\"b\\"\\\\SKILL.md"\nenabled = false\n';
  assert.ok((await config()).startsWith(plain + hidden));
  assert.equal(await readlink(join(dir, "auth.json")), signIn);
  assert.equal(await readFile(signIn, "utf8"), "creator");
});

test("on Windows, without links, both Codexes have the sign-in that was renewed last", async () => {
  using _ = otherSystem("win32");
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-homes-"));
  const [userHome, dir] = [join(temp.path, "creator"), join(temp.path, "codex-home")];
  const [creators, own] = [userHome, dir].map((home) => join(home, "auth.json")) as [
    string,
    string,
  ];
  // Both users get the same account_id, so only the "sub" inside the token tells ann from ben. The
  // day sets which sign-in counts as the newer one.
  const signIn = (user: string, day: number) => {
    const id_token = `x.${Buffer.from(JSON.stringify({ sub: user })).toString("base64url")}.x`;
    const tokens = { account_id: "their team's", id_token };
    return JSON.stringify({ tokens, last_refresh: `2027-01-0${day}T10:00:00Z` });
  };
  const both = () => Promise.all([creators, own].map((file) => readFile(file, "utf8")));
  await mkdir(userHome);
  await mkdir(dir);
  await writeFile(creators, signIn("ann", 2));
  // A regular file in the home is not replaced by a link, so the two copies go on to be compared.
  await writeFile(own, signIn("ann", 1));
  await prepareCodexHome({ dir, userHome, hiddenSkills: [] });
  // Both are ann's, and day 2 is later than day 1: the creator's text replaces the studio's.
  assert.deepEqual(await both(), [signIn("ann", 2), signIn("ann", 2)]);

  await writeFile(own, signIn("ann", 3)); // the studio's Codex renews it as it works
  // No further prepare is called here. The watch set up by the first one looks once a second and
  // carries day 3 back to the creator.
  await until(async () => (await readFile(creators, "utf8")) === signIn("ann", 3));
  await writeFile(creators, signIn("ben", 4));
  await prepareCodexHome({ dir, userHome, hiddenSkills: [] });
  // Day 4 is later than day 3, but ben is not ann: different accounts are left as they are,
  // whichever is newer.
  assert.deepEqual(await both(), [signIn("ben", 4), signIn("ann", 3)]);
});

test("a sign-in of the home's own is never replaced", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-homes-"));
  const [source, own] = [join(temp.path, "creator.json"), join(temp.path, "own.json")];
  await writeFile(source, "creator");
  await writeFile(own, "own");
  // Something other than a link at the target makes the function return before it removes or
  // writes anything.
  await linkIfPresent(source, own);
  assert.equal(await readFile(own, "utf8"), "own");
});

test("Claude Code is told what it must not write, also of folders with odd names", async () => {
  const rules = claudePermissionDenyRules("/home/ann/a (b)*");
  assert.equal(rules.length, 48);
  assert.ok(rules.includes("Write(~/.claude/**)"));
  // Brackets around the parentheses and the star make them match literally, not as part of the
  // pattern. An absolute path starts with two slashes, a workspace-relative one with a single
  // slash.
  assert.ok(rules.includes("Edit(//home/ann/a [(]b[)][*]/.claude/skills/**)"));
  assert.ok(rules.includes("NotebookEdit(/.tavren-skills.json)"));
  const onWindows = claudePermissionDenyRules("C:\\Users\\ann\\ws\\");
  // The drive "C:\" becomes "//c/", and the trailing backslash leaves no empty segment behind.
  assert.ok(onWindows.includes("Write(//c/Users/ann/ws/.tavren-skills.json)"));

  const { claudeCode } = await claudeSessionMeta("/gone/ws", { availableModels: ["m1"] });
  const { settings } = claudeCode.options;
  assert.deepEqual(settings.claudeMdExcludes, ["!/gone/ws/**"]);
  assert.ok(!("hooks" in settings) && !("env" in settings));

  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-homes-"));
  // The models are merged over the managed settings only when the list has an entry.
  const dir = await prepareClaudeConfigDir({ dir: temp.path, availableModels: ["m1"] });
  const managed = JSON.parse(await readFile(join(dir, "settings.json"), "utf8"));
  assert.deepEqual(managed.permissions.deny, []);
  assert.deepEqual(managed.availableModels, ["m1"]);
});
