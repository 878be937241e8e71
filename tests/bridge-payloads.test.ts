/*
 * Checks what crosses between an editor page and the main process: the payload each call sends,
 * the members a page is offered, and the progress it hears. Handlers note what arrives in one
 * shared queue, and each test of a call takes its own entry off the front, so these tests have to
 * run one after another. Separations are held open by ticket until a test ends them. The info must
 * be answerable before the window opens, for the page builds its members from it.
 */
import "./own-home.ts"; // first: the browser's profile lies there
import assert from "node:assert/strict";
import { before, test } from "node:test";
import type { DesktopInfo } from "../src/core/desktop-info.ts";
import { type Channel, IPC } from "../src/core/ipc-table.ts";
import { UI_ORIGIN } from "../src/core/origins.ts";
import { answerNow, handle, send } from "../src/platform/browser/ipc.ts";
import type { Page } from "../src/platform/browser/pages.ts";
import { defaultSession } from "../src/platform/browser/session.ts";
import { openEditorWindow } from "./editor-window.ts";
import { until } from "./processes.ts";

const S = "tavren2:0:1";
/** What a page calls, and what then reaches the main process. */
const calls: [script: string, channel: Channel, payload: unknown][] = [
  [`measure.speech("${S}")`, IPC.measure, { sig: S, op: "speech" }],
  [
    `measure.speech("${S}", { start: 0, end: 1 }, "t")`,
    IPC.measure,
    { sig: S, op: "speech", range: { start: 0, end: 1 }, ticket: "t" },
  ],
  [
    `frameScans.mouths("${S}", new Float32Array([0, 0.5]), "")`,
    IPC.framesScan,
    { sig: S, kind: "mouths", times: [0, 0.5] },
  ],
  [`frameSearchIndex("${S}", 1)`, IPC.framesIndex, { sig: S, step: 1 }],
  [
    `overlayCapture.frame("0123456789abcdef01234567", 1)`,
    IPC.overlayCaptureFrame,
    { sessionId: "0123456789abcdef01234567", t: 1 },
  ],
  [
    `codeStage.resolveUrl("p", "edit/a.html")`,
    IPC.codeStageResolve,
    { projectId: "p", entry: "edit/a.html" },
  ],
  [
    `hostVideo.frame("s", 1, "t", false)`,
    IPC.hostVideoFrame,
    { source: "s", time: 1, ticket: "t" },
  ],
  [`documents.create("p", "")`, IPC.projectDocumentsCreate, { id: "p", title: "" }],
  [`documents.create("p")`, IPC.projectDocumentsCreate, { id: "p" }],
  [`connectors.list()`, IPC.connectorsList, {}],
  [`connectors.connect("site")`, IPC.connectorsConnect, { platform: "site" }],
  [
    `connectors.connect("site", { transport: "electron", unattachedAuth: false })`,
    IPC.connectorsConnect,
    { platform: "site", transport: "electron", unattachedAuth: false },
  ],
  [`connectors.openWorkbench()`, IPC.connectorsOpenWorkbench, {}],
  [`skills.themes()`, IPC.themesList, {}],
  [`skills.list()`, IPC.skillsList, undefined],
  [
    `browser.navigated("r", { error: "failed", tabId: "t" })`,
    IPC.browserNavigated,
    { requestId: "r", result: { error: "failed" } },
  ],
  [
    `browser.navigated("r", { tabId: "t", guestPageId: 7 })`,
    IPC.browserNavigated,
    { requestId: "r", result: { tabId: "t", webContentsId: 7 } },
  ],
  [
    `browser.tabs("p", [{ tabId: "t", webContentsId: null, url: "", title: "", active: true, icon: 1 }], true)`,
    IPC.browserTabs,
    {
      projectId: "p",
      tabs: [{ tabId: "t", webContentsId: null, url: "", title: "", active: true }],
      shown: true,
    },
  ],
  [`telemetry.track("feature_used")`, IPC.telemetryTrack, { event: "feature_used" }],
];

/**
 * Filled by the handlers and emptied by the tests; an entry left over would be taken for the next
 * call's.
 */
