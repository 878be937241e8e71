/*
 * Drives a whole studio through its skills and agents corners, against a test site and a relay
 * that plays prepared answers. The test is one long story: skills are added, used in a message,
 * kept, forgotten, changed on the site and at last read while the site fails. Each part starts
 * from the skills that the part before has left, so the order matters. What the agent was told is
 * read from the relay, and what it was given from the SKILL.md files in its workspace.
 */
import "../tests/own-home.ts";
import assert from "node:assert/strict";
import { globSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import test from "node:test";
import { studioHome } from "../tests/agent-programs/studio-home.ts";
import { hands, makeProject } from "../tests/hands.ts";
import { until } from "../tests/processes.ts";
import { startSite } from "../tests/site/site.ts";
import { offerSkills, sampleSkills, skillPackage } from "../tests/site/skills.ts";
import { Studio } from "../tests/studio.ts";

test("an agent works by the theme and the skill that the creator picks for a message", async () => {
  await using agents = await studioHome();
  const { home, relay } = agents;
  await using site = await startSite();
  const shelf = await sampleSkills();
  offerSkills(site, shelf);
  await using studio = new Studio(join(home, ".config"), { TAVREN_SITE_URL: site.origin });
  const page = hands(studio, ".skills");
  const { type, click, shows } = hands(studio, ".agents");
  await makeProject(studio, "Harbour");
  await studio.run("fetch('/auth/sign-in').then((answer) => answer.text())");

  // Two skills in two places: zoom is added by hand as a folder, while tilt lies where the
  // terminal's agents keep theirs and must stay away until the checkbox is ticked.
  for (const [path, description] of [
    ["zoom", "Comes closer."],
    [".claude/skills/tilt", "Looks up."],
  ]) {
    await mkdir(join(home, String(path)), { recursive: true });
    await writeFile(join(home, `${path}/SKILL.md`), `---\ndescription: ${description}\n---\nGo.`);
  }
  studio.choose(join(home, "zoom"));
  await page.click("[value=add]");
  await page.shows("output", "Agents have zoom");

  await studio.until("document.querySelector('.agents [value=claude]')");
  await type("agent", "claude");
  await click(".picks summary");
  // A select takes no value that it has no option for, so both options must have arrived before
  // they are picked.
  const has = (name: string, value: string) =>
    studio.until(`document.querySelector('.agents [name=${name}] [value="${value}"]')`);
  await has("theme", "creative-style-noir");
  await has("skill", "zoom");
  await type("theme", "creative-style-noir");
  await type("colours", "#101010 #FF0044");
  await type("skill", "zoom");
  const reading = { tool: "mcp__tavren_desktop__read_skill", input: { id: "directing" } };
  // The relay plays these in turn, first a tool call and then the closing words, so they are
  // queued before the message is sent.
  relay.steps.push(reading, "Dark it is.");
  await type("message", "Make it.");
  await click("[value=send]");
  await shows(".agent:last-child", "Dark it is.");

  // The request holds JSON within JSON. Just the quotes are unescaped here; line breaks stay a
  // backslash and an n, which is why the last expected text has "\\n".
  const read = relay.lastRead().replaceAll('\\"', '"');
  const told = [
    '<active_theme name="noir" file="',
    "on the timeline, read ",
    "/.claude/skills/directing/SKILL.md; as code, read ",
    "The creator picked its colours: ground #101010, light #ff0044. Use them as they are.",
    "Hard light from one side, deep shadows, rain on glass.",
    "The creator picked the skill zoom for this message: load it with the Skill tool",
    "- directing: What to show, and how it moves.\\n- zoom: Comes closer.",
  ];
  // Comparing the missing texts with an empty list makes a failure name exactly those that were
  // not told.
  assert.deepEqual(
    told.filter((text) => !read.includes(text)),
    [],
  );
  assert.match(relay.toolResults.join(), /Loaded official Studio Skill/);

  const placed = join(agents.userData, "agents/workspaces/*/*/.claude/skills/*/SKILL.md");
  const files = () => globSync(placed).sort();
  // A skill goes by the name of its folder, and the sorted paths give the joined names a fixed
  // order.
  const names = () =>
    files()
      .map((file) => basename(dirname(file)))
      .join();
  assert.equal(names(), "code-stage,directing,zoom");
  await page.click("[name=terminal]");
  await until(() => names() === "code-stage,directing,tilt,zoom");
  await page.press("Keep");
  await studio.until("document.querySelectorAll('.skills li button').length === 2");
  await page.shows("li button", "Forget");
  await page.press("Forget"); // the last one, which is zoom
  await until(() => names() === "code-stage,directing,tilt");

  // The site now offers directing alone, with a new text. So code-stage has to go, while tilt
  // stays because it is the creator's own.
  shelf.packages = [await skillPackage("directing", { "SKILL.md": "Show less." })];
  await studio.run("fetch('/auth/renew').then((answer) => answer.text())");
  await until(() => names() === "directing,tilt");
  // A skill that has changed is away for a moment before its new folder stands there.
  const first = async () => readFile(String(files()[0]), "utf8").catch(() => "");
  await until(async () => (await first()) === "Show less.");
  // Until the page has heard that the picked theme has gone, it would still send it.
  await studio.until("document.querySelector('.agents [name=theme]').value === ''");

  // The answer must differ from call to call, or the words of the turn before would satisfy the
  // wait at once. The last tool result is then that of list_skills.
  const listSkills = async (answer: string) => {
    relay.steps.push({ tool: "mcp__tavren_desktop__list_skills", input: {} }, answer);
    await type("message", "Which skills have I saved?");
    await click("[value=send]");
    await shows(".agent:last-child", answer);
    return relay.toolResults.at(-1) ?? "";
  };
  assert.match(await listSkills("One."), /My openings/);
  // The API fails from here on, while /auth/renew and the other routes keep answering.
  for (const path of Object.keys(site.routes)) {
    if (path.includes(" /api/")) site.routes[path] = () => new Response("", { status: 503 });
  }
  // With the record emptied, no earlier token request can end the wait below.
  site.asked.length = 0;
  await studio.run("fetch('/auth/renew').then((answer) => answer.text())");
  await until(async () => {
    await studio.run("tavrenDesktop.agents.list({ fresh: true }).then(() => {})");
    return site.asked.some((request) => request.endsWith("/agent-token")); // nobody knows who it is
  });
  // The saved skills must still be listed, now with the remark that they are from an earlier
  // reading.
  assert.match(await listSkills("Still one."), /My openings.*last read on this computer/);
});
