/*
 * Runs EditorToolHosts against real windows: one visible editor page and the hidden windows that
 * the hosts open when that page isn't serving. Pages answer calls with the method name plus "seen"
 * or "hidden", so a result tells which kind of window ran it. The tests must run in the order
 * written, since they share the editor page, the hosts and the growing lists of opened and gone
 * windows, and later counts include the windows of earlier tests.
 */
import assert from "node:assert/strict";
import test, { after, before } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { openEditorWindow } from "../../../tests/editor-window.ts";
import { until } from "../../../tests/processes.ts";
import type { Page } from "../../platform/browser/pages.ts";
import { defaultSession } from "../../platform/browser/session.ts";
import { allWindows, type Window } from "../../platform/browser/windows.ts";
import { pageBridge } from "../../shell/main-window.ts";
import { answerTools } from "../host/agent-ipc.ts";
import { asList, asRecord } from "../runtimes/loosely.ts";
import { EditorToolHosts } from "./editor-tool-hosts.ts";
import type { Patience } from "./editor-upstream.ts";
import { openToolHostWindow } from "./tool-host-window.ts";

const PATIENCE = { waitMs: 60_000, timeoutMs: 60_000 };
const SETTLE_MS = 500;
const HOUR_MS = 3_600_000;
/**
 * The space and the accented letter make the URL check below prove that the id is encoded on its
 * way into the address.
 */
const PROJECT = "trip é";

/** Answers with the method that it is asked and who was asked, or does what the method says. */
const SERVE = `
  const name = location.search ? "hidden" : "seen";
  const stop = tavrenDesktop.agents.serveTools(${JSON.stringify(PROJECT)}, async ({ id, method }) => {
    if (method === "fail") throw new Error("no such clip");
    if (method === "leave") location.pathname = "/en/studio/other";
    if (method === "hang" || method === "leave") return new Promise(() => {});
    if (method === "tavren/release") {
      await new Promise((saved) => setTimeout(saved, 100));
      localStorage.released = name;
    }
    return { handled: true, response: { jsonrpc: "2.0", id, result: method + " " + name } };
  });`;

const gone: number[] = [];
const opened: Page[] = [];
const toolHosts = new EditorToolHosts({
  settleMs: SETTLE_MS,
  open(projectId) {
    const window = openToolHostWindow(projectId, { bridge: pageBridge(), locale: "ko" });
    opened.push(window.page);
    return window;
  },
  gone: (pageId) => gone.push(pageId),
});
const hidden = () => allWindows().filter(({ page }) => page.isHidden);

async function ask(method: string, patience: Partial<Patience> = {}, hosts = toolHosts) {
  const request = { jsonrpc: "2.0", id: 1, method };
  const answer = await hosts.ask(PROJECT, request, { ...PATIENCE, ...patience });
  if (!answer?.handled) return answer;
  const { result } = answer.response ?? {};
  // Failures arrive as text content and give that text; the plain string that SERVE returns has no
  // content, so it is given as it is.
  return String(asRecord(asList(asRecord(result).content)[0]).text ?? result);
}

let editor: Window;
/** A page that asks for something synchronously is stuck until it has it. */
const isStuck = Promise.withResolvers<void>();
const held = Promise.withResolvers<void>();
before(async () => {
  answerTools({ toolHosts });
  defaultSession.schemes.handle("tavren-app", async ({ url }) => {
    if (url.endsWith("/held")) {
      isStuck.resolve();
      await held.promise;
    }
    // Hidden windows serve as soon as they load, while the editor page stays empty until a test
    // runs the same script in it.
    const page = url.includes("host=tools") ? `<script type="module">${SERVE}</script>` : "";
    return new Response(page, { headers: { "content-type": "text/html; charset=utf-8" } });
  });
  editor = await openEditorWindow();
});
after(() => toolHosts.closeAll());
/** Whatever a page says arrives before the answer to its next call. */
const HEARD = "tavrenDesktop.agents.claimProject('other')";
/**
 * The braces keep the script's constants local, so that it can run again in the same document;
 * only stop is left on window.
 */
