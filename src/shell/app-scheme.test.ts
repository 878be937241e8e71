/*
 * Asks the UI handler directly, with the headers that a browser would send, while a real local
 * site answers what is forwarded. `start` builds the files, the site, the update rule and the
 * handler afresh for each test, so a locked rule or a closed site stays within its own test. The
 * tests cover local paths, forwarding and its failures, redirects of documents, and the locked
 * state in which the site must not be asked at all.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdir, mkdtempDisposable, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { redirect } from "../../tests/site/routes.ts";
import { startSite } from "../../tests/site/site.ts";
import { setLogLevels } from "../platform/log.ts";
import { uiHandler } from "./app-scheme.ts";
import { AppRule } from "./update-rule.ts";

setLogLevels({ console: "off" });

const UI = "tavren-app://app";
/**
 * `secret.txt` lies beside the `ui` folder, as the target for paths that try to climb out.
 * `source.ts` has no `.js` next to it, so asking for `/source.js` must build it.
 */
const FILES = {
  "ui/index.html": "editor",
  "ui/assets/app-1.js": "script",
  "ui/source.ts": "console.log(1 as number)",
  "ui/skill-art/a.png": "picture",
  "ui/film.bin": "f".repeat(600_000),
  "secret.txt": "secret",
};

/**
 * The handler tells its own pages from others by `sec-fetch-site`, and page visits from asset
 * requests by `accept`. These three sets cover those choices.
 */
const own = { "sec-fetch-site": "same-origin" };
const navigation = { ...own, "sec-fetch-mode": "navigate", accept: "text/html,*/*" };
const sibling = { "sec-fetch-site": "same-site", "x-tavren-asking-frame": UI };

/** The editor's files, the site, and a way to ask as the browser does. */
async function start(assetTimeoutMs?: number) {
  // Owns what has been opened so far: if a later step of the setup throws, the folder and the site
  // are still cleaned up.
  await using steps = new AsyncDisposableStack();
  const temp = steps.use(await mkdtempDisposable(join(tmpdir(), "tavren-ui-")));
  for (const [name, text] of Object.entries(FILES)) {
    await mkdir(dirname(join(temp.path, name)), { recursive: true });
    await writeFile(join(temp.path, name), text);
  }
  const site = steps.use(await startSite());
  const rule = new AppRule({
    version: "1.0",
    platform: "linux",
    siteOrigin: site.origin,
    fetch,
    // Nothing is remembered from an earlier run, so a rule starts unlocked and locks only through
    // an answer of the site.
    stored: () => undefined,
    store: () => {},
  });
  const handler = uiHandler({
    uiOrigin: UI,
    siteOrigin: site.origin,
    uiDir: () => join(temp.path, "ui"),
    rule,
    fetch,
    mimeFor: () => "application/octet-stream",
    fromSources: true,
    ...(assetTimeoutMs && { assetTimeoutMs }),
  });
  async function ask(path: string, headers: Record<string, string> = own, init: RequestInit = {}) {
    // A `Request` turns a plain text body into the stream that the handler takes, and fills in a
    // default method and signal. `duplex` is required once the body given is itself a stream.
    const { method, body, signal } = new Request("http://ui/", { duplex: "half", ...init });
    return handler({ method, url: UI + path, headers: new Headers(headers), body, signal });
  }
  // Moves the ownership out of `steps`, which would otherwise dispose of everything when this
  // function returns. The caller's `await using` now ends it.
  const ending = steps.move();
  return { site, rule, ask, [Symbol.asyncDispose]: () => ending.disposeAsync() };
}

/**
 * Where no text is given, only the status counts. `film.bin` has 600,000 bytes, so a range from
 * 599,998 leaves the last two. `/gone.html` is no file, but its `accept` header asks for a page
 * and gets the shell, while `/assets/app-0.js` is refused without asking the site.
 */
