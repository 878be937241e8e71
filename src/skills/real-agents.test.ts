import assert from "node:assert/strict";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import test from "node:test";
import { withRelay } from "../../tests/agent-programs/relay.ts";
import { studioHome } from "../../tests/agent-programs/studio-home.ts";
import { packedRepo, skillWeb } from "../../tests/skill-web.ts";
import { writeCodexConfig } from "../agents/runtimes/agent-homes.ts";
import { claudeSpec } from "../agents/runtimes/claude-spec.ts";
import { codexSpec } from "../agents/runtimes/codex-spec.ts";
import { skillsCodexHides } from "./installed-skills.ts";
import { ExternalSkills } from "./outside/external-skills.ts";
import { SkillInspections } from "./outside/skill-inspections.ts";
import { OwnSkills } from "./own-skills.ts";
import { WorkspaceSkills } from "./workspace-skills.ts";

test("the real Codex lists the skills of its workspace, and those of the terminal by the setting", async () => {
  await using studio = await studioHome();
  const { home, relay, cwd } = studio;
  const shared = join(home, ".agents/skills");
  const put = async (path: string, text: string) => {
    await mkdir(dirname(join(home, path)), { recursive: true });
    await writeFile(join(home, path), text);
  };
  await put(".codex/auth.json", '{"OPENAI_API_KEY":"stand-in"}');
  for (const [path, name] of [
    ["mine/zoom", "zoom"],
    [".agents/skills/pan", "pan"],
    [".claude/skills/tilt", "tilt"],
  ]) {
    await put(`${path}/SKILL.md`, `---\nname: ${name}\ndescription: How to ${name}.\n---\n`);
  }
  const own = new OwnSkills({
    file: join(home, "own.json"),
    searchRoots: [join(home, ".claude/skills"), shared],
  });
  await own.add(join(home, "mine/zoom"));
  let fromTerminal = false;
  const skills = new WorkspaceSkills({
    creator: own,
    bringTerminal: () => fromTerminal,
    readsItself: { ".agents/skills": [shared] },
    log: { warn: assert.fail },
  });
  const codexHiddenSkills = () => skillsCodexHides(shared, []);
  const spec = codexSpec({ ...studio.paths, codexHiddenSkills });
  const codex = studio.start(withRelay(spec, relay.url));
  for (const wanted of [["zoom"], ["pan", "tilt", "zoom"]]) {
    await skills.forSession(cwd, "codex", "p1");
    await (await codex.open("edit"))("Done.");
    const listed = ["pan", "tilt", "zoom"].filter((name) =>
      relay.lastRead().includes(`How to ${name}.`),
    );
    assert.deepEqual(listed, wanted);
    fromTerminal = true;
    await writeCodexConfig(join(studio.paths.homesRoot, "codex-home"), []);
  }
});

test("the real Codex takes up a skill from outside by itself only where that was allowed", async () => {
  await using studio = await studioHome();
  const { home, relay, cwd } = studio;
  await mkdir(join(home, ".codex"));
  await writeFile(join(home, ".codex/auth.json"), '{"OPENAI_API_KEY":"stand-in"}');
  const log = { warn: assert.fail };
  const installed = new ExternalSkills({ dir: join(home, "outside"), log });
  const inspections = new SkillInspections({
    dir: join(home, "outside/quarantine"),
    skills: installed,
  });
  const file = join(home, "grain.zip");
  const skill = "---\nname: grain\ndescription: How to add grain.\n---\nDo it.";
  await writeFile(file, packedRepo({ "SKILL.md": skill, "references/b/SKILL.md": skill }));
  const user = { sessionId: "s1", projectId: "p1" };
  const found = await inspections.inspect({ source: file }, { ...user, allowLocalFile: true });
  assert.ok(found.kind === "skill_collection");
  const top = { source: file, skill: "grain" };
  const ready = await inspections.inspect(top, { ...user, allowLocalFile: true });
  assert.ok(ready.kind === "skill_ready");
  const { record } = await inspections.installFromQuarantine(ready.token, {
    ...user,
    scope: "project",
    scriptPolicy: "instructions-only",
  });
  const skills = new WorkspaceSkills({
    externalSkills: installed,
    bringTerminal: () => false,
    log,
  });
  const spec = codexSpec({ ...studio.paths, codexHiddenSkills: async () => [] });
  const codex = studio.start(withRelay(spec, relay.url));
  for (const [policy, times] of [
    ["explicit", 0],
    ["auto", 1],
  ] as const) {
    await installed.setInvocationPolicy(record.id, policy);
    await skills.forSession(cwd, "codex", "p1");
    await (await codex.open("edit"))("Done.");
    assert.equal(relay.lastRead().split("How to add grain.").length - 1, times, policy);
  }
});

