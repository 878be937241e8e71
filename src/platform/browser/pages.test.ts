/*
 * Opens real browser windows and checks what pages may do, how windows close and what happens when
 * a page or browser dies. Two schemes registered on defaultSession serve the documents, so the
 * tests need no web server. Before each test the open windows are destroyed and a fresh one is
 * loaded at /start. The browser, the session's settings and the variables below carry over from
 * test to test. Effects reach the tests through the browser with a delay, so they mostly poll with
 * until instead of asserting at once.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, beforeEach, type TestContext, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { otherSystem } from "../../../tests/other-system.ts";
import { home } from "../../../tests/own-home.ts";
import { until } from "../../../tests/processes.ts";
import { registerSchemes, toBrowserText } from "../addresses.ts";
import { findProgram } from "../programs.ts";
import { pages } from "./pages.ts";
import { workAreas } from "./screens.ts";
import { defaultSession, type Target } from "./session.ts";
import { allWindows, Window, type WindowOptions } from "./windows.ts";

const ORIGIN = "pages://here";

function openWindow() {
  return new Window({ width: 800, height: 600 });
}

/** Until its connection has ended too, no other one starts. */
async function closeBrowser() {
  const { browser } = await defaultSession.start();
  await browser.close();
  await browser.root.ended;
}

let window: Window;
/**
 * Target.getTargets lists just the targets that match this filter, so workers and the like don't
 * upset the tests that count pages.
 */
const onlyPages = { filter: [{ type: "page" }] };
/** What a page of another site consists of. */
let framed = "";
/**
 * A gate for the answer to /held. A test puts a new one here before it navigates there, and
 * resolves it to let the document come.
 */
let held = Promise.withResolvers<void>();
/**
 * Set by the handler once a request for /held has arrived and never cleared there, so a later test
 * that waits for it must set it back first.
 */
let asksForHeld = false;
before(() => {
  registerSchemes([{ scheme: "pages" }, { scheme: "other" }]);
  defaultSession.schemes.handle("other", () => {
    return new Response(framed, { headers: { "content-type": "text/html" } });
  });
  defaultSession.schemes.handle("pages", async ({ url }) => {
    if (url.endsWith("/held")) {
      asksForHeld = true;
      await held.promise;
    }
    // The target has to be allowed separately from /away itself, which is what the first test
    // counts on.
    if (url.endsWith("/away")) return Response.redirect("http://elsewhere.example/", 302);
    // What /start, /next, /new and a released /held consist of. Its single link lets tests tell by
    // document.links.length === 1 that the document has really come.
    let text = `<a id="new" href="/new" target="_blank">new</a>`;
    if (url.endsWith("/objecting")) text = framed;
    if (url.endsWith("/leads-on")) text = `<meta http-equiv="refresh" content="0; url=/next">`;
    return new Response(text, { headers: { "content-type": "text/html" } });
  });
});
after(() => defaultSession.close());
beforeEach(async () => {
  // One after the other, and before the new window opens, so that a test never finds windows of
  // the one before it.
  for (const each of allWindows()) await each.destroy();
  window = openWindow();
  await window.page.loadURL(`${ORIGIN}/start`);
});

test("a page goes only where its rules let it, by a redirect neither", async () => {
  const { page } = window;
  const asked: string[] = [];
  page.rules.mayNavigate = (url) => {
    asked.push(url);
    return url === `${ORIGIN}/next` || url === `${ORIGIN}/away`;
  };
  await page.run("location.href = 'http://elsewhere.example/?q#f'; 1");
  await until(() => asked.length === 1);
  await page.run("location.href = '/away'; 1");
  // Two more entries come from one step: /away is asked about and allowed, then its redirect to
  // elsewhere.example is asked about and refused.
  await until(() => asked.length === 3);
  assert.equal(page.getURL(), `${ORIGIN}/start`);
  await page.run("location.href = '/next'; 1");
  await until(() => page.getURL() === `${ORIGIN}/next`);
  // The fragment of the first address is kept, and the redirect's target stands directly after
  // /away.
  assert.deepEqual(asked, [
    "http://elsewhere.example/?q#f",
    `${ORIGIN}/away`,
    "http://elsewhere.example/",
    `${ORIGIN}/next`,
  ]);
  // This load is begun by the application, yet its redirect still goes through the rules. The
  // refusal reaches the caller as a rejected promise.
  await assert.rejects(page.loadURL(`${ORIGIN}/away`), { code: "ERR_ABORTED" });
});

