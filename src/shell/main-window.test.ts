/*
 * Drives a main window in a running browser through crashes, reloads, hangs, a killed browser and
 * quitting, with a scheme handler here serving the editor. The tests share `page`, `quits`,
 * `faults` and the running work, and depend on their order: work begun in one is still asked about
 * in later ones. Dialogs are replaced by functions that answer or hold the question.
 */
import "../../tests/own-home.ts";
import assert from "node:assert/strict";
import { once } from "node:events";
import { after, before, test } from "node:test";
import { until } from "../../tests/processes.ts";
import { registerIpcHandlers } from "../core/general-handlers.ts";
import { guardPageContents } from "../core/page-guards.ts";
import { workEndedFor, workStarted, workToLose } from "../core/running-work.ts";
import { registerSchemes } from "../platform/addresses.ts";
import { app } from "../platform/app.ts";
import { type Page, pages } from "../platform/browser/pages.ts";
import { defaultSession } from "../platform/browser/session.ts";
import type { Window } from "../platform/browser/windows.ts";
import { type Question, replaceDialogs } from "../platform/dialogs.ts";
import { run } from "../platform/run.ts";
import { confirmLeave } from "./leave-question.ts";
import { createMainWindow, getMainWindow, type WindowDeps } from "./main-window.ts";

/**
 * Tests set `mark` in a document before acting on it. A new document lacks it, which tells a
 * reload from the page that was there.
 */
const IS_NEW_EDITOR = "typeof tavrenDesktop === 'object' && typeof mark === 'undefined'";

let page: Page;
let isReachable = true;
let quits = 0;
const faults: unknown[] = [];
/**
 * Holds back the answer to `/held`, so a page that requests it synchronously stays stuck until
 * this resolves.
 */
let held = Promise.withResolvers<void>();

/**
 * A script can fail while the page is crashed or changing documents; that counts as not yet.
 */
const untilInPage = (script: string) => until(() => page.run(script).catch(() => false));

async function pressKeys(keys: string) {
  const toEditor = ["search", "--onlyvisible", "--name", "^Editor$", "windowfocus"];
  await run("xdotool", [...toEditor, "key", keys], AbortSignal.timeout(10_000));
}

/** Answers the boxes that have this button, and gives those that there were. */
function answerWith(button: string): Question[] {
  const asked: Question[] = [];
  replaceDialogs({
    async messageBox(question) {
      const answer = question.buttons.indexOf(button);
      // Other boxes are cancelled and left out of the list, so its length counts only the expected
      // question.
      if (answer < 0) return question.cancelId;
      asked.push(question);
      return answer;
    },
  });
  return asked;
}

const deps: WindowDeps = {
  workToLose,
  onRendererGone: (ownerId) => workEndedFor(ownerId, "page"),
  failed: (error) => faults.push(error),
};

before(async () => {
  registerSchemes([{ scheme: "tavren-app" }]);
  defaultSession.schemes.handle("tavren-app", async ({ url }) => {
    if (!isReachable) throw new Error("the editor is away");
    if (url.endsWith("/held")) await held.promise;
    return new Response("<title>Editor</title>Editor", {
      headers: { "content-type": "text/html" },
    });
  });
  registerIpcHandlers({ agentsReady: () => false });
  // Listens before the window is made, so that its first page is guarded too. Pages other than the
  // main window's leave without a question.
  pages.on("created", (page) => {
    guardPageContents(page, () => {
      const window = getMainWindow();
      return window?.page !== page || confirmLeave(window);
    });
  });
  app.quitOnSignals();
  app.on("will-quit", (event) => {
    quits++;
    // Holding the quit keeps the test process alive while `quits` counts the attempts.
    event.hold();
  });
  ({ page } = createMainWindow(deps));
  await untilInPage(IS_NEW_EDITOR);
});
after(() => defaultSession.close());

test("the third crash in a row shows the offline page, which leads back when the editor is there", async () => {
  const isOffline = "document.links[0]?.innerText === 'Retry' && typeof mark === 'undefined'";
  // The editor stays reachable during all three crashes, so the offline page comes from the crash
  // count, not from a failed load.
  for (const next of [IS_NEW_EDITOR, IS_NEW_EDITOR, isOffline]) {
    await page.run("mark = 1");
    await page.forceCrash();
    await untilInPage(next);
  }
  isReachable = false;
  // Marking the offline page proves that the next one was loaded anew after the failed retry.
  await page.run("mark = 1; document.links[0].click()");
  await untilInPage(isOffline);
  isReachable = true;
  await page.run("document.links[0].click()");
  await untilInPage(IS_NEW_EDITOR);
  assert.equal(await page.run("tavrenDesktop.allowSleep(1)"), undefined);
});