const arrived: { channel: string; payload: unknown }[] = [];
/** Ends the work of one ticket. */
const separations = new Map<unknown, () => void>();
let page: Page;
before(async () => {
  // Several calls share a channel, so the set gives each channel one handler.
  for (const channel of new Set(calls.map(([, channel]) => channel))) {
    handle(channel, (_caller, payload) => arrived.push({ channel, payload }));
  }
  for (const channel of [IPC.voiceSeparate, IPC.stemsSeparate]) {
    handle(channel, (_caller, request) => {
      const { ticket } = request as { ticket: string };
      // The page's call stays pending until the test calls the function kept under its ticket.
      return new Promise<void>((resolve) => separations.set(ticket, resolve));
    });
  }
  const info: Partial<DesktopInfo> = {
    uiOrigin: UI_ORIGIN,
    clipImage: true,
    faces: true,
    separation: true,
    stems: true,
    videoQuality: ["denoise"],
    modelStore: [],
    platform: "linux",
  };
  answerNow(IPC.getInfo, () => info);
  ({ page } = await openEditorWindow());
});

// The table also fixes how arguments are tidied on the way. An empty ticket and a false last
// argument are left out, a Float32Array becomes a plain list, guestPageId arrives as
// webContentsId, and unknown fields such as icon are dropped. The comparison is strict, so a title
// that wasn't given must be absent, while an empty one must be kept.
for (const [script, channel, payload] of calls) {
  test(`sent by ${script}`, async () => {
    // With void the page doesn't wait for an answer; what counts is what arrived.
    await page.run(`void tavrenDesktop.${script}`);
    assert.deepEqual(await until(() => arrived.shift()), { channel, payload });
  });
}

test("a page finds what this computer can do, and nothing else", async () => {
  const members = (await page.run("Object.keys(tavrenDesktop)")) as string[];
  // The members that depend on the info come before appVersion. The info here names no person
  // model, so no matte call is among them.
  const modelsOf = members.slice(0, members.indexOf("appVersion"));
  assert.deepEqual(modelsOf, [
    "frameSearchImage",
    "frameSearchIndex",
    "frameScans",
    "faceModels",
    "modelStore",
    "videoQuality",
  ]);
  // The store's list is empty, and a package it doesn't list counts as ready.
  assert.equal(await page.run(`tavrenDesktop.modelStore.ready("frame-search")`), true);
  // The assignment must leave the member as it was, so a script in the page can't replace it.
  assert.equal(await page.run("tavrenDesktop.log = 1; typeof tavrenDesktop.log"), "function");
});

test("two separations on one channel hear of their own progress only", async () => {
  await page.run(`(() => {
    window.heard = { a: [], b: [] };
    const { separate, separateStems } = tavrenDesktop.voice;
    window.work = [separate({ ticket: "a" }, (share) => heard.a.push(share)),
      separateStems({ ticket: "b" }, (share) => heard.b.push(share))];
  })()`);
  // Progress told before both calls have arrived might find no one listening, so the test waits
  // for both tickets.
  await until(() => separations.size === 2);
  const tell = (ticket: string, fraction: number) =>
    send(page, IPC.voiceSeparateProgress, { ticket, fraction });
  tell("a", 0.25);
  tell("b", 0.5);
  separations.get("a")?.();
  // Waits until the page itself has seen the end of a. The 0.75 told afterwards must then go
  // unheard, while b, still at work, hears its 1.
  await page.run("work[0]");
  tell("a", 0.75);
  tell("b", 1);
  separations.get("b")?.();
  await page.run("work[1]");
  assert.deepEqual(await page.run("heard"), { a: [0.25], b: [0.5, 1] });
});

test("a page that draws a long film lets go of what it has loaded", async () => {
  let loads = 0;
  // With no-cache a stored answer has to be checked with its source before it is used again. That
  // the second showing causes no load therefore means the page still held the picture itself.
  const headers = { "content-type": "image/svg+xml", "cache-control": "no-cache" };
  defaultSession.schemes.handle("tavren-app", () => {
    loads++;
    return new Response(`<svg xmlns="http://www.w3.org/2000/svg" width="4" height="4"/>`, {
      headers,
    });
  });
  const show = () => page.run(`Object.assign(new Image(), { src: "/still.svg" }).decode()`);
  await show();
  await show();
  assert.equal(loads, 1);
  await page.run("tavrenDesktop.nativeExport.clearCache()");
  // The clearing may take effect after the call has returned, so the picture is shown until it has
  // been loaded a second time.
  await until(async () => {
    await show();
    return loads === 2;
  });
});