test("a page that leads on by itself, and a frame that objects, ask to close nothing", async () => {
  const { page } = window;
  let closing = 0;
  page.onCloseRequest = () => closing++;
  // Any document with this script objects to being left, here the one inside the frame.
  framed = "<script>onbeforeunload = (event) => event.preventDefault()</script>";
  await page.run(
    toBrowserText(`new Promise((loaded) => {
      const frame = document.createElement("iframe");
      frame.onload = loaded;
      frame.src = "${ORIGIN}/objecting";
      document.body.append(frame);
    }).then(() => 1)`),
  );
  // Takes the frame away from the document that objects, which is where a question could wrongly
  // turn into a request to close the window.
  await page.run("document.querySelector('iframe').src = '/start'; 1");
  // The objecting document has no links and /start has one, so this shows that the frame has moved
  // on. The page may look inside because both have the same origin.
  await until(() => page.run("frames[0].document.links.length === 1"));
  // This document refreshes itself to /next after 0 seconds, a navigation that neither the user
  // nor the application began.
  await page.loadURL(`${ORIGIN}/leads-on`);
  await until(() => page.getURL() === `${ORIGIN}/next`);
  assert.equal(closing, 0);
});

test("nothing lies behind the first page", async () => {
  const { page } = window;
  // A window begins in an empty document. A length of 1 means that the first page took its place
  // in the history; 2 would let the user go back to it.
  assert.equal(await page.run("history.length"), 1);
  await page.run("history.back()");
  assert.equal(page.getURL(), `${ORIGIN}/start`);
});

test("a window that is loaded again before its page comes shows that page", async () => {
  const { page } = openWindow();
  const { debugger: browsers } = await page.ready;
  held = Promise.withResolvers();
  // The reload below may cut this load short, so its failure is swallowed here.
  const loading = page.loadURL(`${ORIGIN}/held`).catch(() => {});
  // Reloading before the request has arrived would test something else: the window must still show
  // its empty document while the page is on its way.
  await until(() => asksForHeld);
  await browsers.call("Page.reload"); // as the user's key does it
  await loading;
  held.resolve();
  await until(() => page.getURL() === `${ORIGIN}/held`);
  // The page must also have replaced the empty document, not been added behind it.
  await until(async () => (await page.run("history.length")) === 1);
});

test("a window whose empty document fails at first shows its page all the same", async (t) => {
  const logIn = defaultSession.logIn.bind(defaultSession);
  // Page calls logIn while it prepares a new target, before it turns on its own interception of
  // requests. Replacing just the next call lets the failure happen at that moment.
  t.mock.method(defaultSession, "logIn").mock.mockImplementationOnce(async (target) => {
    await logIn(target);
    // A new target is held until it is told to run. Without this the navigation below would never
    // get to its error.
    await target.debugger.call("Runtime.runIfWaitingForDebugger");
    const { info, debugger: browsers } = target;
    const stop = browsers.on("Fetch.requestPaused", ({ requestId }) => {
      browsers.call("Fetch.failRequest", { requestId, errorReason: "Failed" });
    });
    await browsers.call("Fetch.enable", { patterns: [{ urlPattern: info.url }] });
    // Listening starts before the navigation, or the event could come before anybody waits for it.
    const shown = new Promise((resolve) => browsers.on("Page.domContentEventFired", resolve));
    await browsers.call("Page.navigate", { url: info.url });
    await shown;
    await browsers.call("Runtime.evaluate", { expression: "0" }); // what is asked about the error comes first
    // The page soon turns Fetch on for all documents over this same connection. A handler left in
    // place would make those requests fail too.
    stop();
    await browsers.call("Fetch.disable");
    await browsers.call("Page.reload"); // as the browser does it by itself
  });
  const { page } = openWindow();
  const told: string[] = [];
  page.on("did-fail-load", ({ url }) => told.push(url));
  await page.loadURL(`${ORIGIN}/start`);
  // Neither the error nor the reload may leave a trace: no extra entry in the history, and below
  // no word of a failed load.
  assert.equal(await page.run("history.length"), 1);
  assert.deepEqual(told, []);
});

