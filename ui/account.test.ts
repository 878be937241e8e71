import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import test from "node:test";
import { agentsRunning, installAgent } from "../tests/agent/installed.ts";
import { DreaminaStandIn } from "../tests/dreamina/stand-in.ts";
import { hands, makeProject, OPEN_CARD } from "../tests/hands.ts";
import { home } from "../tests/own-home.ts";
import { programsFor, until } from "../tests/processes.ts";
import { type Site, startSite } from "../tests/site/site.ts";
import { Studio } from "../tests/studio.ts";

function standIns(site: Site) {
  const service = new DreaminaStandIn(home);
  const releases = join(home, "releases.json");
  const cn = new DreaminaStandIn(home, "cn").offer(site);
  writeFileSync(releases, JSON.stringify({ global: service.offer(site), cn }));
  return { service, env: { TAVREN_SITE_URL: site.origin, TAVREN_DREAMINA_RELEASES: releases } };
}

test("a creator connects their own account, and finds it connected at the next start", async () => {
  await using site = await startSite();
  const { service, env } = standIns(site);
  // The block bounds the first studio's life: it is disposed of here, before another one opens on
  // the same home.
  {
    await using studio = new Studio(home, env);
    const { click, shows } = hands(studio, ".account");
    await shows("output", "Not connected.");
    await click("[value=connect]");
    await shows("output", "Sign in in your browser…");
    await click("[value=cancel]");
    await shows("output", "Signed out.");
    await click("[value=connect]");
    await shows("output", "Sign in in your browser…");
    service.signIn();
    await shows("output", "Connected · User 7 · 100 credits");
    studio.process.kill("SIGTERM");
    // Code 0 and no signal mean that the studio took the SIGTERM and ended by itself, rather than
    // being cut off by it.
    assert.deepEqual(await studio.ended, [0, null]);
  }
  // Nobody presses Connect this time, so the connection has to come from what the first run left
  // in the home.
  await using studio = new Studio(home, env);
  const { click, shows } = hands(studio, ".account");
  await shows("output", "Connected · User 7 · 100 credits");
  await click("[value=disconnect]");
  await shows("output", "Signed out.");
  assert.doesNotMatch(studio.log, /device\?code=/);
  studio.process.kill("SIGTERM");
  await studio.ended;
  await until(() => programsFor(home).length === 0);
});

test("agents use the account with their tools and in their shell, each on its project's canvas", async () => {
  await using site = await startSite();
  const { service, env } = standIns(site);
  // Signed in beforehand, so that Connect gets through without a wait for the browser.
  service.signIn();
  await using studio = new Studio(home, { ...env, ...installAgent({}) });
  const account = hands(studio, ".account");
  await account.click("[value=connect]");
  await account.shows("output", "100 credits");
  const { type, click, press, shows } = hands(studio, ".agents");
  const write = async (message: string) => {
    await type("message", message);
    await click("[value=send]");
  };
  for (const title of ["Harbour", "Quay"]) {
    await makeProject(studio, title);
    await studio.until("document.querySelector('.agents [value=workbuddy]')");
    await type("agent", "workbuddy");
    await write("shell dreamina-canvas canvas show && ls -d .*/skills/*");
    await shows(".agent:last-child", "/skills/dreamina-canvas-cli exit 0");
  }
  const said = "document.querySelector('.agents .agent:last-child').textContent";
  // Quay's last answer is kept to tell when the page has changed over. The wait ends once
  // Harbour's last answer differs from it, so it also fails if both projects report the same
  // canvas.
  const quay = await studio.run(said);
  await press("Harbour");
  await studio.until(`${said} !== ${JSON.stringify(quay)}`);
  // The first command's output is cut down to the 36 characters of the node's id and kept in a
  // file, from which the second command takes it.
  await write(
    "shell dreamina-canvas node create image --prompt x | grep -o '[0-9a-f-]\\{36\\}' > node; dreamina-canvas node run --node-id $(cat node) --credit-ceiling 9",
  );
  await shows(".card", "spend credits of your own account: dreamina-canvas");
  await shows(".card", "(9 credits)");
  await press("Allow");
  await shows(".agent:last-child", "exit 0");
  // The card named the ceiling of 9, but the picture cost 4: 100 - 4 = 96. The next one costs 4
  // again and leaves 92.
  assert.equal(service.credits, 96);

  await write('call generate_image {"prompt":"a cat","size":"9:16"}');
  await shows(OPEN_CARD, "(4 credits)");
  await press("Allow");
  await studio.until(`${said}.includes("jobId")`);
  const { jobId } = JSON.parse(String(await studio.run(said)));
  await studio.until("document.querySelector('.agents [value=send]').checkVisibility()");
  await write(`call wait_jobs {"ids":["${jobId}"]}`);
  await shows(".agent:last-child", '"inProject":"generated/made.png"');
  // 180 by 320 is the 9:16 that was asked for.
  await shows(".agent:last-child", '"width":180,"height":320');
  assert.equal(service.credits, 92);
  await studio.until("document.querySelector('.agents [value=send]').checkVisibility()"); // or it asks first
  studio.process.kill("SIGTERM");
  await studio.ended;
  assert.deepEqual(agentsRunning(), []);
});
