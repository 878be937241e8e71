/*
 * Tests `handle` from end to end in real windows: who is answered, how payloads are checked, how
 * faults are worded and what the update lock lets through. The tests share one window and run in
 * order, since its page is refused until the first test trusts it, and the later ones rely on
 * that. Calls go either through `tavrenDesktop` in the page or through `callFrom`, which speaks to
 * the socket itself and can therefore pick the frame. The handler for `projectsList` throws
 * whatever `fault` holds.
 */
import "../../tests/own-home.ts";
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { fileURLToPath } from "node:url";
import { registerSchemes } from "../platform/addresses.ts";
import { because } from "../platform/because.ts";
import { createBridge } from "../platform/browser/ipc.ts";
import { type Page, WORLD } from "../platform/browser/pages.ts";
import { defaultSession } from "../platform/browser/session.ts";
import { Window } from "../platform/browser/windows.ts";
import { encode } from "../platform/codec.ts";
import { registerIpcHandlers } from "./general-handlers.ts";
import { assertTrusted, handle, setAppLocked, trustPageContents } from "./handle.ts";
import { IPC } from "./ipc-table.ts";
import { mendableFault } from "./mendable-faults.ts";
import { UI_ORIGIN } from "./origins.ts";
import { appLanguage } from "./settings.ts";

/**
 * The scheme handler in `before` serves this origin too, so a refusal there doesn't come from a
 * page that failed to load.
 */
const FOREIGN_ORIGIN = "tavren-app://elsewhere";
const bridgeFile = fileURLToPath(new URL("../bridge/main.ts", import.meta.url));

/** What the bridge does, by hand, in any frame: a call over a socket that the document announced. */
async function callFrom(page: Page, frameId: string | undefined, channel: string) {
  await page.debugger.attach();
  const { frameTree } = await page.debugger.send("Page.getFrameTree");
  // Without a frame id the first child frame is taken, which is the iframe that the scheme handler
  // puts into the page.
  const { executionContextId } = await page.debugger.send("Page.createIsolatedWorld", {
    frameId: frameId ?? frameTree.childFrames?.[0]?.frame.id ?? "",
    worldName: WORLD,
  });
  // The name is announced through `tellShell` before the socket is opened with it as its query.
  // The payload is always `{}`. `awaitPromise` holds the evaluation until the first message or an
  // error settles the promise.
  const { result } = await page.debugger.send("Runtime.evaluate", {
    contextId: executionContextId,
    awaitPromise: true,
    expression: `new Promise((resolve) => {
      const name = crypto.randomUUID();
      tellShell(JSON.stringify({ hello: name }));
      const socket = new WebSocket("ws://" + location.host + "/.application/socket?" + name);
      socket.onopen = () => socket.send(${JSON.stringify(`0${encode(["call", 1, channel, {}]).text}`)});
      socket.onmessage = ({ data }) => resolve(data);
      socket.onerror = () => resolve("no socket");
    })`,
  });
  await page.debugger.detach();
  // The first character goes before the rest is parsed, just as the call is sent with a "0" in
  // front. The last item of the nested answer is the error's message. "no socket" isn't JSON once
  // cut, so a failed connection throws here and can't pass for a refusal.
  return JSON.parse(result.value.slice(1))[1][0].at(-1);
}

async function openWindow(origin: string) {
  const bridge = createBridge(defaultSession, origin, bridgeFile);
  const window = new Window({ width: 800, height: 600, bridge });
  await window.page.loadURL(`${origin}/en/studio`);
  return window;
}

/**
 * Builds an error with the fields of a Node file system error: `refusal("EIO")` has the message
 * "EIO: write", the code "EIO" and the path "/a.mp4".
 */
const refusal = (code: string) =>
  Object.assign(new Error(`${code}: write`), { code, syscall: "write", path: "/a.mp4" });
/**
 * What a handler throws, and what a page gets for it in Japanese. The first rows come back
 * unchanged; the others become advice, some with the path or the original words in brackets behind
 * it.
 */