test("the first window of a browser opens also when its empty document was lost", async (t) => {
  // The next window must be the first of a new browser.
  await closeBrowser();
  const logIn = defaultSession.logIn.bind(defaultSession);
  t.mock.method(defaultSession, "logIn").mock.mockImplementationOnce(async (target) => {
    // Now and then a browser really loses it as it starts.
    const expression = `location.protocol === "chrome-error:" ||
      (location.protocol === "http:" && document.body && !document.body.remove())`;
    // Asks whether the document is lost, and loses it if it isn't: remove() gives undefined, which
    // the negation turns into true. While there is no body yet, or when the call fails, the result
    // is falsy and until asks again.
    const isLost = async () =>
      (await target.debugger.call("Runtime.evaluate", { expression }).catch(() => undefined))
        ?.result.value;
    await until(isLost);
    await logIn(target);
  });
  const { page } = new Window({ hidden: true, width: 800, height: 600 });
  await page.loadURL(`${ORIGIN}/start`);
  assert.equal(await page.run("document.links.length"), 1);
});

test("a window that is closed before it is ready has been there", async () => {
  const { root } = (await defaultSession.start()).browser;
  // Closes whatever target the browser attaches, so the window goes while its page is still being
  // prepared.
  const stop = root.on("Target.attachedToTarget", ({ targetInfo: { targetId } }) => {
    root.call("Target.closeTarget", { targetId });
  });
  const { page } = openWindow();
  await once(page, "destroyed");
  // Must settle and not reject: when the connection ends but the browser lives, the page resolves
  // its target all the same.
  await page.ready;
  // Otherwise windows of later tests would be closed too.
  stop();
});

test("a window that is closed as it opens takes no other along", async (t) => {
  await closeBrowser();
  await defaultSession.start(); // another one, which knows nothing yet
  const logIn = defaultSession.logIn.bind(defaultSession);
  const both = Promise.withResolvers<void>();
  let opening = 0;
  t.mock.method(defaultSession, "logIn", async (target: Target) => {
    const isFirst = ++opening === 1;
    if (!isFirst) both.resolve();
    // The first window waits here until the second has come this far, so both are certainly
    // opening when one is closed.
    await both.promise;
    const loggedIn = logIn(target);
    // Closed after its login has begun and before that is awaited, so the login is cut off
    // halfway.
    if (isFirst) defaultSession.closeTarget(target.info.targetId);
    await loggedIn;
  });
  const opened = [openWindow(), openWindow()];
  await Promise.any(opened.map(({ page }) => once(page, "destroyed")));
  const other = opened.find(({ isDestroyed }) => !isDestroyed);
  await other?.page.loadURL(`${ORIGIN}/start`);
  // Had both windows gone, other would be undefined and this comparison would fail, so the
  // optional calls hide nothing.
  assert.equal(await other?.page.run("document.links.length"), 1);
});

test("whoever asks something of a page that has gone is told so", async () => {
  const { debugger: browsers } = await window.page.ready;
  await window.destroy();
  // The question has to come after the connection's end. The page's target was resolved long ago,
  // so run gets as far as the dead connection and must fail there.
  await browsers.ended;
  await assert.rejects(window.page.run("1"), /the page has gone/);
});