const paths: [path: string, headers: Record<string, string>, status: number, text?: RegExp][] = [
  ["", own, 200, /^editor$/],
  ["/zh-TW/studio?a=b.c", navigation, 200, /^editor$/],
  ["/assets/", own, 200, /^editor$/],
  ["/assets/app-1.js", own, 200, /^script$/],
  ["/assets/app-0.js", own, 404],
  ["/film.bin", { range: "bytes=599998-" }, 206, /^ff$/],
  ["/source.js", own, 200, /console.log\(1\)/],
  ["/gone.html", navigation, 200, /^editor$/],
  ["/%2e%2e%2fsecret.txt", own, 404],
  ["/a%00.png", own, 404],
  ["/a%5C..%5Csecret.txt", own, 404],
  ["/%zz", own, 404],
  ["/_serverFn/a", own, 404],
  ["/%5FserverFn/a.js", own, 404],
  ["/api/echo", sibling, 403],
  ["/api/echo", { "sec-fetch-site": "none", "sec-fetch-dest": "image" }, 403],
  ["/api/echo", { "sec-fetch-site": "none", "sec-fetch-dest": "document" }, 200],
  ["/logo.png", sibling, 403],
];
test("each path of the UI origin has its answer", async () => {
  await using place = await start();
  for (const [path, headers, status, text] of paths) {
    const answer = await place.ask(path, headers);
    assert.equal(answer.status, status, path);
    if (text) assert.match(await answer.text(), text, path);
  }
  assert.equal((await place.ask("/studio", own, { method: "POST" })).status, 405);

  // Three lifetimes: the page is checked again each time, a built asset keeps for a year, and art
  // for 2,592,000 seconds, which is 30 days.
  const cached = async (path: string) => (await place.ask(path)).headers.get("cache-control");
  assert.equal(await cached("/studio"), "no-cache");
  assert.equal(await cached("/assets/app-1.js"), "public, max-age=31536000, immutable");
  assert.match((await cached("/skill-art/a.png")) ?? "", /max-age=2592000/);
});

test("what the editor lacks comes from the site, without anybody's name", async () => {
  await using place = await start();
  const { site, ask } = place;
  let seen = new Headers();
  // Keeps the headers that reached the site, and answers with some that must not get through to
  // the page beside an `etag` that must.
  site.routes["GET /logo.png"] = ({ headers }) => {
    seen = headers;
    const dropped = { "set-cookie": "a=1", "alt-svc": "h3", "www-authenticate": "Basic" };
    return new Response("logo", { headers: { ...dropped, etag: '"1"' } });
  };
  // Never settles, so only an abort or a timeout can end the request.
  site.routes["GET /slow.png"] = () => new Promise(() => {});
  const asked = {
    ...own,
    cookie: "a=1",
    referer: `${UI}/studio`,
    pragma: "no-cache",
    accept: "a/b",
  };
  const logo = await ask("/logo.png", asked);
  assert.equal(await logo.text(), "logo");
  const { etag, ...rest } = Object.fromEntries(logo.headers);
  assert.equal(etag, '"1"');
  for (const name of ["set-cookie", "alt-svc", "www-authenticate"]) assert.ok(!(name in rest));
  // `accept` passes unchanged, but the origin that the site sees is its own and not that of the
  // UI.
  assert.deepEqual([seen.get("accept"), seen.get("origin")], ["a/b", site.origin]);
  for (const name of ["cookie", "referer", "pragma"]) assert.equal(seen.get(name), null, name);

  // Here the asker gives up after 50 ms, which is 499; running into the proxy's own time limit is
  // 504, as at the end of this test.
  const leaving = AbortSignal.timeout(50);
  assert.equal((await ask("/slow.png", own, { signal: leaving })).status, 499);
  // With the site closed, a call gets a short text, whereas a navigation gets a readable page with
  // a way back to the studio.
  await site[Symbol.asyncDispose]();
  assert.equal(await (await ask("/api/echo")).text(), "unavailable");
  const page = await ask("/auth/sign-in", navigation);
  assert.equal(page.status, 502);
  assert.match(await page.text(), /Check your connection.*<a href="[^"]+\/studio">/s);

  // A second place, because the time limit is fixed when the handler is made. 200 ms spares the
  // test the default 15 seconds.
  await using hasty = await start(200);
  hasty.site.routes["GET /slow.png"] = () => new Promise(() => {});
  assert.equal((await hasty.ask("/slow.png")).status, 504);
});

