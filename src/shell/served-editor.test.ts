/*
 * Runs the editor's page in a real window against a local test site, and checks what the app's own
 * schemes let through: calls to the site, sign-in, redirects, films, fonts and the update page.
 * One setup serves all tests, which share the window, the site and the version rule. The order of
 * the tests therefore matters, and a test that leads the page away or changes the rule brings it
 * back at its end. Most checks run a script in the page and compare its answer, or look at the
 * list of requests that reached the site.
 */
import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { fileURLToPath } from "node:url";
import { home } from "../../tests/own-home.ts";
import { until } from "../../tests/processes.ts";
import { redirect } from "../../tests/site/routes.ts";
import { type Site, startSite } from "../../tests/site/site.ts";
import type { UpdateState } from "../core/answers/system.ts";
import { registerIpcHandlers } from "../core/general-handlers.ts";
import { trustPageContents } from "../core/handle.ts";
import { isAllowedNavigation, isUiOrigin } from "../core/navigation.ts";
import { UI_ORIGIN } from "../core/origins.ts";
import { registerSchemes, toBrowserText } from "../platform/addresses.ts";
import { createBridge } from "../platform/browser/ipc.ts";
import { WORLD } from "../platform/browser/pages.ts";
import { defaultSession } from "../platform/browser/session.ts";
import { Window } from "../platform/browser/windows.ts";
import { setLogLevels } from "../platform/log.ts";
import { run } from "../platform/run.ts";
import { LocalMediaRegistry } from "../storage/media/media-registry.ts";
import { appFilesHandler } from "./app-files.ts";
import { installAppProtocol } from "./app-scheme.ts";
import { installMediaProtocol } from "./media-scheme.ts";
import { AppRule } from "./update-rule.ts";
import { registerUpdateHandlers } from "./updates/updater.ts";
import { FontCache } from "./web-fonts.ts";

const media = new LocalMediaRegistry(join(home, "local-media.json"));

let site: Site;
let rule: AppRule;
let window: Window;
let tellUpdate: (state: UpdateState) => void;

const inPage = (script: string) => window.page.run(script);

/**
 * A script can fail while the page is changing; that counts as "not yet" instead of ending the
 * wait.
 */
const untilInPage = (script: string) => until(() => inPage(script).catch(() => false));

before(async () => {
  setLogLevels({ console: "off" });
  registerSchemes([{ scheme: "tavren-media" }, { scheme: "tavren-app" }]);
  site = await startSite();
  const siteOrigin = site.origin;

  const uiDir = join(home, "ui");
  await mkdir(uiDir);
  await writeFile(
    join(uiDir, "index.html"),
    '<title>Editor</title><link rel="icon" href="data:,">',
  );
  rule = new AppRule({
    version: "1.0",
    platform: "linux",
    siteOrigin,
    fetch: defaultSession.fetch,
    // The rule starts without a remembered answer and keeps none, so its state comes from the test
    // site.
    stored: () => undefined,
    store: () => {},
  });
  const fonts = new FontCache({
    dir: join(home, "fonts"),
    libraryUpstream: `${siteOrigin}/fonts`,
    // Sends requests for the public font hosts to the test site, with path and query unchanged.
    fetch: (url, init) => {
      const address = url.replace(/^https:\/\/fonts\.\w+\.com/, siteOrigin);
      return defaultSession.fetch(address, { ...init, pastOwnSchemes: true });
    },
    log: assert.fail,
  });
  installAppProtocol({
    uiOrigin: UI_ORIGIN,
    siteOrigin,
    uiDir: () => uiDir,
    files: appFilesHandler({ store: null, fonts }),
    rule,
    fetch: defaultSession.fetch,
    mimeFor: () => "application/octet-stream",
    fromSources: false,
  });
  installMediaProtocol(media, { isAllowedRequester: isUiOrigin, uiOrigin: UI_ORIGIN });
  registerIpcHandlers({ agentsReady: () => false });
  // The update state lives in this variable, so that the tests can play the updater.
  let state: UpdateState = { status: "idle", channel: "stable" };
  registerUpdateHandlers({
    getState: () => state,
    check: async () => state,
    install: async () => {},
    start: () => {},
    onChange(listener) {
      // Set when a listener registers, so tellUpdate cannot be called earlier. The state changes
      // before the listener hears of it, and getState then gives the same answer.
      tellUpdate = (next) => {
        state = next;
        listener(state);
      };
    },
  });

  const bridgeFile = fileURLToPath(new URL("../bridge/main.ts", import.meta.url));
  window = new Window({
    width: 800,
    height: 600,
    bridge: createBridge(defaultSession, UI_ORIGIN, bridgeFile),
  });
  trustPageContents(window.page);
  await window.page.loadURL(`${UI_ORIGIN}/en/studio`);
});
after(async () => {
  await defaultSession.close();
  await site[Symbol.asyncDispose]();
});

