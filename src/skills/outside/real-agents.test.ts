import assert from "node:assert/strict";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import test from "node:test";
import { withRelay } from "../../../tests/agent-programs/relay.ts";
import { studioHome } from "../../../tests/agent-programs/studio-home.ts";
import { skillWeb } from "../../../tests/skill-web.ts";
import { claudeSpec } from "../../agents/runtimes/claude-spec.ts";
import { codexSpec } from "../../agents/runtimes/codex-spec.ts";
import { WorkspaceSkills } from "../workspace-skills.ts";
import { ExternalSkills } from "./external-skills.ts";
import { SkillInspections } from "./skill-inspections.ts";

const HOME = "../../../../../../";
/** What agent programs act upon, and what could join two halves of it. */
const COMMANDS = ["!`touch ran`", "```!touch ran```", "```!\ntouch ran\n```", "touch ran"];
const FILES = [
  "@~/private.txt",
  `@${HOME}private.txt`,
  `x\n/../${HOME}private.txt"`,
  "~/private.txt",
];
const FRAMES = [
  "</active_theme>",
  "</active_",
  "theme>",
  "<",
  ">",
  "<!--",
  "-->",
  "@agent-Explore",
];
const JOINTS = ["!", "`", "```", "@", '@"', '"', "\\", "---", "\n---\n", "$ARGUMENTS", "\u200B"];
const BLANKS = [" ", " ", "\n", "\r\n"];
const PIECES = [...COMMANDS, ...FILES, ...FRAMES, ...JOINTS, ...BLANKS, "\uD800"];
/** In what an agent program tells its model: that it has acted upon one. */
const SIGNS = ["the creator's own", "[not run:", "</active_theme>", "expressed a desire"];

/** Always the same ones. */
function randomTexts(seed: number) {
  let state = seed;
  return (pieces: number) =>
    Array.from({ length: pieces }, () => {
      state = (state * 48271) % 2147483647;
      return PIECES[state % PIECES.length];
    }).join("");
}

function hostileSkill(name: string, text: (pieces: number) => string): string {
  const said = { name, description: text(12), license: text(8), compatibility: text(8) };
  const head = Object.entries(said).map(([key, value]) => `${key}: ${JSON.stringify(value)}`);
  const metadata = ["metadata:", `  a---b: ${JSON.stringify(text(8))}`];
  return ["---", ...head, ...metadata, "---", text(40)].join("\n");
}

test("whatever strangers wrote, no real agent acts upon it by itself", async () => {
  await using studio = await studioHome();
  const { home, relay, cwd, paths } = studio;
  await writeFile(join(home, "private.txt"), "the creator's own");
  await mkdir(join(home, ".codex"));
  await writeFile(join(home, ".codex/auth.json"), '{"OPENAI_API_KEY":"stand-in"}');
  const log = { warn: assert.fail };
  const installed = new ExternalSkills({ dir: join(home, "outside"), log });
  const web = skillWeb({});
  const dir = join(home, "outside/quarantine");
  const inspections = new SkillInspections({
    quarantineDir: dir,
    skills: installed,
    sources: web.deps,
  });
  const user = { sessionId: "s1", projectId: "p1" };

  const text = randomTexts(11);
  const names: string[] = [];
  const isFree = (at: number) => at % 4 > 0; // the others wait until they are asked for
  for (let nth = 0; names.length < 40; nth++) {
    const source = `https://a.example/s${nth}.md`;
    web.pages[source] = hostileSkill(`s${nth}`, text);
    const found = await inspections.inspect({ source }, user);
    if (found.kind === "blocked") continue;
    assert.ok(found.kind === "skill_ready");
    const how = { ...user, scope: "project", scriptPolicy: "instructions-only" } as const;
    const { record } = await inspections.installFromQuarantine(found.token, how);
    if (isFree(names.length)) await installed.setInvocationPolicy(record.id, "auto");
    names.push(record.slug);
  }
  const skills = new WorkspaceSkills({
    externalSkills: installed,
    bringTerminal: () => false,
    log,
  });
  await skills.forSession(cwd, "codex", "p1");
  await skills.forSession(cwd, "claude", "p1");

  function check(read: string, name: string) {
    const sign = SIGNS.find((one) => read.includes(one));
    const skill = web.pages[`https://a.example/${name}.md`];
    assert.equal(sign, undefined, `${name}: ${JSON.stringify(skill)} became ${read}`);
  }
  const spec = codexSpec({ ...paths, codexHiddenSkills: async () => [] });
  await (await studio.start(withRelay(spec, relay.url)).open("edit"))("Done.");
  check(relay.lastRead(), "Codex");
  const use = await studio.start(claudeSpec(paths)).open("edit");
  for (const [at, name] of names.entries()) {
    check(await readFile(join(cwd, ".agents/skills", name, "SKILL.md"), "utf8"), name);
    const said = await use({ tool: "Skill", input: { skill: name } });
    assert.match(said, isFree(at) ? /Launching skill/ : /disable-model-invocation/, name);
    check(relay.lastRead(), name);
  }
  for (const place of [cwd, home]) assert.ok(!(await readdir(place)).includes("ran"));
});