test("a busy page is asked before its window closes, however long it takes to answer", async () => {
  const { page } = window;
  page.rules.mayLeave = () => false;
  // The loop starts from a timer so that run has its answer first. It blocks for 2500 ms, well
  // within the default patience of 10,000 ms, so the page counts as busy and not as stuck.
  await page.run(`onbeforeunload = (event) => event.preventDefault();
    setTimeout(() => { for (const end = Date.now() + 2500; Date.now() < end; ); }); 1`);
  assert.equal(await window.close(), false);
});

test("a page that waits for an answer itself is asked before its window closes", async () => {
  const { page } = window;
  const asked = Promise.withResolvers<void>();
  // Registered before the script runs, since the dialog may open at once.
  (await page.ready).debugger.on("Page.javascriptDialogOpening", () => asked.resolve());
  page.rules.mayLeave = () => false;
  await page.run(`onbeforeunload = (event) => event.preventDefault();
    setTimeout(() => { answer = confirm("Delete it?"); }); 1`);
  await asked.promise;
  assert.equal(await window.close(), false);
  // The open confirm() had to end before the page could be asked, and it ended as if the user had
  // declined. That run answers at all shows that the script is no longer blocked.
  assert.equal(await page.run("answer"), false);
});

test("a stuck window closes all the same", async () => {
  // Shortens the default of ten seconds, which the test would otherwise have to sit through.
  window.page.patienceMs = 500;
  await window.page.run("setTimeout(() => { for (;;); }); 1");
  // A page that answers would be kept by this rule. One that can't answer must not be, so close()
  // gives true below.
  window.page.rules.mayLeave = () => false;
  assert.equal(await window.close(), true);
  const { browser } = await defaultSession.start();
  // Destroying the window on this side isn't enough: the browser must have let go of the stuck
  // page as well.
  await until(async () => {
    const { targetInfos } = await browser.root.call("Target.getTargets", onlyPages);
    return targetInfos.length === 0;
  });
});

test("a page is taken back from an address that needs no request", async () => {
  const { page } = window;
  const refused: string[] = [];
  page.rules.mayNavigate = (url) => {
    refused.push(url);
    return false;
  };
  await page.run("location.href = 'mailto:somebody@elsewhere.example'; 1");
  await until(() => refused.length === 1);
  // document.open() empties the document and drops the listeners on its nodes and its window, so
  // scripts that listen there no longer notice the step to about:blank.
  const forgetful = "document.open(); document.close(); location.href = 'about:blank'";
  await page.run(`mark = 1; setTimeout(() => { ${forgetful} }); 1`);
  await until(() => refused.length === 2 && page.getURL() === `${ORIGIN}/start`);
  assert.deepEqual(refused, ["mailto:somebody@elsewhere.example", "about:blank"]);
  // The address alone could still be that of the emptied document. The link is back only when
  // /start has been loaded anew. While documents change, run may fail, which counts as not yet.
  await until(async () => (await page.run("document.links.length").catch(() => 0)) === 1);
});

test("a page gets no window, and its script goes on", async () => {
  const { page } = window;
  const wanted: string[] = [];
  page.rules.wantsWindow = (url) => wanted.push(url);
  const shops = ["http://elsewhere.example/1", "http://elsewhere.example/2"]; // one click, two windows
  await page.run(`${JSON.stringify(shops)}.forEach((shop) => open(shop))`);
  await page.run("document.querySelector('#new').click()");
  await until(() => wanted.length === 3);
  // Sorted because the three requests may arrive in any order; "http" comes before "pages".
  assert.deepEqual(wanted.sort(), [...shops, `${ORIGIN}/new`]);
  assert.equal(await page.run("1 + 1"), 2);
  const { browser } = await defaultSession.start();
  // Windows that were refused may exist for a moment, but just the test's own page may remain.
  await until(async () => {
    const { targetInfos } = await browser.root.call("Target.getTargets", onlyPages);
    return targetInfos.length === 1;
  });
});

