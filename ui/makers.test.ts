import assert from "node:assert/strict";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import test from "node:test";
import { installAgent } from "../tests/agent/installed.ts";
import { hands, makeProject } from "../tests/hands.ts";
import { home } from "../tests/own-home.ts";
import { startSite } from "../tests/site/site.ts";
import { Studio } from "../tests/studio.ts";

test("a creator has pictures made by whom they pick, with an agent and without", async () => {
  await using site = await startSite();
  const { TAVREN_WORKBUDDY_PATH: program, ...installed } = installAgent({});
  const agents = { TAVREN_WORKBUDDY_PATH: program, TAVREN_ANTIGRAVITY_PATH: program };
  const env = { ...installed, ...agents, TAVREN_SITE_URL: site.origin };
  await using studio = new Studio(home, env);
  const { type, click, press, shows } = hands(studio, ".makers");
  const make = async (prompt: string) => {
    await type("prompt", prompt);
    await click("[value=make]");
  };
  await makeProject(studio, "Harbour");
  await make("sea");
  await shows(".card", "(4 credits)");
  await press("Allow");
  await shows("output", "among the project's media");
  assert.equal(site.generations[0]?.args.prompt, "sea");

  await studio.until("document.querySelector('.makers [value=\"agent:antigravity\"]')");
  await type("image", "agent:antigravity");
  await make("sky");
  await shows(".card", "Antigravity (Nano Banana) is not connected (4 credits)");
  await press("Reject");
  await shows("output", "did not allow");

  const conversation = hands(studio, ".agents");
  await conversation.type("agent", "antigravity");
  await press("Sign in");
  await studio.until("!document.querySelector('.agents .setup').textContent");
  const draw = "shell ffmpeg -v error -f lavfi -i color=teal:s=90x160 -frames:v 1 lighthouse.png";
  await make(`${draw} | call import_media {"paths":["lighthouse.png"]}`);
  await shows("output", "among the project's media");
  const made = join(home, "Videos", "Tavren", "Harbour", "generated");
  assert.deepEqual(await readdir(made), ["lighthouse.png"]);

  await conversation.type("agent", "workbuddy");
  await conversation.type("message", 'call generate_image {"prompt":"say no ink | exit 3"}');
  await conversation.click("[value=send]");
  await conversation.shows(".fault", "Antigravity made no image: ");
  assert.equal(site.generations.length, 1);
});