const serve = () => editor.page.run(`{${SERVE} window.stop = stop; ${HEARD}}`);
const stopServing = () => editor.page.run(`stop(); ${HEARD}`);
test("a call reaches the page that has the project, and ends with its document", async () => {
  const ending = new EditorToolHosts();
  assert.equal(await ask("early", { waitMs: 0 }, ending), null);
  await ending.claim(PROJECT, editor.page);
  const waiting = ask("late", {}, ending);
  // Lets the call get as far as waiting for a page. Closed sooner, it would return null without
  // ever needing to be woken.
  await new Promise(setImmediate);
  ending.closeAll(); // or the studio would wait for it before it ends
  assert.equal(await Promise.race([waiting, wait(5000, "waits", { ref: false })]), null);
  await serve();
  assert.equal(await ask("tools/list"), "tools/list seen");
  assert.equal(await ask("fail"), "no such clip");
  assert.match(String(await ask("hang", { timeoutMs: 50 })), /^timeout: /);
  assert.match(String(await ask("cut", { signal: AbortSignal.abort() })), /^stopped: /);

  const cut = ask("hang");
  await editor.page.run("location.hash = 'panel'; 1"); // the same document goes on serving
  assert.equal(await ask("still there"), "still there seen");
  await editor.page.reload();
  assert.match(String(await cut), /^editor_closed: /);
});

test("an agent goes on in a hidden window until an editor wants the project", async (t) => {
  await serve();
  await stopServing();
  const now = Date.now();
  t.mock.method(Date, "now", () => now - HOUR_MS); // the computer's clock was wrong
  const left = performance.now();
  // Both calls wait out the settle time; the first to go on opens the window and the second finds
  // it there, hence one window.
  assert.deepEqual(await Promise.all([ask("one"), ask("two")]), ["one hidden", "two hidden"]);
  // The settle time counts from when the page stopped, slightly before left was read, so 400 of
  // the 500 ms are enough.
  assert.ok(performance.now() - left > SETTLE_MS * 0.8);
  assert.equal(opened.length, 1);
  assert.match(opened[0]?.getURL() ?? "", /\/ko\/studio\/trip%20%C3%A9\?host=tools$/);

  // Slowed to one a second, the 20 chained timers would take about 20 seconds, twice the limit
  // below.
  const timersMs = await opened[0]?.run(`new Promise((resolve) => {
    const start = performance.now();
    let left = 20;
    const next = () => (left-- ? setTimeout(next, 1) : resolve(performance.now() - start));
    next();
  })`);
  assert.ok(Number(timersMs) < 10_000, `20 timers took ${timersMs} ms`); // one a second when slowed

  // The hidden page saves this value 100 ms after it is asked to release, so a claim that settled
  // too early would not find it.
  const released = await editor.page.run(`tavrenDesktop.agents.claimProject("${PROJECT}")
    .then(() => localStorage.released)`);
  assert.equal(released, "hidden"); // it has put down its work
  assert.deepEqual([hidden().length, gone], [0, [opened[0]?.id]]);
  // Even with waitMs 0 the call waits, because the claim above still holds and grants the editor
  // its full claimMs.
  const waiting = ask("three", { waitMs: 0 });
  await serve();
  assert.equal(await waiting, "three seen");
  assert.equal(opened.length, 1);
});

test("a call that comes just as its project is closed runs in a hidden window", async () => {
  // The blocked page still counts as serving, so the call is sent to it. Once freed, it runs
  // stop() before it hears the call, leaves it unhandled, and ask looks for a page again.
  const left = editor.page.run(`{
    const request = new XMLHttpRequest();
    request.open("GET", "/held", false);
    request.send();
    stop();
  }`);
  await isStuck.promise;
  const late = ask("late");
  await wait(200); // until the page would hear it
  held.resolve();
  assert.equal(await late, "late hidden");
  await left;
  assert.equal(opened.length, 2);
});

test("a hidden window that fails, leaves or isn't needed goes, and the next call has another", async () => {
  const cut = ask("hang");
  // An answer here shows that the page is alive and that the hanging call went out before the
  // crash.
  await ask("ready");
  await opened[1]?.forceCrash();
  assert.match(String(await cut), /^editor_closed: /);
  assert.match(String(await ask("leave")), /^editor_closed: /);
  await until(() => hidden().length === 0);
  assert.equal(await ask("again"), "again hidden");
  toolHosts.drop(PROJECT);
  assert.equal(await ask("late", { waitMs: 0 }), null); // it would bring the project back
  // The four are the window released to the editor, the crashed one, the one that left and the
  // dropped one; gone was told once for each.
  assert.deepEqual([hidden().length, gone.length, opened.length], [0, 4, 4]);
});
