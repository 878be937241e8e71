/*
 * Connects an account at a test site, ends the studio, and starts another on the same home, where
 * the account must still be listed and pass a check. The platform is unknown at first: its
 * description is fetched from the address in `env` and has to be in the cache before the form can
 * use it. At the end the browser panel opens the site's sign-in page.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { hands, makeProject } from "../tests/hands.ts";
import { until } from "../tests/processes.ts";
import { home } from "../tests/public-web.ts";
import { Studio } from "../tests/studio.ts";
import { manifestUrl, openUploadSite, site, siteKey } from "../tests/upload-site.ts";

openUploadSite();
const env = { TAVREN_ADAPTERS_URL: manifestUrl, TAVREN_UI_PACK_KEY: siteKey };

test("an account that a creator connects is still signed in after the next start", async () => {
  site.signsInByPhone = true;
  {
    await using studio = new Studio(home, env);
    const { type, click, shows } = hands(studio, "section:has(.accounts)");
    // The first look only sends for the newer documents.
    const known = 'tavrenDesktop.connectors.connect("made_films").catch(({ message }) => message)';
    await studio.until('document.querySelector(".accounts")');
    // This attempt has to be refused. What matters is that it sets off the fetch, whose end shows
    // in the cache file.
    assert.match(String(await studio.run(known)), /^unsupported_platform: /);
    await until(() => existsSync(join(home, "Tavren/connectors/adapter-manifest-cache.json")));
    await type("platform", "made_films");
    const again = 'tavrenDesktop.connectors.connect("made_films").then(() => {})';
    // Both calls ask for the same account at the same time. The second must not fail, and the list
    // must still hold one row.
    await Promise.all([click("[value=connect]"), studio.run(again)]); // out of impatience
    await shows("li", "made_films · Mara @mara (connected)");
    assert.equal(await studio.run("document.querySelectorAll('.accounts li').length"), 1);
    studio.process.kill("SIGTERM");
    // Waits until the process is gone, as the next studio uses the same home.
    await studio.ended;
  }
  site.signsInByPhone = false;
  await using studio = new Studio(home, env);
  const { click, shows } = hands(studio, "section:has(.accounts)");
  await shows("li", "made_films · Mara @mara (connected)");
  // The second button is Check, by the order of the actions in `rowOf`.
  await click(".accounts li button:nth-of-type(2)");
  // The row says "connected" before the check too, so only the later time proves that it ran.
  const check =
    "tavrenDesktop.connectors.list().then(([one]) => one.lastVerifiedAt > one.createdAt)";
  await studio.until(check);
  await shows("li", "(connected)");
  assert.doesNotMatch(studio.log, /password|member=yes/);

  await makeProject(studio, "Harbour");
  const panel = hands(studio, ".browser-panel");
  await panel.type("address", "films.example/login");
  await panel.click("[value=go]");
  await panel.shows("[role=tab]", "Sign in");
});
