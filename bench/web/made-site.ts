/*
 * Publishes one film repeatedly to a local upload site, through the real runner and through bare
 * browser commands, and writes the median times of both to the path given as an argument. The bare
 * way repeats the clicks, keys and pauses, so the difference is what the runner adds. Both use the
 * same account, and the posts that the site received are compared, since times mean little unless
 * both ways did the same work. The first run through the runner is untimed and gives the post that
 * the others must equal.
 */
import "../../tests/public-web.ts"; // first: it starts this process again, with a home of its own
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { createBrowserControlService } from "../../src/browser/browser-control.ts";
import type { BrowserTarget } from "../../src/browser/tools/browser-target.ts";
import { parseKeyChord } from "../../src/browser/tools/keys.ts";
import { defaultSession } from "../../src/platform/browser/session.ts";
import { closePartitions } from "../../src/platform/guests/partition.ts";
import { publicKeyFrom } from "../../src/shell/maker-signature.ts";
import { mediansMs } from "../../tests/medians.ts";
import { home } from "../../tests/own-home.ts";
import { document, manifestUrl, openUploadSite, site, siteKey } from "../../tests/upload-site.ts";

const ROUNDS = 5;
const UPLOAD_PAUSE_MS = 800;
const KEY_PAUSE_MS = 20;
const TAG_PAUSE_MS = 250;
const TITLE = "A lighthouse at dusk";
const STORY = "Filmed from the pier.";
const TAGS = ["travel", "sea"];
const film = join(home, "film");
const cover = join(home, "cover");

/** The same clicks, typing and files as in a run, with its pauses and nothing else. */
async function publishBare({ cdp }: BrowserTarget) {
  // The value itself comes back, as JSON, which does for points and for calls whose result is
  // ignored. An element can't travel that way, so choose asks without returnByValue.
  const evaluate = async (expression: string) => {
    const asked = { expression, returnByValue: true };
    return (await cdp.send("Runtime.evaluate", asked)).result.value;
  };
  // The element is an expression that runs in the page, not a selector. Its box is reduced to its
  // centre: x 10 and width 100 give 60.
  const click = async (element: string) => {
    const center = `(({ x, y, width, height }) => ({ x: x + width / 2, y: y + height / 2 }))`;
    const point = await evaluate(`${center}(${element}.getBoundingClientRect())`);
    const button = { ...point, button: "left", clickCount: 1 } as const;
    // One after the other they would wait for the pictures of a hidden page, one a second.
    await Promise.all([
      cdp.send("Input.dispatchMouseEvent", { ...point, type: "mouseMoved" }),
      cdp.send("Input.dispatchMouseEvent", { ...button, type: "mousePressed" }),
      cdp.send("Input.dispatchMouseEvent", { ...button, type: "mouseReleased" }),
    ]);
  };
  const named = (kind: string, text: string) =>
    `[...document.querySelectorAll("${kind}")].find((one) => one.textContent === "${text}")`;
  const press = async (name: string) => {
    const { def } = parseKeyChord(name);
    await cdp.send("Input.dispatchKeyEvent", { type: "keyDown", ...def });
    // The text is emptied because the key's definition may carry it, and only the key going down
    // should type it.
    await cdp.send("Input.dispatchKeyEvent", { type: "keyUp", ...def, text: "" });
  };
  // The click gives the field its focus, on which the next steps rely: they act on whatever is
  // focused. Old text is selected and deleted first, or the new text would be added to it.
  const fill = async (element: string, text: string) => {
    await click(element);
    await evaluate(`document.execCommand("selectAll")`);
    await press("Backspace");
    await cdp.send("Input.insertText", { text });
  };
  // Files are set through a handle to the input, which an evaluation returns as objectId when it
  // isn't asked for the value.
  const choose = async (expression: string, file: string) => {
    const { result } = await cdp.send("Runtime.evaluate", { expression });
    const { objectId = "" } = result;
    await cdp.send("DOM.setFileInputFiles", { files: [file], objectId });
  };

  // The wait starts before the navigation, or a quick page could fire the event before anyone
  // listens.
  const loaded = cdp.waitForEvent("Page.domContentEventFired");
  await cdp.send("Page.navigate", { url: document.urls.uploadEntryUrl });
  await loaded;
  await choose("film", film);
  await wait(UPLOAD_PAUSE_MS);
  await click(named("button", "Choose a cover"));
  await choose("cover", cover);
  await click(named("button", "Use it"));
  await fill("heading", TITLE);
  await fill("story", STORY);
  for (const tag of TAGS) {
    // The space parts a tag from the text before it. " #travel" is 8 keys, so 160 ms of pauses and
    // 250 more before Enter; " #sea" takes 100 and 250. With the upload's 800 ms, a bare run
    // pauses for 1,560 ms in all.
    for (const character of ` #${tag}`) {
      await press(character);
      await wait(KEY_PAUSE_MS);
    }
    await wait(TAG_PAUSE_MS);
    await press("Enter");
  }
  await click(named("label", "Only me"));
  const posted = cdp.waitForEvent("Network.responseReceived", ({ response }) =>
    response.url.endsWith("/post"),
  );
  await click(named("button", "Publish"));
  await posted;
}

test("a film is published in both ways", async () => {
  openUploadSite();
  site.signsInByPhone = true;
  writeFileSync(film, randomBytes(300_000));
  writeFileSync(cover, randomBytes(2000));
  const control = createBrowserControlService({
    userDataDir: join(home, "Tavren"),
    adapterStoreOptions: {
      keys: [publicKeyFrom(siteKey) ?? assert.fail()],
      manifestUrl,
      fetchImpl: (url, init) => defaultSession.fetch(url, { ...init, credentials: "omit" }),
    },
    // The ids in the request double as file names, so "film" and "cover" lead to the very files
    // that the bare way chooses.
    resolveAssetPaths: async (_project, _session, ids) =>
      ids.map((id) => ({ path: join(home, id) })),
  });
  try {
    const { profiles, publishRunner } = control;
    await control.adapters.refreshNow();
    const { platform, allowedDomains } = document;
    const { accountId, transport } = await profiles.accounts.connectAccount(platform);
    const request = {
      platform,
      intent: "publish",
      videoAssetId: "film",
      coverAssetId: "cover",
      title: TITLE,
      description: STORY,
      tags: TAGS,
      visibility: "private",
      authContext: { projectId: "p", sessionId: "s" },
    } as const;
    const publish = () => publishRunner.run(request, () => {}, AbortSignal.timeout(60_000));
    await publish();
    const profile = { tier: "connector", platform, accountId } as const;
    const target = await profiles.acquireTarget({ profile, transport, allowedDomains });
    const times = await mediansMs(ROUNDS, publish, () => publishBare(target));

    const [first, ...others] = site.posts;
    // Five rounds of two ways make ten posts after the first. A run that posted nothing, or twice,
    // shows up here.
    assert.equal(others.length, 2 * ROUNDS);
    for (const post of others) assert.deepEqual(post, first);
    // A set of the serialized films has one entry only if every upload was recorded alike.
    assert.equal(new Set(site.films.map((sent) => JSON.stringify(sent))).size, 1);
    // The runner's time comes first, then the bare one. It is written only after the checks, so no
    // times are left by runs whose posts differed.
    writeFileSync(process.argv[2] ?? assert.fail(), JSON.stringify(times));
  } finally {
    await control.dispose();
    await closePartitions();
    await defaultSession.close();
  }
});