const faults: [thrown: Error, shown: string][] = [
  [new Error("the film has no sound"), "the film has no sound"],
  ...["upload_failed: timed out", "ffprobe 1: a.mp4: no space left"].map(
    (said): [Error, string] => [new Error(said), said], // by their beginning pages know them
  ),
  [new Error("the page did not answer in time"), "the page did not answer in time"],
  [refusal("ENOSPC"), "ディスクがいっぱいです。空き容量を増やしてから、もう一度お試しください。"],
  [refusal("EROFS"), 'ディスクは読み取り専用です。別の場所を選択してください。 ("/a.mp4")'],
  [
    refusal("EACCES"),
    'システムがアクセスを拒否しています。読み書きを許可してから、もう一度お試しください。 ("/a.mp4")',
  ],
  [
    refusal("EIO"),
    'ディスクでエラーが発生したか、クラウドにしかないファイルを取得できません。接続を確認してから、もう一度お試しください。 ("/a.mp4")',
  ],
  [
    because("a.mp4", mendableFault("disk.silent")),
    "a.mp4: ディスクが応答しません。接続を確認してから、もう一度お試しください。",
  ],
  [
    new TypeError("fetch failed: getaddrinfo ENOTFOUND films.example"),
    "インターネットに接続できないか、サイトが応答しません。接続を確認してから、もう一度お試しください。 (fetch failed: getaddrinfo ENOTFOUND films.example)",
  ],
  [
    new Error("demucs could not be downloaded (offline): fetch failed"),
    "インターネットに接続できないか、サイトが応答しません。接続を確認してから、もう一度お試しください。 (demucs could not be downloaded (offline): fetch failed)",
  ],
  [
    new Error("demucs needs 9 bytes and the disk has 7 free"),
    "ディスクがいっぱいです。空き容量を増やしてから、もう一度お試しください。 (demucs needs 9 bytes and the disk has 7 free)",
  ],
  [
    new Error("a.mp4 changed while it was read: try again"),
    "a.mp4 は読み込み中に変更されました。もう一度お試しください。",
  ],
];

/** What can be done about it, and what is said of it, which stays behind that. */
const advised: [advice: string, ...said: string[]][] = [
  [
    "処理が予期せず終了したか、時間がかかりすぎました。もう一度お試しください。",
    "the model process ended (137)",
    "encoding stopped: Cannot allocate memory",
    "the export windows did not start in time",
    "the inspection expired; inspect the skill again before loading",
  ],
  [
    "ファイルを読み込めません。破損しているか、一部が欠けている可能性があります。もう一度コピーまたはダウンロードしてください。",
    "a.wav was cut off, so the rest of its sound is missing: copy or download it again",
    "the video could not be read",
  ],
  [
    "ファイルまたはフォルダが見つかりません。元の場所に戻すか、別の場所を選択してください。",
    "ENOENT: no such file or directory, open '/stick/film.mp4'",
    "a.mp4 is no longer there: it was moved or deleted",
    "this project was removed",
  ],
  [
    "エージェントが作成したページにエラーがあるか、描画に時間がかかりすぎています。エージェントに修正を依頼してください。",
    "code stage frame error at t=2: title is not defined",
  ],
  [
    "インターネットに接続できないか、サイトが応答しません。接続を確認してから、もう一度お試しください。",
    "the operation was aborted due to timeout",
    "rife could not be downloaded (damaged): the file does not match its pin",
  ],
  [
    "すでに作成され、クレジットが消費されている可能性があります。もう一度試す前に、プロジェクトとクレジットを確認してください。",
    "upstream 503: busy. It may have been made and charged all the same: tell the creator before you call it again.",
  ],
  [
    "音声がありません。音声を追加するか、ビデオとして書き出してください。",
    "there is no sound to export",
  ],
];
// Each of the 14 phrases adds two rows: the bare words, which gain the advice, and the finished
// text, which must not be wrapped a second time.
for (const [advice, ...said] of advised) {
  for (const words of said) {
    const shown = `${advice} (${words})`;
    // What a window that draws for another one has been told stays so.
    faults.push([new Error(words), shown], [new Error(shown), shown]);
  }
}

/**
 * Has two lines because `handlerFailed` logs only the first, while the page must get both. The
 * second test needs this value, so it has to run before the third, which overwrites it.
 */
