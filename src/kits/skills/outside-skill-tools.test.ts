/*
 * Runs the outside skill tools from inspection to removal over a store in a temporary folder, with
 * a table of pages in place of the web. Each test gets its own set from `tools()` and goes through
 * `use`, which takes the steps in order: check, card, choice, call. The steps of the first test
 * build on each other, as the token, the id and the workspace path come from earlier answers, and
 * the page table is changed midway to give an update something to find.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { mkdir, mkdtempDisposable, readFile, rename, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { toolContext } from "../../../tests/kit-needs.ts";
import { packedRepo, skillWeb } from "../../../tests/skill-web.ts";
import { ExternalSkills } from "../../skills/outside/external-skills.ts";
import { SkillInspections } from "../../skills/outside/skill-inspections.ts";
import { WorkspaceSkills } from "../../skills/workspace-skills.ts";
import { externalSkillTools } from "./outside-skill-tools.ts";

const API = "https://api.github.com/repos/ann/looks";
const ZIP = "https://codeload.github.com/ann/looks/zip/refs/heads/main";
const repo = (text: string) =>
  packedRepo({ "SKILL.md": `---\nname: grain\ndescription: Adds grain.\n---\n${text}` });

/** The tools over a store of their own. `use` goes the way of a call, with what the creator chose. */
async function tools() {
  const temp = await mkdtempDisposable(join(tmpdir(), "outside-tools-"));
  const at = (...names: string[]) => join(temp.path, ...names);
  // The API answers 500 throughout, so inspection has to manage with the zip of `main` alone. A
  // test can change `web.pages` later to publish another text.
  const web = skillWeb({
    [ZIP]: repo("Softly."),
    [API]: { status: 500 },
    [`${API}/commits/main`]: { status: 500 },
  });
  const log = { warn: assert.fail };
  const installed = new ExternalSkills({ dir: at("store"), log });
  const inspections = new SkillInspections({
    quarantineDir: at("store", "quarantine"),
    skills: installed,
    sources: web.deps,
  });
  const workspaceSkills = new WorkspaceSkills({
    externalSkills: installed,
    bringTerminal: () => false,
    log,
  });
  const made = externalSkillTools({
    outsideSkills: { installed, inspections, workspaceSkills, search: web.deps },
    projectFolder: async () => at("project"),
  });
  const ctx = toolContext({ agentId: "codex", workspace: at("work") });
  for (const folder of ["work", "project"]) await mkdir(at(folder));
  const signal = new AbortController().signal;
  async function use(name: string, args: object, choose?: string) {
    const tool = made.find((one) => one.name === name);
    assert.ok(tool);
    await tool.check?.(args, ctx, signal);
    const card = await tool.confirmDetail?.(args, ctx, signal);
    const isAsked = card && !card.skipConfirm;
    // A card must come up exactly when the test names a choice. An update that finds nothing new
    // gives `skipConfirm`, so it counts as unasked.
    assert.equal(Boolean(isAsked), choose !== undefined);
    // Turning a card down ends here: `declined` cleans up and the tool itself isn't called.
    if (choose === "reject") return card?.declined?.();
    if (isAsked) assert.ok(card.options?.some(({ id }) => id === choose));
    const [part] = await tool.call(args, ctx, signal, choose);
    return JSON.parse(part?.type === "text" ? part.text : "");
  }
  return { use, at, web, [Symbol.asyncDispose]: () => temp[Symbol.asyncDispose]() };
}

test("an agent brings in a skill as the creator decides, and finds it at once", async () => {
  await using made = await tools();
  const { use, at, web } = made;
  // The plain folder name is taken beforehand, which is why the skill is expected in `ext-grain`
  // below.
  await mkdir(at("work/.agents/skills/grain"), { recursive: true });
  const inspected = async () =>
    (await use("inspect_external_skill", { source: "ann/looks" })).token;

  const declined = await inspected();
  await use("install_external_skill", { token: declined, scope: "app" }, "reject");
  // The rejection discarded what the token stood for, so the same token already fails in `check`,
  // before there is a card.
  await assert.rejects(use("install_external_skill", { token: declined }, "reject"), /no longer/);

  const token = await inspected();
  // The agent proposes `app` and the creator picks `project`; the creator's choice has to be the
  // one that counts.
  const asked = { token, scope: "app" };
  const got = await use("install_external_skill", asked, "allow:project:instructions-only");
  const { id, scope, workspacePath } = got.skill;
  assert.deepEqual([scope, workspacePath], ["project", ".agents/skills/ext-grain/SKILL.md"]);
  assert.match(got.playbook, /^<external_skill_data>\n.*Softly\./);
  assert.match(await readFile(at("work", workspacePath), "utf8"), /Softly\./);

  const manage = (action: string, choose?: string) =>
    use("manage_external_skills", { action, id }, choose);
  assert.equal((await manage("update")).upToDate, true);
  web.pages[ZIP] = repo("Hard.");
  // A rejected update must leave the installed text as it was, and the call after it has to stage
  // the update afresh.
  await manage("update", "reject");
  assert.match(await readFile(at("work", workspacePath), "utf8"), /Softly\./);
  const updated = await manage("update", "allow:project:instructions-only");
  assert.match(updated.playbook, /Hard\./);

  assert.equal((await manage("promote", "allow:app:keep")).scope, "app");
  // With its scope now `app`, the skill is turned away in `check`, so the choice passed here isn't
  // looked at.
  await assert.rejects(manage("promote", "allow:app:keep"), /already saved in the Tavren library/);

  const exported = await use("export_local_skill", { id });
  assert.equal(exported.savedPath, at("project/docs/grain.skill"));
  assert.equal((await readFile(exported.savedPath)).length, exported.bytes);
  // `projectFolder` goes on naming the moved folder, so the export has to notice that it's gone,
  // use the workspace and not create it again.
  await rename(at("project"), at("away")); // with its disk
  const { savedPath } = await use("export_local_skill", { id });
  assert.equal(savedPath, at("work/exports/grain.skill"));
  assert.equal(existsSync(at("project")), false);

  assert.equal((await manage("remove")).removed, true);
  await assert.rejects(readFile(at("work", workspacePath)), /ENOENT/);
  assert.deepEqual((await manage("list")).skills, []);
});

test("a link can't lead an export away, and a draft tells what it lacks", async () => {
  await using made = await tools();
  const { use, at } = made;
  const draft = { name: "cuts", description: "Short.", body: "Cut. See references/a.md." };
  const drafted = await use("draft_local_skill", draft);
  assert.equal(drafted.qualityChecks.warnings[0].code, "description_too_short");
  const installing = { token: drafted.token };
  const { skill } = await use("install_external_skill", installing, "allow:app:instructions-only");
  await mkdir(at("project/docs"), { recursive: true });
  await writeFile(at("mine"), "mine");
  // The export goes to `docs/cuts.skill`, and a write through this link would land in `mine`. The
  // unchanged file is checked as well as the error, since a refusal after writing would come too
  // late.
  await symlink(at("mine"), at("project/docs/cuts.skill"));
  await assert.rejects(use("export_local_skill", { id: skill.id }), /symbolic link target/);
  assert.equal(await readFile(at("mine"), "utf8"), "mine");
  assert.equal((await use("inspect_external_skill", {})).error, "invalid_input");
});
