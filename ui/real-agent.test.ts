/*
 * Runs the real agent program in the studio while a relay plays its model from a queue of scripted
 * steps. A step is either a tool call or the words that the agent says, and is queued before the
 * message that needs it. The first studio sees a sign-in, an edit, a stopped deletion and a
 * refused one, and is then killed. A second one on the same settings must bring the conversation
 * back.
 */
import "../tests/own-home.ts";
import assert from "node:assert/strict";
import { join } from "node:path";
import test from "node:test";
import { V3_TOOL_IDS } from "../src/studio/tool-table.ts";
import { studioHome } from "../tests/agent-programs/studio-home.ts";
import { hands, makeProject } from "../tests/hands.ts";
import { programsFor, until } from "../tests/processes.ts";
import { startSite } from "../tests/site/site.ts";
import { Studio } from "../tests/studio.ts";

test("the real Claude Code works on the open project, and hears what the creator refuses", async () => {
  await using agents = await studioHome();
  const { home, relay } = agents;
  await using site = await startSite();
  // The block ends the first studio's life before the second one opens the same folder.
  {
    await using studio = new Studio(join(home, ".config"), { TAVREN_SITE_URL: site.origin });
    const { type, click, press, shows } = hands(studio, ".agents");
    const write = async (text: string) => {
      await type("message", text);
      await click("[value=send]");
    };
    await makeProject(studio, "Harbour");
    await studio.until("document.querySelector('.agents [value=claude]')");

    const own =
      "tavrenDesktop.agents.list({ fresh: true }).then((all) => all.find(({ id }) => id === 'tavren'))";
    const signedIn = () => studio.run(`${own}.then(({ signedIn }) => signedIn)`);
    assert.equal(await signedIn(), false);
    // Sent from within the page, not from the test, so that the sign-in belongs to the studio's
    // own session.
    await studio.run("fetch('/auth/sign-in').then((answer) => answer.text())");
    await until(signedIn); // the product's own agent works for the account

    await type("agent", "claude");

    // Claude Code names a tool after its server: set_texts becomes mcp__tavren_desktop__set_texts.
    const tool = (name: string) => `mcp__tavren_desktop__${name}`;
    relay.steps.push(
      { tool: tool("set_texts"), input: { items: [{ id: "notes", text: "Boats." }] } },
      "There are boats now.",
    );
    await write("Put boats into the notes.");
    await shows(".agent:last-child", "There are boats now.");
    // The agent's edit has to reach the field that is already open, without the project being
    // opened again.
    await studio.until("document.querySelector('textarea[name=notes]').value === 'Boats.'");

    // Listing the leftovers makes a failure name the tools that the agent was never told of.
    const untold = [...V3_TOOL_IDS].filter((id) => !relay.studioTools.has(id));
    assert.deepEqual(untold, []);

    const deletion = { tool: tool("manage_project"), input: { action: "delete" } };
    // No closing words are queued this time, as Stop ends the turn while the question is still
    // open.
    relay.steps.push(deletion);
    await write("Clear the project.");
    await studio.until("document.querySelector('.agents .card button')");
    await click("[value=stop]");
    await shows(".note", "You stopped the agent.");
    relay.steps.push(deletion, "I left them.");
    await write("Delete the notes.");
    await press("Reject");
    await shows(".agent:last-child", "I left them.");
    // Checks what went back to the model, not just what the page shows. With no result at all, the
    // empty text fails the match.
    assert.match(relay.toolResults.at(-1) ?? "", /The creator did not allow/);
    assert.equal(
      await studio.run("document.querySelector('textarea[name=notes]').value"),
      "Boats.",
    );
    // Killed outright, the studio can't tidy up, yet the agent's programs have to end too, which
    // the next wait checks.
    studio.process.kill("SIGKILL");
  }
  await until(() => programsFor(home).length === 0);

  await using studio = new Studio(join(home, ".config"), { TAVREN_SITE_URL: site.origin });
  const { type, click, press, shows } = hands(studio, ".agents");
  await press("Harbour");
  await studio.until("document.querySelector('.agents [value=claude]')?.selected");
  relay.steps.push("Welcome back.");
  await type("message", "Where were we?");
  await click("[value=send]");
  // These two lines were written before the kill, so they can only come from what was stored.
  await shows(".creator", "Put boats into the notes.");
  await shows(".note", "You stopped the agent.");
  await shows(".agent:last-child", "Welcome back.");
});
