/*
 * Takes a skill from the web through its whole life in the studio: found and inspected by an
 * agent, let in by the creator, updated, exported, removed, and loaded again from the archive. The
 * real Claude Code runs, but its model's answers are the steps queued in relay, and the skill's
 * hosts are answered by the test. What counts is the SKILL.md in the agent's workspace, which is
 * read after each change.
 */
import assert from "node:assert/strict";
import { globSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import test from "node:test";
import { studioHome } from "../tests/agent-programs/studio-home.ts";
import { hands, makeProject } from "../tests/hands.ts";
import { until } from "../tests/processes.ts";
import { publish } from "../tests/public-web.ts";
import { startSite } from "../tests/site/site.ts";
import { packedRepo } from "../tests/skill-web.ts";
import { Studio } from "../tests/studio.ts";

/**
 * Claude Code names a tool of an MCP server by the server and the tool, joined in this way.
 */
const tool = (name: string, input: object) => ({ tool: `mcp__tavren_desktop__${name}`, input });

/** The hosts of one repository, and the directory that lists its skill. Gives what changes it. */
function publishSkill() {
  let commit = 1;
  let text = "Add grain softly.";
  // A commit's hash has 40 characters: the first is forty 1s, and after one change forty 2s. This
  // holds up to commit 9.
  const sha = () => String(commit).repeat(40);
  publish("skills.sh", (_request, response) => {
    const skills = [{ source: "ann/looks", skillId: "grain", name: "Grain", installs: 7 }];
    response.end(JSON.stringify({ skills }));
  });
  publish("api.github.com", ({ url }, response) => {
    response.end(url?.includes("/commits/") ? sha() : '{"default_branch":"main"}');
  });
  publish("codeload.github.com", ({ url }, response) => {
    const skill = `---\nname: Grain\ndescription: Makes films look old.\nhooks: x\n---\n${text}`;
    const files = { "skills/grain/SKILL.md": skill, "skills/grain/scripts/a.sh": "echo a" };
    // Only the address that ends in the current commit gives status 200; an older hash gets 404.
    response.writeHead(url?.endsWith(sha()) ? 200 : 404).end(packedRepo(files));
  });
  return (next: string) => {
    // The commit moves along with the text, so the new text has a hash of its own and can be told
    // from the version that is installed.
    commit++;
    text = next;
  };
}

test("the real Claude Code finds a skill, and follows it as soon as the creator lets it in", async () => {
  await using agents = await studioHome();
  const { home, relay } = agents;
  const change = publishSkill();
  await using site = await startSite();
  await using studio = new Studio(join(home, ".config"), { TAVREN_SITE_URL: site.origin });
  const { type, click, press, shows } = hands(studio, ".agents");
  const page = hands(studio, ".outside-skills");
  await makeProject(studio, "Harbour");
  await studio.until("document.querySelector('.agents [value=claude]')");
  await type("agent", "claude");
  const say = async (message: string) => {
    await type("message", message);
    await click("[value=send]");
  };
  // Results may hold JSON within JSON, so escaped quotes are made plain before they are searched.
  const told = () => relay.toolResults.join().replaceAll('\\"', '"');

  relay.steps.push(
    tool("search_external_skills", { query: "grain" }),
    tool("inspect_external_skill", { source: "ann/looks@grain" }),
    "It adds grain. Shall I load it?",
  );
  await say("Find me a skill for grain.");
  await shows(".agent:last-child", "Shall I load it?");
  assert.match(told(), /"ref":\\*"ann\/looks@grain/);
  // The token is known only once the inspection has answered, which is why the installing step is
  // queued after this and not with the first ones.
  const [, token] = /"token\\*":\\*"([0-9a-f-]{36})/.exec(told()) ?? [];
  assert.ok(token, told());

  relay.steps.push(tool("install_external_skill", { token }), "Softly, then.");
  await say("Yes.");
  // The skill's head has a "hooks" entry, and the card must say that it was taken out, and show
  // the text, before the creator agrees.
  await shows(".card", "Taken out of its head: hooks.");
  await shows(".card", "Add grain softly.");
  await press("This project (instructions only)");
  await shows(".agent:last-child", "Softly, then.");
  assert.match(told(), /external_skill_data.*Add grain softly\./s);
  const placed = join(agents.userData, "agents/workspaces/*/*/.claude/skills/grain/SKILL.md");
  // With no such file the glob finds nothing, the reading fails, and the answer is an empty text.
  // That is how the test sees later that the skill is gone.
  const skill = async () => readFile(String(globSync(placed)[0]), "utf8").catch(() => "");
  assert.match(await skill(), /Add grain softly\./);

  await page.shows("li", "Grain");
  // Nothing has been published since, so this first update must find nothing. The next one comes
  // after a change.
  await page.press("Update");
  await page.shows("output", "There is no newer version.");
  change("Add much grain.");
  await page.press("Update");
  await page.shows(".skill-facts", "Add much grain.");
  await page.press("For this project");
  // The new text reaches the workspace only after the creator has agreed again.
  await until(async () => (await skill()).includes("Add much grain."));

  const file = join(home, "grain.skill");
  // The path is chosen once and serves twice: the skill is exported to it, and later opened from
  // it.
  studio.choose(file);
  await page.press("Export…");
  await page.shows("output", file);
  await page.press("Remove");
  await studio.run("document.querySelector('dialog [value=yes]').click()");
  await until(async () => (await skill()) === "");
  await page.press("Open an archive…");
  await page.shows(".skill-facts", "Add much grain.");
  await page.press("For this project");
  await until(async () => (await skill()).includes("Add much grain."));
});