test("an answer that is no HTTP is the site's fault, and not shown as one of ours", async () => {
  await using place = await start();
  // A `Response` can only be built with a status from 200 to 599, so copying 700 would throw. It
  // has to come out as 502.
  const odd = createServer((_request, response) =>
    response.writeHead(700, "Odd \u00e9").end("odd"),
  );
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await once(odd.listen(0, "127.0.0.1"), "listening");
  const { port } = odd.address() as AddressInfo;
  place.site.routes["GET /api/odd"] = () => redirect(`http://127.0.0.1:${port}/`);
  assert.equal((await place.ask("/api/odd")).status, 502);
  odd.close();
  // `close` only stops new connections; one kept alive could hold the test process open.
  odd.closeAllConnections();
});

test("a document follows the site's redirects only as far as the site", async () => {
  await using place = await start();
  const { site, ask } = place;
  const { origin, elsewhere, routes } = site;
  const form = { method: "POST", body: "a=1" };
  // Four cases: a redirect within the site after a form, one that repeats the form, one that leads
  // to itself, and one that leaves the site for something that is no document.
  routes["POST /auth/form"] = () => redirect("/auth/signed-in");
  routes["POST /auth/again"] = () => Response.redirect(`${origin}/auth/form?b#c`, 307);
  routes["GET /auth/circle"] = () => redirect("/auth/circle");
  routes["GET /api/film"] = () => redirect(`${elsewhere}/film`);

  const left = await ask("/auth/elsewhere", navigation);
  // A redirect to another origin is handed back to the browser unfollowed, with its address
  // intact.
  assert.deepEqual(
    [left.status, left.headers.get("location")],
    [302, `${elsewhere}/sign-in?ticket=1`],
  );
  assert.match(await (await ask("/auth/form", navigation, form)).text(), /Signed in/);
  // A POST without a body has to get through the same way as one with a form.
  const empty = { method: "POST" };
  assert.match(await (await ask("/auth/form", navigation, empty)).text(), /Signed in/);
  const again = await ask("/auth/again", navigation, form);
  // A 307 asks for the same method and body again, so it goes back to the browser. Its address is
  // moved to the UI origin, and query and fragment stay.
  assert.deepEqual([again.status, again.headers.get("location")], [307, `${UI}/auth/form?b#c`]);
  assert.equal((await ask("/auth/circle", navigation)).status, 502);
  assert.ok(!site.asked.some((line) => line.includes(elsewhere)));

  assert.match(await (await ask("/api/film")).text(), /Elsewhere/); // no document
});

test("while this version must update, nothing of the editor runs", async () => {
  await using place = await start();
  const { site, rule, ask } = place;
  site.requiredVersion = "2.0";
  assert.equal((await ask("/api/desktop/policy")).status, 426); // the site's answer locks on its way
  assert.equal(rule.mustUpdate()?.min, "2.0");
  // Empties the list of requests, so that the last check of this test counts only those made after
  // the lock.
  site.asked.splice(0);

  const page = await ask("/studio", navigation);
  assert.match(page.headers.get("content-security-policy") ?? "", /script-src 'sha256-/);
  assert.match(await page.text(), /<script>/);
  // The name looks like a file, but the `accept` header asks for a page, so the update screen is
  // shown.
  assert.equal((await ask("/gone.png", navigation)).status, 200);
  const statuses = ["/api/echo", "/assets/app-1.js", "/logo.png"].map(async (path) => {
    return (await ask(path)).status;
  });
  // Calls to the site learn of the update through 426; scripts and pictures are simply not there.
  assert.deepEqual(await Promise.all(statuses), [426, 404, 404]);
  // Unlocked, the same request gets 405.
  assert.equal((await ask("/studio", own, { method: "POST" })).status, 404);
  assert.deepEqual(site.asked, []);
});
