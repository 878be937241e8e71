/*
 * Opens pages of one guarded session in a browser and checks what comes back through scripts,
 * pictures, cookies and load errors. The sites are handlers that the tests publish under host
 * names of their own, so what a page receives is fixed by the test. Session and browser are shared
 * by all tests, so pages are closed at the end, except where the browser is killed under them.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { after, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { home, point, publish } from "../../../tests/public-web.ts";
import { registerSchemes } from "../addresses.ts";
import { guardedSession } from "./guarded-session.ts";
import { closeNamedSessions } from "./named-session.ts";
import { defaultSession } from "./session.ts";
import { SessionPage } from "./session-page.ts";

const SCREEN = { width: 300, height: 200, scale: 2 };

registerSchemes([{ scheme: "own" }]);
const session = guardedSession("open-web");
// The named session's pages live in the browser that the default session runs, so that one is
// closed last.
after(async () => {
  await closeNamedSessions();
  await defaultSession.close();
});

test("a page of the open web is painted as it stands though nobody sees it", async () => {
  publish("tall.example", (_request, response) => {
    response.setHeader("content-type", "text/html");
    response.end(`<body style="margin: 0; height: 2000px; background: linear-gradient(red, blue)">
      <script>document.title = [innerWidth, innerHeight, devicePixelRatio]</script>`);
  });
  const page = await SessionPage.open(session, SCREEN);
  await page.load("https://tall.example/a");
  assert.equal(page.getURL(), "https://tall.example/a");
  assert.equal(await page.run("document.title"), "300,200,2");
  const sharp = (await import("sharp")).default;
  // The last step goes back up. Neighbouring steps differ by at least 76 in blue, so a picture
  // left over from the step before would fail.
  for (const top of [0, 600, 1200, 300]) {
    await page.run(`scrollTo(0, ${top})`);
    const raw = sharp(await page.capture())
      .removeAlpha()
      .raw();
    const { data, info } = await raw.toBuffer({ resolveWithObject: true });
    // 300 by 200 at scale 2 gives 600 by 400 points.
    assert.deepEqual([info.width, info.height], [600, 400]);
    // Without alpha a point has three bytes, so index 2 is the blue of the top left one. At 600 of
    // 2000 pixels it should be about 76.5, at 1200 about 153.
    const blue = data[2] ?? 0;
    assert.ok(Math.abs(blue - (255 * top) / 2000) < 3, `${blue} at ${top}`);
  }
  await page.close();
});

test("a page that moves on while its picture is taken holds nobody up", async () => {
  publish("restless.example", (_request, response) => {
    response.setHeader("content-type", "text/html");
    // Each load sets the next reload, so navigations keep falling into the scripts and pictures
    // below.
    response.end(
      `<p style="height: 3000px"><script>setTimeout(() => location.reload(), 500)</script>`,
    );
  });
  const page = await SessionPage.open(session, { width: 1440, height: 810, scale: 2 });
  await page.load("https://restless.example/");
  // Single failures are expected, as a navigation rejects the picture being taken. What counts is
  // that every call settles: one that didn't would keep the test from ending.
  for (let taken = 0; taken < 12; taken++) {
    await page.run("scrollTo(0, 500)").catch(() => {});
    await page.capture().catch(() => {});
  }
  await page.close();
});

test("a page can't forge what is read of it from a world apart", async () => {
  publish("forger.example", (_request, response) => {
    response.setHeader("content-type", "text/html");
    // The getter is replaced only among the page's own objects. A world apart shares the document
    // but has its own prototypes, so it still reads the real text.
    response.end(`<p id="a">True</p><script>
      Object.defineProperty(Node.prototype, "textContent", { get: () => "Forged" });</script>`);
  });
  const page = await SessionPage.open(session, SCREEN);
  await page.load("https://forger.example/");
  const script = "document.getElementById('a').textContent";
  assert.deepEqual([await page.run(script), await page.runApart(script)], ["Forged", "True"]);
  await page.close();
});

test("pages and requests of a session share cookies, also after the browser has died", async () => {
  publish("shop.example", ({ headers, url }, response) => {
    if (url === "/set") response.setHeader("set-cookie", "page=1; Path=/; Max-Age=60");
    response.setHeader("content-type", "text/html");
    // The answer repeats the cookies and the user agent it was sent, so page and fetch can be
    // compared by it.
    response.end(`<title>${headers.cookie ?? ""}</title><p>${headers["user-agent"]}`);
  });
  for (const _browser of ["first", "second"]) {
    const page = await SessionPage.open(session, SCREEN);
    await page.load("https://shop.example/set");
    const answer = await (await session.fetch("https://shop.example/")).text();
    assert.match(answer, /^<title>page=1<\/title><p>Mozilla.* Chrome\//);
    const unknown = await session.fetch("https://shop.example/", { credentials: "omit" });
    assert.match(await unknown.text(), /^<title><\/title>/);
    // The cookie stays with the named session, though the default session runs the same browser.
    assert.deepEqual(await defaultSession.cookies.get("https://shop.example/"), []);
    const { browser } = await defaultSession.start();
    process.kill(browser.pid, "SIGKILL");
    // The listener is added in the same turn as the kill, before the page can notice its end.
    // Waiting for the browser too keeps the second round from opening in a dying one.
    await once(page, "gone");
    await browser.ended;
  }
});

test("a page opens no windows, asks nobody and saves no files", async () => {
  const asked = Promise.withResolvers<void>();
  publish("odd.example", ({ url }, response) => {
    if (url === "/file") {
      response.setHeader("content-disposition", "attachment; filename=odd.txt");
      response.on("close", asked.resolve);
    }
    response.setHeader("content-type", "text/html");
    response.end(`<a href="/other" target="_blank">x</a><a href="/file">y</a>`);
  });
  const page = await SessionPage.open(session, SCREEN);
  await page.load("http://odd.example/");
  const asking = `[open("/other"), alert(1), confirm(2), prompt(3), print()]`;
  // The undefined of alert and print arrives as null, since results are passed as plain values.
  assert.deepEqual(await page.run(asking), [null, null, false, null, null]);
  // The second load must get past this question, which the page accepts by itself. `void 0` keeps
  // the handler, no plain value, from being the script's result.
  await page.run(`onbeforeunload = () => "stay"; void 0`);
  await page.load("http://odd.example/");
  await page.run(`document.querySelectorAll("a").forEach((one) => one.click())`);
  await asked.promise;
  assert.equal(await page.run("location.pathname"), "/");
  const { root } = (await defaultSession.start()).browser;
  const isOdd = ({ url }: { url: string }) => url.includes("odd.example");
  const shown = async () => (await root.call("Target.getTargets")).targetInfos.filter(isOdd);
  // A window opened by the link may exist for a moment, so this waits until only the page itself
  // is left.
  while ((await shown()).length > 1) await wait(20);
  // A missing folder counts as empty.
  assert.deepEqual(await readdir(join(home, "Downloads")).catch(() => []), []);
  await page.close();
});

test("a page has no way to the user's clipboard, in front of their windows or past its own end", async () => {
  publish("pushy.example", (_request, response) => {
    response.setHeader("content-type", "text/html");
    response.end("<p>Hello<iframe></iframe>");
  });
  const page = await SessionPage.open(session, SCREEN);
  // Browsers offer service workers and document picture-in-picture only to secure pages, so over
  // http those checks would prove nothing.
  await page.load("https://pushy.example/");
  // The frame has its own window and prototypes, so what is taken from the page must be taken
  // there as well.
  for (const own of ["window", "frames[0]"]) {
    const tried = `((own) => {
      own.addEventListener("copy", (event) => event.preventDefault());
      return [
        own.document.execCommand("copy"),
        "requestPictureInPicture" in own.HTMLVideoElement.prototype,
        "documentPictureInPicture" in own,
        "serviceWorker" in own.navigator,
      ];
    })(${own})`;
    assert.deepEqual(await page.run(tried), [false, false, false, false], own);
  }
  await page.close();
});

test("a page learns which sites it may not reach, and not only that they are silent", async () => {
  const page = await SessionPage.open(session, SCREEN);
  const judge = session.mayRequest;
  // The name was a public one when it was checked.
  session.mayRequest = (url) => url.includes("turning") || judge(url);
  // The check of the URL now lets this name pass, so the refusal has to come from the address it
  // leads to.
  point("turning.example", "127.0.0.1");
  for (const url of ["https://turning.example/", "http://turning.example/", "http://127.0.0.1/"]) {
    await assert.rejects(page.load(url), { code: "ERR_BLOCKED_BY_CLIENT" }, url);
  }
  point("down.example", "203.0.113.11");
  // A site that is merely down keeps the browser's own code, so the two cases can be told apart.
  await assert.rejects(page.load("http://down.example/"), ({ code }) => !/BLOCKED/.test(code));
  await page.close();
});
