/*
 * Runs the studio twice over one home folder, driving its page together with a scripted agent. In
 * the first run the agent changes a project's notes while the page has another project open, and
 * is then given lasting leave to use a tool. The second run starts from what the first stored, and
 * expects the chosen agent and that leave to hold.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import test from "node:test";
import { installAgent } from "../tests/agent/installed.ts";
import { hands, makeProject } from "../tests/hands.ts";
import { openKeyring } from "../tests/keyring.ts";
import { home } from "../tests/own-home.ts";
import { startSite } from "../tests/site/site.ts";
import { Studio } from "../tests/studio.ts";

test("an agent works on while its project is closed, and each turn leaves a copy", async () => {
  await using keyring = await openKeyring();
  await using site = await startSite();
  const env = { ...installAgent({}), ...keyring.env, TAVREN_SITE_URL: site.origin };
  // The agent's second step waits for this file, so the test decides when Gulls. is written.
  const left = join(home, "left");
  const notes = (text: string) => `call set_texts {"items":[{"text":"${text}"}]}`;
  {
    await using studio = new Studio(home, env);
    const { type, click, press, shows } = hands(studio, ".agents");
    await makeProject(studio, "Harbour");
    await studio.until("document.querySelector('.agents [value=workbuddy]')");
    await type("agent", "workbuddy");
    await type(
      "message",
      [notes("Boats."), `until ${left}`, notes("Gulls."), "say Done"].join("\n"),
    );
    await click("[value=send]");
    await shows(".tool", "✓ set_texts");
    await studio.until("document.querySelector('textarea[name=notes]').value === 'Boats.'");

    await makeProject(studio, "Island"); // which the page then has open instead
    await studio.until("document.querySelector('textarea[name=notes]').value === ''");
    // Only now, with Island open, may the agent go on: its next notes have to reach Harbour
    // without the page showing that project.
    writeFileSync(left, "");
    const stored = `tavrenDesktop.projects.list().then(async (all) => {
      const { id } = all.find(({ meta }) => meta.includes("Harbour"));
      const text = await tavrenDesktop.projects.read(id, "project");
      return JSON.parse(text).comp.notes + (await tavrenDesktop.projects.checkpoints(id)).length;
    })`;
    // The stored notes are joined to the number of copies, so Gulls. with one checkpoint gives
    // Gulls.1. Without a copy, or with two, the wait goes on.
    await studio.until(`${stored}.then((found) => found === "Gulls.1")`);
    assert.match(studio.log, /opening .* out of sight for an agent/);
    await press("Harbour");
    await studio.until("document.querySelector('textarea[name=notes]').value === 'Gulls.'");
    await shows(".agent:last-child", "Done");

    await type("message", 'call generate_image {"prompt":"sea"}');
    await click("[value=send]");
    await press("Always allow");
    await shows(".agent:last-child", "job_1");
  }

  // The first studio was disposed of at the end of the block above, so the two never share the
  // home at the same time.
  await using studio = new Studio(home, env);
  const { type, click, press, shows } = hands(studio, ".agents");
  await press("Harbour");
  await studio.until("document.querySelector('.agents [value=workbuddy]')?.selected");
  await type("message", 'call generate_image {"prompt":"sky"}');
  await click("[value=send]");
  await shows(".agent:last-child", "job_2"); // nobody was asked
});