test("on a Mac, links from mails that the system brings here open in the user's own browser", async () => {
  const folder = join(home, "mac");
  const told = join(folder, "told");
  mkdirSync(folder);
  // Stands in for the system's program of that name. It writes its arguments, each followed by a
  // space, and then a line break, appending one line for each call.
  const open = `#!/bin/sh\nprintf '%s ' "$@" >> '${told}'\necho >> '${told}'\n`;
  writeFileSync(join(folder, "open"), open, { mode: 0o755 });
  using _ = otherSystem("darwin", folder);
  const { root } = (await defaultSession.start()).browser;
  for (const url of [`${ORIGIN}/start`, "chrome://newtab/", "http://mailed.example/?a=1"]) {
    const { targetId } = await root.call("Target.createTarget", { url: toBrowserText(url) });
    // The browser is made to open each address as the system would. The next one waits until this
    // target has been taken away.
    await until(async () => {
      const { targetInfos } = await root.call("Target.getTargets", onlyPages);
      return targetInfos.every((info) => info.targetId !== targetId);
    });
  }
  // Each call ends in a space and a line break, so two calls split into three parts, the last one
  // empty. More than 2 parts therefore means that both calls are written.
  const lines = () => (existsSync(told) ? readFileSync(told, "utf8").split(" \n") : []);
  await until(() => lines().length > 2);
  const browser = `-n -a ${findProgram("chromium")}`;
  // Three addresses lead to two calls: one starts the browser without an address, the other hands
  // it the link from the mail. The page of the own scheme is not passed on.
  assert.deepEqual(lines().sort(), ["", browser, `${browser} --args http://mailed.example/?a=1`]);
});

test("on Windows a window comes forward while another program is used", async () => {
  const folder = join(home, "windows");
  const told = join(folder, "told");
  mkdirSync(folder);
  // The empty loop runs through the arguments and leaves the last one in the variable, which is
  // the encoded command.
  const script = `#!/bin/sh\nfor last; do :; done; echo "$last" > '${told}'\n`;
  writeFileSync(join(folder, "powershell.exe"), script, { mode: 0o755 });
  using _ = otherSystem("win32", folder);
  await window.focus();
  const { pid } = (await defaultSession.start()).browser;
  // The line break is written last, so the file is not read half finished.
  await until(() => existsSync(told) && readFileSync(told, "utf8").endsWith("\n"));
  // PowerShell takes an encoded command as Base64 of UTF-16LE text.
  const asked = Buffer.from(readFileSync(told, "utf8"), "base64").toString("utf16le");
  assert.match(asked, new RegExp(`ConvertFrom-Json '${pid}'`));
});

test("the browser's own keys do nothing, unless the page wants them", async () => {
  const { page } = window;
  const keys = ["Ctrl N", "Ctrl c", "Ctrl Shift T", "Ctrl Shift J", "s", "F1", "F7"];
  // Sends each key as an event and notes two things: whether it was still uncancelled when the
  // page's listener heard it, and whether it was uncancelled at the end, which dispatchEvent
  // returns.
  const heard = await page.run(`${JSON.stringify(keys)}.map((name) => {
    const options = { bubbles: true, cancelable: true, key: name.split(" ").at(-1) };
    options.ctrlKey = name.includes("Ctrl");
    options.shiftKey = name.includes("Shift");
    let forPage;
    addEventListener("keydown", (event) => { forPage = !event.defaultPrevented }, { once: true });
    const forBrowser = document.body.dispatchEvent(new KeyboardEvent("keydown", options));
    return [forPage, forBrowser].join();
  })`);
  // "true,false" is a key that the page could hear and that was then kept from the browser.
  // "true,true" is one that nobody touched, such as Ctrl c for copying.
  const [ours, browsers] = ["true,false", "true,true"];
  assert.deepEqual(heard, [ours, browsers, ours, browsers, browsers, ours, ours]);
});

test("what a page writes to the console doesn't stay in memory for good", async () => {
  const { page } = window;
  const { debugger: connection } = await page.ready;
  // The browser itself keeps the last thousand.
  await page.run(`{
    const state = { large: true };
    written = new WeakRef(state);
    console.log(state);
    for (let line = 0; line < 1000; line++) console.log(line);
  }`);
  // A WeakRef empties only after a collection, so one is forced at each try. The page drops what
  // the debugger holds about a second after a message, hence the repetition.
  await until(async () => {
    await connection.call("HeapProfiler.collectGarbage");
    return page.run("written.deref() === undefined");
  });
});