test("a reload and a close ask about the work that they would end", async () => {
  // The reload asks by page and names only the export; the close asks by window and names the
  // agent's work too.
  workStarted(page.id, "1", "export");
  workStarted(page.id, "2", "agent");
  await page.run("mark = 1; onbeforeunload = (event) => event.preventDefault(); 1");
  const asked = answerWith("Stay");
  await pressKeys("F5");
  // While one question is open, `confirmLeave` says no without a box, so the close has to come
  // after this one.
  await until(() => asked.length === 1);
  await page.debugger.attach();
  await page.debugger.send("Page.close"); // as the creator does it
  await until(() => asked.length === 2);
  const stops = "If you leave now, these stop and are not kept:\nThe video being exported";
  assert.deepEqual(
    asked.map(({ detail }) => detail),
    [stops, `${stops}\nWhat an agent is in the middle of`],
  );
  assert.equal(await page.run("mark"), 1);

  // The yes to the reload still holds when `onbeforeunload` objects, so the guard's call to
  // `confirmLeave` returns true without a second box.
  const askedAgain = answerWith("Leave");
  await pressKeys("ctrl+shift+r");
  await untilInPage(IS_NEW_EDITOR);
  assert.equal(askedAgain.length, 1); // the page's own objection is answered too
  assert.deepEqual(workToLose({ window: page.id }), ["agent"]);
});

test("the question about a stuck page goes when the page recovers, and can load it again", async () => {
  page.patienceMs = 100;
  const stick = async () => {
    held = Promise.withResolvers();
    // The timer lets `page.run` return before the synchronous request blocks the page.
    await page.run(`mark = 1; setTimeout(() => {
      const request = new XMLHttpRequest();
      request.open("GET", "/held", false);
      request.send();
    }); 1`);
  };
  await stick();
  const withdrawn = Promise.withResolvers<void>();
  replaceDialogs({
    async messageBox({ signal, cancelId }) {
      // Releases the page only once the question is up, so the abort awaited next comes from the
      // recovery.
      held.resolve();
      await once(signal as AbortSignal, "abort");
      withdrawn.resolve();
      return cancelId;
    },
  });
  await withdrawn.promise;
  assert.equal(await page.run("mark"), 1);

  // This request is never released: the reload has to work while the page is still stuck.
  await stick();
  answerWith("Reload");
  await untilInPage(IS_NEW_EDITOR);
});

test("a browser that dies leaves the window where it was, and the work of agents", async () => {
  await page.run("history.pushState(0, '', '/en/studio/film')");
  // The window reopens at the last address it was told of, so the browser must not die before this
  // one arrives.
  await until(() => page.getURL().endsWith("/film"));
  workStarted(page.id, "3", "agent");
  process.kill((await defaultSession.start()).browser.pid, "SIGKILL");
  await until(() => getMainWindow()?.page !== page);
  // The reopened window has a new page object, which the later tests need.
  ({ page } = getMainWindow() as Window);
  await untilInPage(`${IS_NEW_EDITOR} && location.pathname === '/en/studio/film'`);
  // Items 2 and 3 are both agent work begun under the old page's id; the new window names the kind
  // once.
  assert.deepEqual(workToLose({ window: page.id }), ["agent"]);
  assert.equal(quits, 0);
});

test("who asks twice to quit is not held up by the question of the first time", async () => {
  const asked = Promise.withResolvers<Question>();
  // The agent's work makes the first quit ask, and this box stays open until its signal aborts.
  replaceDialogs({
    async messageBox(question) {
      asked.resolve(question);
      await once(question.signal as AbortSignal, "abort");
      return question.cancelId;
    },
  });
  process.emit("SIGINT", "SIGINT");
  await asked.promise;
  assert.equal(quits, 0);
  process.emit("SIGINT", "SIGINT");
  await until(() => quits > 0);
  const before = quits;
  app.quit(); // as the end of the last tasks does it
  await until(() => quits > before);
});

test("quitting while the window opens is no fault", async () => {
  await getMainWindow()?.destroy();
  const window = createMainWindow(deps);
  // Closing the session meanwhile may make `ready` reject; the window's `closed` handler must not
  // report that as a failure.
  await Promise.all([window.close(), defaultSession.close()]);
  await window.page.ready.catch(() => {});
  assert.deepEqual(faults, []);
});