let fault = new Error("the first line\nand a second");
let window: Window;
before(async () => {
  registerSchemes([{ scheme: "tavren-app" }]);
  defaultSession.schemes.handle("tavren-app", ({ url }) => {
    // The inner page stays empty; with an iframe of its own it would nest again.
    const body = url.endsWith("/inner") ? "" : '<iframe src="/inner"></iframe>';
    return new Response(body, { headers: { "content-type": "text/html" } });
  });
  registerIpcHandlers({ agentsReady: () => false });
  // Reads `fault` at the time of the call, so a test changes the error by assigning the variable.
  handle(IPC.projectsList, () => {
    throw fault;
  });
  window = await openWindow(UI_ORIGIN);
});
after(() => defaultSession.close());

const call = (script: string) => window.page.run(script);

test("only the main frame of a trusted page on the UI origin is answered", async () => {
  const { page } = window;
  const refused = { message: "IPC rejected" };
  // The main frame and the origin are right here, so only the missing trust can be the reason.
  await assert.rejects(call("tavrenDesktop.allowSleep(1)"), refused);

  trustPageContents(page);
  assert.equal(await call("tavrenDesktop.allowSleep(1)"), undefined);
  // The subframe sends `{}`, which has no id. That it hears "IPC rejected" and not of an invalid
  // payload shows that the caller is checked first.
  assert.equal(await callFrom(page, undefined, IPC.powerAllow), "IPC rejected");

  const elsewhere = await openWindow(FOREIGN_ORIGIN);
  // With the page trusted and its main frame calling, the origin alone is left to refuse it.
  trustPageContents(elsewhere.page);
  assert.equal(await elsewhere.page.run("typeof tavrenDesktop"), "undefined");
  assert.equal(
    await callFrom(elsewhere.page, elsewhere.page.targetId, IPC.powerAllow),
    "IPC rejected",
  );

  // Taken while the window still exists. A destroyed page can't send a call, so `assertTrusted` is
  // called directly.
  const { mainFrame: frame } = elsewhere.page;
  await elsewhere.destroy();
  assert.throws(() => assertTrusted({ page: elsewhere.page, frame }, IPC.powerAllow), refused);
});

test("a refusal names the channel and the place of the fault, and a handler's error is its own", async () => {
  const at = "invalid payload for desktop:power:allow";
  await assert.rejects(call("tavrenDesktop.allowSleep()"), { message: `${at} at id` });
  // NaN passes as a number in TypeScript, so it takes the schema to turn it away, at the same path
  // as a missing id.
  await assert.rejects(call("tavrenDesktop.allowSleep(Number.NaN)"), { message: `${at} at id` });
  assert.equal(
    await callFrom(window.page, window.page.targetId, IPC.projectsList),
    "the first line\nand a second",
  );
});

test("what creators can do about a fault is told in their language", async (t) => {
  // The chosen language outlives the test, so it is set back even when an assertion fails halfway.
  t.after(() => appLanguage().choose("en"));
  const told = (thrown: Error) => {
    fault = thrown;
    return callFrom(window.page, window.page.targetId, IPC.projectsList);
  };
  appLanguage().choose("ja");
  for (const [thrown, shown] of faults) assert.equal(await told(thrown), shown);
  appLanguage().choose("en"); // in which pages know them by their words
  // In English even the errors that gain advice in Japanese must arrive word for word.
  for (const [thrown] of faults) assert.equal(await told(thrown), thrown.message);
});

test("under the update lock a bad payload reads like a good one, and the log stays open", async () => {
  setAppLocked({ error: "app_update_required", min: "2", latest: null, download: "" });
  try {
    // The id is missing, yet the page hears of the update: the lock is checked before the payload.
    await assert.rejects(call("tavrenDesktop.allowSleep()"), { message: "update required" });
    // `appLog` is in `OPEN_WHILE_LOCKED`, so the call gets past the lock and fails only at its
    // empty payload.
    assert.equal(
      await callFrom(window.page, window.page.targetId, IPC.appLog),
      `invalid payload for ${IPC.appLog} at scope`,
    );
  } finally {
    // The lock is one variable for the whole module and would otherwise stay set after a failed
    // assertion.
    setAppLocked(undefined);
  }
});