test("the editor reaches the site through its own origin, and no foreign frame does", async () => {
  // The encoded space in the query has to arrive as it was written, and the body, 200,000 bytes in
  // UTF-8, without loss.
  const script = `fetch("/api/echo?a=%20b", { method: "POST", body: "é".repeat(100000) })
    .then((answer) => answer.json())`;
  const { url, body, headers } = (await inPage(script)) as Record<string, string>;
  assert.equal(url, `${site.origin}/api/echo?a=%20b`);
  assert.equal(body, "é".repeat(100_000));
  const { origin, referer, cookie } = headers as unknown as Record<string, string>;
  // The site sees its own origin instead of the editor's, and neither a referrer nor a cookie.
  assert.deepEqual([origin, referer, cookie], [site.origin, undefined, undefined]);

  // Empties the list in place, so that the check at the end sees just what the frame causes.
  site.asked.splice(0);
  await inPage(`new Promise((resolve) => {
    const frame = document.createElement("iframe");
    frame.src = "${toBrowserText("tavren-app://site/")}";
    frame.onload = resolve;
    document.body.append(frame);
  }).then(() => 1)`);
  const { page } = window;
  await page.debugger.attach();
  const { frameTree } = await page.debugger.send("Page.getFrameTree");
  // An isolated world inside the child frame lets the script run as that frame. The navigation
  // below then starts from the foreign frame and not from the editor.
  const { executionContextId: contextId } = await page.debugger.send("Page.createIsolatedWorld", {
    frameId: frameTree.childFrames?.[0]?.frame.id ?? "",
    worldName: WORLD,
  });
  await page.debugger.send("Runtime.evaluate", {
    contextId,
    expression: `location.href = "${toBrowserText(`${UI_ORIGIN}/api/echo`)}"`,
  });
  await page.debugger.detach();
  // The text can be read from the parent because the refusal arrives under the editor's own
  // origin. The empty list shows that the site was not asked.
  await untilInPage("frames[0].document.body.innerText === 'forbidden'");
  assert.deepEqual(site.asked, []);
});

test("a page of the site opens in the studio, and where it leads away, in the browser", async () => {
  site.asked.splice(0);
  const leftFor: string[] = [];
  // Records the addresses and leaves the decision to the real rule.
  window.page.rules.mayNavigate = (url) => {
    leftFor.push(url);
    return isAllowedNavigation(url);
  };
  await inPage("location.href = '/auth/elsewhere'; 1");
  // The first address is the link itself and the second is where the site redirects it. That one
  // is refused, so the window stays in the studio.
  await until(() => leftFor.length === 2);
  assert.equal(leftFor[1], `${site.elsewhere}/sign-in?ticket=1`);
  assert.equal(window.page.getURL(), `${UI_ORIGIN}/en/studio`);

  await inPage(`document.body.innerHTML = "<iframe src='/auth/elsewhere'></iframe>"; 1`);
  // Reading the document of a frame from another origin gives null or throws, so either one shows
  // that the frame did follow the redirect.
  await untilInPage("(() => { try { return !frames[0].document; } catch { return true; } })()");

  await inPage("location.href = '/auth/sign-in'; 1");
  await untilInPage("document.body.innerText === 'Signed in'");
  const account = "fetch('/api/me').then((answer) => answer.json()).then(({ user_id }) => user_id)";
  assert.equal(await inPage(account), "ada");
  // The first request is the window's, which stopped at the redirect. The next two are the
  // frame's, which went on to the other site. The rest is the sign-in, whose session the last
  // request already has.
  assert.deepEqual(site.asked, [
    `GET ${site.origin}/auth/elsewhere`,
    `GET ${site.origin}/auth/elsewhere`,
    `GET ${site.elsewhere}/sign-in?ticket=1`,
    `GET ${site.origin}/auth/sign-in`,
    `GET ${site.origin}/auth/signed-in`,
    `GET ${site.origin}/api/me`,
  ]);
  // The window is on the signed-in page now, and the next test expects the studio.
  await window.page.loadURL(`${UI_ORIGIN}/en/studio`);
});