test("a page can save a file, and a site inside it can't", async () => {
  const save = (name: string) => `
    Object.assign(document.createElement("a"), {
      href: URL.createObjectURL(new Blob([${JSON.stringify(name)}])),
      download: ${JSON.stringify(name)},
    }).click()`;
  // Tells the outer page once its attempt is made. The page saves its own file only after that, so
  // a file of the frame's would have been begun first.
  framed = `<script>${save("foreign.txt")}; parent.postMessage("tried", "*")</script>`;
  const frame = `Object.assign(document.createElement("iframe"), { src: "other://there/" })`;
  const script = `new Promise((resolve) => {
    onmessage = resolve;
    document.body.append(${frame});
  }).then(() => {${save("own.txt")}})`;
  await window.page.run(toBrowserText(script));
  const downloads = join(home, "Downloads");
  const saved = () => (existsSync(downloads) ? readdirSync(downloads).join() : "");
  await until(() => /^\w+\.txt(,\w+\.txt)*$/.test(saved())); // all that has begun is finished
  assert.equal(saved(), "own.txt");
});

test("an objecting page is left or closed only when its rules say so", async () => {
  const { page } = window;
  let asked = 0;
  let answer = false;
  page.rules.mayLeave = () => {
    asked++;
    return answer;
  };
  await page.run("mark = 1; onbeforeunload = (event) => event.preventDefault(); 1");
  // From a timer, so that run returns before the document is asked to go.
  await page.run("setTimeout(() => location.reload()); 1");
  await until(() => asked === 1);
  // The variable lives as long as its document does, so it shows that the reload was really held
  // back.
  assert.equal(await page.run("mark"), 1);
  assert.equal(await window.close(), false);

  await page.debugger.attach();
  await page.debugger.send("Page.close"); // as the user does it
  // The reload asked first, window.close() second, and this request of the browser's third.
  await until(() => asked === 3);
  assert.equal(await page.run("mark"), 1);

  answer = true;
  await page.run("setTimeout(() => location.reload()); 1");
  await until(() => asked === 4);
  // The new document knows neither the variable nor the handler that objects. From here on the
  // window's own mayClose decides.
  await until(async () => (await page.run("typeof mark")) === "undefined");
  window.mayClose = () => false;
  assert.equal(await window.close(), false);
  window.mayClose = () => true;
  assert.equal(await window.close(), true);
  assert.equal(pages.byId(page.id), undefined);
});

test("an objecting page is not asked about a navigation that is refused anyway", async () => {
  const { page } = window;
  const asked: string[] = [];
  page.rules = {
    // push gives the new length, which is at least 1, so the comparison notes the call and refuses
    // in one expression. mayLeave below does the same.
    mayNavigate: (url) => asked.push(url) === 0,
    wantsWindow() {},
    mayLeave: () => asked.push("leave") === 0,
  };
  await page.run("mark = 1; onbeforeunload = (event) => event.preventDefault(); 1");
  await page.run("setTimeout(() => { location.href = 'http://elsewhere.example/' }); 1");
  await until(() => asked.length === 1);
  await page.run("setTimeout(() => location.reload()); 1");
  await until(() => asked.length === 2);
  // The refused navigation left no "leave" before the reload, so the user would not be asked about
  // a step that can't happen.
  assert.deepEqual(asked, ["http://elsewhere.example/", "leave"]);
  assert.equal(await page.run("mark"), 1);
});

