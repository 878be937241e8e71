import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { makePack, packMaker } from "../../../tests/made-pack.ts";
import { home } from "../../../tests/own-home.ts";
import { until } from "../../../tests/processes.ts";
import { startSite } from "../../../tests/site/site.ts";
import { Studio } from "../../../tests/studio.ts";

const READY = '<script src="/main.js"></script>';
const shows = (text: string) => `document.body.innerText.includes("${text}")`;
const isBuiltIn = "document.querySelectorAll('section').length > 0";

test("packs are taken when nothing is lost by it, and the built-in editor comes back", async () => {
  await using site = await startSite();
  /** Has the site offer a pack from now on. */
  async function offer(number: number, page: string, required = false) {
    const url = `${site.origin}/${number}.tar.gz`;
    const pages = { "index.html": `<!doctype html>${page}`, "main.js": "tavrenDesktop.uiReady()" };
    const made = await makePack(join(home, `pack-${number}`), number, pages, { url, required });
    site.routes[`GET /${number}.tar.gz`] = async () => new Response(await readFile(made.archive));
    site.policy = { latest: null, download: "", pack: made.ref };
  }
  const start = (more: NodeJS.ProcessEnv = {}) =>
    new Studio(home, {
      TAVREN_SITE_URL: site.origin,
      TAVREN_UI_PACK_KEY: packMaker.publicText,
      ...more,
    });

  {
    await offer(2, `Pack 2 ${READY}`, true);
    let mayCome = () => {};
    const isWanted = new Promise<void>((resolve) => {
      mayCome = resolve;
    });
    const give = site.routes["GET /2.tar.gz"];
    site.routes["GET /2.tar.gz"] = async (...asked) => {
      await isWanted;
      return give?.(...asked) ?? new Response();
    };
    await using studio = start();
    await studio.until(isBuiltIn);
    const medium = {
      sig: "work",
      name: "a.mp4",
      type: "video/mp4",
      lastModified: 1,
      expectedSize: 9,
    };
    await studio.run(
      `tavrenDesktop.keptMedia.open(${JSON.stringify(medium)}).then((id) => { work = id; })`,
    );
    mayCome();
    await until(() =>
      studio.log.includes("downloaded interface 2 (cccccccccccc) is ready and needed now"),
    );
    assert.equal(await studio.run(isBuiltIn), true);
    await studio.run("tavrenDesktop.keptMedia.abort(work)");
    await studio.until(shows("Pack 2")); // within the 15 s between two looks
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
    await offer(3, "Pack 3");
    await using studio = start();
    await until(() =>
      studio.log.includes("downloaded interface 3 (cccccccccccc) is ready for the next start"),
    );
  }
  await using studio = start({ TAVREN_UI_READY_MS: "3000" });
  await studio.until(isBuiltIn);
  assert.match(studio.log, /using the downloaded interface 3/);
  assert.match(
    studio.log,
    /set the downloaded interface 3 aside \(the page did not start within 3 s\)/,
  );
});