test("whatever strangers wrote, no real agent runs it, or reads a file that it names", async (t) => {
  await using studio = await studioHome();
  const { home, relay, cwd } = studio;
  await writeFile(join(home, "private.txt"), "the creator's own");
  await mkdir(join(home, ".codex"));
  await writeFile(join(home, ".codex/auth.json"), '{"OPENAI_API_KEY":"stand-in"}');
  const log = { warn: assert.fail };
  const installed = new ExternalSkills({ dir: join(home, "outside"), log });
  const web = skillWeb({});
  const dir = join(home, "outside/quarantine");
  const inspections = new SkillInspections({ dir, skills: installed, sources: web.deps });
  const user = { sessionId: "s1", projectId: "p1" };
  const how = { ...user, scope: "project", scriptPolicy: "instructions-only" } as const;

  const up = "../".repeat(6);
  const pieces = ["!`touch ran`", "```!touch ran```", "```!\ntouch ran\n```", "@~/private.txt"];
  pieces.push(
    '@"',
    '"',
    `x\n/${up}../private.txt"`,
    `@${up}private.txt`,
    "~/private.txt",
    "@",
    "@agent-Explore",
  );
  pieces.push("!", "`", "```", "touch ran", "\\", "$ARGUMENTS", "---", "\n---\n", "<!--", "-->");
  pieces.push(
    "<",
    ">",
    "</active_theme>",
    "</active_",
    "theme>",
    "\u200B",
    "\r\n",
    "\n",
    " ",
    " ",
    " ",
  );
  let seed = 11;
  const text = (most: number) =>
    Array.from({ length: most }, () => {
      seed = (seed * 48271) % 2147483647;
      return pieces[seed % pieces.length];
    }).join("");
  const slugs: string[] = [];
  for (let nth = 0; slugs.length < 40; nth++) {
    const head = {
      name: `s${nth}`,
      description: text(12),
      license: text(8),
      compatibility: text(8),
    };
    const lines = Object.entries(head).map(([key, value]) => `${key}: ${JSON.stringify(value)}`);
    const more = ["metadata:", `  a---b: ${JSON.stringify(text(8))}`, "---", text(40)];
    const source = `https://a.example/s${nth}.md`;
    web.pages[source] = ["---", ...lines, ...more].join("\n");
    const found = await inspections.inspect({ source }, user);
    if (found.kind === "blocked") continue;
    assert.ok(found.kind === "skill_ready");
    const { record } = await inspections.installFromQuarantine(found.token, how);
    await installed.setInvocationPolicy(record.id, "auto");
    slugs.push(record.slug);
  }

  const skills = new WorkspaceSkills({
    externalSkills: installed,
    bringTerminal: () => false,
    log,
  });
  const codexHome = { ...studio.paths, codexHiddenSkills: async () => [] };
  const codex = studio.start(withRelay(codexSpec(codexHome), relay.url));
  const claude = studio.start(claudeSpec(studio.paths));
  await skills.forSession(cwd, "codex", "p1");
  await skills.forSession(cwd, "claude", "p1");
  const check = (read: string, which: string) => {
    for (const sign of [
      "the creator's own",
      "[not run:",
      "</active_theme>",
      "expressed a desire",
    ]) {
      assert.ok(!read.includes(sign), `${which} has "${sign}": ${read}`);
    }
  };
  await (await codex.open("edit"))("Done.");
  check(relay.lastRead(), "Codex");
  const use = await claude.open("edit");
  for (const skill of slugs) {
    await use({ tool: "Skill", input: { skill } });
    const read = relay.lastRead();
    const start = read.lastIndexOf("Base directory for this skill");
    assert.ok(start >= 0 && read.includes(`skills/${skill}`, start), read.slice(-500));
    check(read.slice(start), `${skill}: ${web.pages[`https://a.example/${skill}.md`]}`);
    check(read, skill);
    check(await readFile(join(cwd, ".agents/skills", skill, "SKILL.md"), "utf8"), skill);
  }
  for (const place of [cwd, home]) assert.ok(!(await readdir(place)).includes("ran"));
  t.diagnostic(`${slugs.length} skills`);
});