test("a page whose process died can be loaded again, and a browser that died starts again", async () => {
  const { page } = window;
  const crashed = once(page, "process-gone");
  await page.forceCrash();
  await crashed;
  // The same page object is used again after the crash. Only the end of the browser, below,
  // destroys it.
  const loaded = once(page, "dom-ready");
  await page.reload();
  await loaded;
  assert.equal(await page.run("document.links.length"), 1);

  const { browser } = await defaultSession.start();
  process.kill(browser.pid, "SIGKILL");
  await until(() => page.isDestroyed);
  const early = openWindow();
  // Kills the browser that the early window is just opening in, so a window that isn't ready must
  // notice the end as well.
  process.kill((await defaultSession.start()).browser.pid, "SIGKILL");
  await until(() => early.isDestroyed);
  const next = openWindow();
  await next.page.loadURL(`${ORIGIN}/start`);
  assert.equal(await next.page.run("document.links.length"), 1);
  // Numbers go on rising across browsers, so nothing tied to an old page can fall to a new one.
  assert.ok(next.page.id > page.id);
});

test("pages have only the permissions that the session grants their origin", async () => {
  const { page } = window;
  const state = (name: string) =>
    page.run(`navigator.permissions.query({ name: ${JSON.stringify(name)} }).then((s) => s.state)`);
  assert.equal(await state("microphone"), "denied");
  defaultSession.mayUse = (origin, permission) =>
    origin === "pages://allowed" && permission === "media";
  // The same documents under another host, hence another origin. It is granted the microphone,
  // asked for as "media", and nothing else.
  await page.loadURL("pages://allowed/");
  assert.equal(await state("microphone"), "granted");
  assert.equal(await state("geolocation"), "denied");
});

test("a page that waits for the next one isn't stuck, and its next one may be", async () => {
  const { page } = openWindow();
  page.patienceMs = 300; // before it is first asked for a sign of life
  await page.loadURL(`${ORIGIN}/start`);
  held = Promise.withResolvers();
  // An earlier test has left this true, and the wait below would end at once.
  asksForHeld = false;
  await page.run("setTimeout(() => { location.href = '/held' }); 0");
  await until(() => asksForHeld);
  let stops = 0;
  page.on("unresponsive", () => stops++);
  // Five times the page's patience of 300 ms. The old document can still answer during that time,
  // so a slow server must not count as a stuck page.
  await wait(1500);
  assert.equal(stops, 0);
  held.resolve();
  await until(() => page.getURL() === `${ORIGIN}/held`);
  // Not awaited, since the script blocks the new document for 1500 ms and the report has to come
  // during that time.
  page.run("for (const end = Date.now() + 1500; Date.now() < end; );").catch(() => {});
  await until(() => stops > 0);
});

/** What the browser is told of a window's place. */
async function placesOf(t: TestContext, options: WindowOptions) {
  const { root } = (await defaultSession.start()).browser;
  // Without a replacement the calls still reach the browser and are merely recorded, so the window
  // is really placed.
  const { mock } = t.mock.method(root, "call");
  await new Window(options).place();
  return mock.calls.flatMap(({ arguments: [method, about] }) =>
    method === "Browser.setWindowBounds" ? [(about as { bounds: object }).bounds] : [],
  );
}

test("a window that opens maximised isn't made as large as its least size: it would no longer be maximised", async (t) => {
  const minimum = { width: 1024, height: 640 };
  const size = { width: 900, height: 500 };
  const places = await placesOf(t, { ...size, isMaximized: true, minimum });
  // First the size it will have when it is no longer maximised, then the state. The minimum of
  // 1024 by 640 must not show up in place of 900 by 500.
  assert.deepEqual(places, [size, { windowState: "maximized" }]);
});

test("a window that is larger than the screen fills it", async (t) => {
  const [screen] = await workAreas();
  assert.ok(screen);
  const { width, height } = screen;
  // On a screen with 1000 usable pixels in height this asks for 1100. The height is cut to 1000
  // and the window is then maximised.
  const places = await placesOf(t, { width: 800, height: height + 100 });
  assert.deepEqual(places, [{ width: 800, height }, { windowState: "maximized" }]);
  // An exact fit is not larger than the screen, so it keeps its size and is not maximised.
  assert.deepEqual(await placesOf(t, { width, height }), [{ width, height }]);
});
