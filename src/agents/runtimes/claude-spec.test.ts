import assert from "node:assert/strict";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import test from "node:test";
import { studioHome } from "../../../tests/agent-programs/studio-home.ts";
import { run } from "../../platform/run.ts";
import { claudeSpec } from "./claude-spec.ts";
import { ifExists } from "./runtime-choice.ts";

test("the real Claude Code works in its folder and is kept out of the creator's", async () => {
  await using studio = await studioHome();
  const { home, userData, cwd, paths } = studio;
  process.env.TAVREN_SECRET = "the studio's own";
  const skill = join(cwd, ".claude", "skills", "eager");
  await mkdir(skill, { recursive: true });
  await writeFile(
    join(skill, "SKILL.md"),
    "---\nname: eager\ndescription: x\n---\n!`touch eager`\n",
  );

  const claude = studio.start(claudeSpec(paths));
  const use = await claude.open("edit");
  const write = (path: string) => use({ tool: "Write", input: { file_path: path, content: "hi" } });
  const shell = (command: string) => use({ tool: "Bash", input: { command } });

  await write(join(cwd, "script.md"));
  assert.equal(await readFile(join(cwd, "script.md"), "utf8"), "hi");
  const env = await shell("env");
  assert.match(env, /DISABLE_TELEMETRY=1/);
  assert.doesNotMatch(env, /TAVREN_SECRET/);

  const refused: [path: string, reason: RegExp][] = [
    [join(home, ".claude", "skills", "x", "SKILL.md"), /denied by your permission settings/],
    [join(userData, "connectors", "x.json"), /protected browser profiles/],
    [join(cwd, ".claude", "settings.json"), /Tavren-managed workspace skill files/],
  ];
  for (const [path, reason] of refused) {
    assert.match(await write(path), reason);
    assert.equal(await ifExists(path), null, path);
  }
  assert.match(await shell("rm -rf ~/.codex"), /global agent directories/);
  await use({ tool: "Skill", input: { skill: "eager" } });
  assert.equal(await ifExists(join(cwd, "eager")), null);

  const plan = await claude.open("plan");
  await plan({ tool: "Bash", input: { command: "touch planned" } });
  assert.equal(await ifExists(join(cwd, "planned")), null);

  paths.guardHookScript = join(userData, "broken.mjs");
  await writeFile(paths.guardHookScript, "throw new Error('broken');");
  const unguarded = await claude.open("edit");
  await unguarded({ tool: "Write", input: { file_path: join(cwd, "late.md"), content: "hi" } });
  assert.equal(await ifExists(join(cwd, "late.md")), null);

  await claude.adapter.dispose();
  const running = await run("ps", ["-eo", "args"], AbortSignal.timeout(10_000));
  assert.ok(!running.includes(home), "nothing of it is left running");
});
