/*
 * Starts Codex through a relay and checks which skills reach it, by looking for their descriptions
 * in what the relay last read. Each test lays skills out under the home that it was given, lets
 * WorkspaceSkills.forSession prepare the workspace, then opens Codex and sends one prompt. That
 * order matters: a later assertion looks at the latest request alone. Both tests loop over two
 * rounds with the same objects and change one setting between them.
 */
import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import test from "node:test";
import { withRelay } from "../../tests/agent-programs/relay.ts";
import { studioHome } from "../../tests/agent-programs/studio-home.ts";
import { packedRepo } from "../../tests/skill-web.ts";
import { writeCodexConfig } from "../agents/runtimes/agent-homes.ts";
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
  // The folder mine/zoom lies outside both search roots, so list() knows of it only because add()
  // writes its path to own.json.
  await own.add(join(home, "mine/zoom"));
  let fromTerminal = false;
  const skills = new WorkspaceSkills({
    creator: own,
    // A function, so that turning fromTerminal on in the loop reaches this same WorkspaceSkills.
    bringTerminal: () => fromTerminal,
    readsItself: { ".agents/skills": [shared] },
    log: { warn: assert.fail },
  });
  const codexHiddenSkills = () => skillsCodexHides(shared, []);
  const spec = codexSpec({ ...studio.paths, codexHiddenSkills });
  const codex = studio.start(withRelay(spec, relay.url));
  // The setting is off in the first round, which expects the added zoom alone; it is on in the
  // second, which also expects pan and tilt from the agents' folders.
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
    quarantineDir: join(home, "outside/quarantine"),
    skills: installed,
  });
  const file = join(home, "grain.zip");
  const skill = "---\nname: grain\ndescription: How to add grain.\n---\nDo it.";
  // The same skill lies at the root and under references/b, so an inspection that names none is
  // expected to find a collection.
  await writeFile(file, packedRepo({ "SKILL.md": skill, "references/b/SKILL.md": skill }));
  const user = { sessionId: "s1", projectId: "p1" };
  const found = await inspections.inspect({ source: file }, { ...user, allowLocalFile: true });
  assert.ok(found.kind === "skill_collection");
  const top = { source: file, skill: "grain" };
  const ready = await inspections.inspect(top, { ...user, allowLocalFile: true });
  assert.ok(ready.kind === "skill_ready");
  // The token comes from the inspection that named the skill; the record's id is needed below to
  // change the policy.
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
    // Text that holds the description once splits into two pieces, and 2 - 1 = 1. An exact count
    // would also catch the copy under references/b being listed beside the first.
    assert.equal(relay.lastRead().split("How to add grain.").length - 1, times, policy);
  }
});