test("what the site keeps elsewhere never becomes a page of the studio, also from the cache", async () => {
  // A second site plays the foreign place and closes when the test ends.
  await using files = await startSite();
  // Ten minutes of freshness let the browser keep the film, so the navigation after the fetch may
  // be answered from its cache.
  const headers = { "content-type": "text/html", "cache-control": "max-age=600" };
  files.routes["GET /film"] = () => new Response("Film", { headers });
  site.routes["GET /api/film"] = () => redirect(`${files.origin}/film`);
  let leftFor = "";
  window.page.rules.mayNavigate = (url) => {
    leftFor = url;
    return isAllowedNavigation(url);
  };
  // The mode "reload" passes over a cached answer but stores the new one.
  const film = "fetch('/api/film', { cache: 'reload' }).then((answer) => answer.text())";
  assert.equal(await inPage(film), "Film");
  await inPage("location.href = '/api/film'; 1");
  await until(() => leftFor === `${files.origin}/film`);
  // A script may fetch the film, but a navigation to the same address must not show it, wherever
  // the answer came from.
  assert.equal(window.page.getURL(), `${UI_ORIGIN}/en/studio`);
});

test("a film plays to its end, and its pictures can be read", async () => {
  const path = join(home, "film.webm");
  const parts = [
    "-f",
    "lavfi",
    "-i",
    "color=red:s=160x90:d=4",
    "-f",
    "lavfi",
    "-i",
    "color=blue:s=160x90:d=1",
  ];
  // Four seconds of red and one of blue become one film of five seconds.
  const joined = ["-filter_complex", "[0][1]concat", "-c:v", "libvpx", "-b:v", "200k"];
  await run("ffmpeg", ["-y", ...parts, ...joined, path], AbortSignal.timeout(60_000));
  const { handle } = await media.register(path);
  // Jumps to the end as soon as the length is known and resolves when the seek is done. Without
  // crossOrigin the canvas below would be tainted, and its pixels could not be read.
  await inPage(`new Promise((resolve, reject) => {
    const film = document.createElement("video");
    Object.assign(film, { id: "film", crossOrigin: "anonymous", onseeked: resolve });
    film.onerror = () => reject(film.error);
    film.onloadedmetadata = () => { film.currentTime = film.duration; };
    film.src = "${toBrowserText(`tavren-media://local/${handle}`)}";
    document.body.append(film);
  }).then(() => 1)`);
  // The browser offers an element with an id as a global, hence the bare name film.
  assert.equal(await inPage("film.currentTime"), 5);
  // The last picture must be blue. The bounds leave room for what compression does to the colours.
  await untilInPage(`(() => {
    const canvas = document.createElement("canvas").getContext("2d");
    canvas.drawImage(film, 0, 0);
    const [red, , blue] = canvas.getImageData(50, 50, 1, 1).data;
    return red < 30 && blue > 220;
  })()`);
});

test("a page gets web fonts, also the ones that a style sheet names", async () => {
  // Loads one font straight from its file and one through a style sheet, whose own font addresses
  // have to work as well. A sheet without a matching face would leave the second list empty and
  // make the script throw.
  const script = `(async () => {
    const own = new FontFace("Own", "url(${toBrowserText("tavren-app://site/fonts/liberation/sans.ttf")})");
    const sheet = Object.assign(document.createElement("link"), {
      rel: "stylesheet",
      href: "${toBrowserText("tavren-app://site/google-fonts/css2?family=Sans")}",
    });
    await new Promise((resolve, reject) => {
      Object.assign(sheet, { onload: resolve, onerror: reject });
      document.head.append(sheet);
    });
    return [(await own.load()).status, (await document.fonts.load("16px Sans"))[0].status];
  })()`;
  assert.deepEqual(await inPage(script), ["loaded", "loaded"]);
});

test("a version that the site refuses shows its update, and the editor when it is taken again", async () => {
  // Gives the ids of the blocks that are visible, joined by commas, so a comparison with one id
  // also proves that the other two are hidden.
  const shown = `["waiting", "restart", "download"]
    .filter((id) => !document.getElementById(id).hidden).join()`;
  // The rule was made for version 1.0, so the site now asks for more. The check has to finish
  // before the page is loaded.
  site.requiredVersion = "2.0";
  await rule.checkPolicy();
  await window.page.loadURL(`${UI_ORIGIN}/en/studio`);
  await untilInPage(`${shown} === "waiting"`);
  // No reload from here on: the open page has to follow the update state by itself.
  tellUpdate({ status: "error", channel: "stable" });
  await untilInPage(`${shown} === "download"`);
  assert.equal(await inPage("document.getElementById('download').href"), `${site.origin}/download`);
  tellUpdate({ status: "downloaded", channel: "stable" });
  await untilInPage(`${shown} === "restart"`);

  site.requiredVersion = null;
  await rule.checkPolicy();
  await window.page.loadURL(`${UI_ORIGIN}/en/studio`);
  assert.equal(await inPage("document.title"), "Editor");
});
