/*
 * Runs the whole application against a local site that offers signed packs, and follows which
 * editor the window shows. Each offer holds its archive back until the studio is in the middle of
 * something, so the download ends at a moment when a switch would lose work. The studios share one
 * home and run one after the other, so each begins with the pack state that the last one left.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { makePack, packMaker } from "../../../tests/made-pack.ts";
import { home } from "../../../tests/own-home.ts";
import { until } from "../../../tests/processes.ts";
import { startSite } from "../../../tests/site/site.ts";
import { Studio } from "../../../tests/studio.ts";

/**
 * A pack page with this script reports that it has started. Pack 3 leaves it out and so counts as
 * late on an editor page.
 */
const READY = '<script src="/main.js"></script>';
const shows = (text: string) => `document.body.innerText.includes("${text}")`;
const isBuiltIn = "document.querySelectorAll('section').length > 0";

test("packs are taken when nothing is lost by it, and the built-in editor comes back", async () => {
  await using site = await startSite();
  /** Has the site offer a pack that is needed now. Gives what brings it in the middle of something. */
  async function offer(number: number, page: string) {
    const url = `${site.origin}/${number}.tar.gz`;
    const pages = { "index.html": `<!doctype html>${page}`, "main.js": "tavrenDesktop.uiReady()" };
    const pack = join(home, `pack-${number}`);
    const made = await makePack(pack, number, pages, { url, required: true });
    const begun = Promise.withResolvers<void>();
    // The request hangs until begun resolves, which happens after the blocking state is set up in
    // the page.
    site.routes[`GET /${number}.tar.gz`] = async () => {
      await begun.promise;
      return new Response(await readFile(made.archive));
    };
    site.policy = { latest: null, download: "", pack: made.ref };

    return async (studio: Studio, something: string) => {
      await studio.until(isBuiltIn);
      await studio.run(something);
      begun.resolve();
      const isThere = `downloaded interface ${number} (cccccccccccc) is ready and needed now`;
      await until(() => studio.log.includes(isThere));
      // The pack is ready and needed, yet the built-in editor must still be showing.
      assert.equal(await studio.run(isBuiltIn), true);
      assert.ok(!studio.log.includes(`switched to the downloaded interface ${number}`));
    };
  }
  const start = (more: NodeJS.ProcessEnv = {}) =>
    new Studio(home, {
      TAVREN_SITE_URL: site.origin,
      TAVREN_UI_PACK_KEY: packMaker.publicText,
      ...more,
    });

  {
    const bringDuring = await offer(2, `Pack 2 ${READY}`);
    await using studio = start();
    await bringDuring(studio, "onbeforeunload = (event) => event.preventDefault(); 1");
    await studio.run("onbeforeunload = null");
    await studio.until(shows("Pack 2")); // within the 15 s between two looks
    // The mark is a global of the old document, so its absence proves that a new one was loaded.
    // Two crashes bring Pack 2 back, and the third brings the built-in editor.
    for (let crash = 1; crash <= 3; crash++) {
      await studio.run("mark = 1");
      studio.crash();
      await studio.until(
        `typeof mark === "undefined" && (${crash === 3 ? isBuiltIn : shows("Pack 2")})`,
      );
    }
    assert.match(
      studio.log,
      /set the downloaded interface 2 aside \(the page crashed again and again\)/,
    );
  }
  {
    // The assignment also sets the flag in sessionStorage, so only the first load goes to the
    // sign-in page. A later load stays where it is.
    const signsIn = 'if (!sessionStorage.on) location = sessionStorage.on = "/auth/signed-in"';
    const bringDuring = await offer(3, `Pack 3<script>${signsIn}</script>`);
    await using studio = start();
    const film = '{ sig: "a", name: "a.mp4", type: "video/mp4", lastModified: 1, expectedSize: 9 }';
    await bringDuring(studio, `tavrenDesktop.keptMedia.open(${film})`);
  }
  // Pack 3 was stored but not switched to before, so this start takes it from the state file, with
  // only 15 s to report.
  await using studio = start({ TAVREN_UI_READY_MS: "15000" });
  await studio.until(shows("Signed in"));
  // This is longer than the 15 s limit, which must not count on a page that isn't the editor.
  await wait(16_000); // a creator may look for a password much longer
  assert.doesNotMatch(studio.log, /interface 3 aside/);
  // Now an editor page of Pack 3 is loaded. It never reports, so it is late after 15 s.
  await studio.run("location = '/en/studio'; 1");
  await studio.until(isBuiltIn);
  assert.match(studio.log, /using the downloaded interface 3/);
  assert.match(
    studio.log,
    /set the downloaded interface 3 aside \(the page did not start within 15 s\)/,
  );
});
