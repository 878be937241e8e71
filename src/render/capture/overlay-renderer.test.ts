/*
 * Draws small pages through one shared OverlayRenderer and reads single pixels of the RGBA frames
 * that come back. A page can be given a `pose` script, which gets the frame's number as n, 30 for
 * second 1; the page draws that number, and numberIn reads it back to tell which moment a frame
 * really shows. Sessions belong to an owner and an id, and the tests close what they opened, since
 * the last one expects no scratch folder to be left. The scheme handler set up first answers the
 * pages' requests, two of them late on purpose.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { numberIn, overlayPage, pixelAt } from "../../../tests/overlay-page.ts";
import { home } from "../../../tests/own-home.ts";
import { programsFor, until } from "../../../tests/processes.ts";
import { registerSchemes } from "../../platform/addresses.ts";
import { closeNamedSessions } from "../../platform/browser/named-session.ts";
import { defaultSession } from "../../platform/browser/session.ts";
import { PaintedPage } from "../../platform/painting/painted-page.ts";
import { WorkFolders } from "../work-folders/work-folders.ts";
import { createWorkProtocolHandler } from "../work-folders/work-scheme.ts";
import { OverlayRenderer } from "./overlay-renderer.ts";

process.env.TMPDIR = home; // other tests draw overlays too
const OWNER = 1;
const SIZE = { width: 320, height: 180 };
const workFolders = new WorkFolders();
const files = createWorkProtocolHandler(workFolders, { mimeFor: () => "image/png" });
/**
 * Stays pending until the test of the late background resolves it, so that page is first captured
 * without its picture.
 */
const latePicture = Promise.withResolvers<Response>();
const overlays = new OverlayRenderer({
  workFolders,
  loadAnimationLibrary: async () => Buffer.from("window.library = 30"),
});

before(() => {
  registerSchemes([{ scheme: "tavren-work" }, { scheme: "tavren-app" }]);
  defaultSession.schemes.handle("tavren-work", async (request) => {
    if (request.url.endsWith("/slow.woff2")) await wait(100); // and then there is none
    return request.url.endsWith("/late.svg") ? latePicture.promise : files(request);
  });
});
after(async () => {
  await overlays.closeAll();
  await closeNamedSessions();
});

/**
 * The shared folder may not exist yet, which counts as empty.
 */
const scratchFolders = () => {
  const shared = join(home, "tavren-overlay");
  return existsSync(shared) ? readdirSync(shared) : [];
};

test("every frame is the asked one, however the page comes to it", async () => {
  // The right number comes at once, after a timer or after an animation frame, depending on n % 3.
  // A frame captured too early would show 255 - n instead.
  const pose = `
    draw(255 - n); // a wrong picture first
    if (n % 3 === 1) await new Promise((resolve) => setTimeout(resolve, 20));
    if (n % 3 === 2) await new Promise(requestAnimationFrame);
    if (n === 7) throw new Error("torn");`;
  const id = await overlays.open(OWNER, { ...SIZE, html: overlayPage({ pose }) });
  const asked = [0, 29, 3, 3, 200, 1, 7, 1, 199, 7, 199, 2, 5, 4];
  // All are asked for without waiting, so the calls overlap. The times repeat and run backwards,
  // and the frames after a failed 7 must still be right.
  const frames = asked.map((n) => overlays.captureFrame(OWNER, id, n / 30));
  for (const [i, frame] of (await Promise.allSettled(frames)).entries()) {
    if (asked[i] === 7) {
      assert.match(String((frame as PromiseRejectedResult).reason), /torn/);
      continue;
    }
    assert.equal(frame.status, "fulfilled");
    assert.equal(numberIn(frame.value, SIZE.width), asked[i], `frame ${i}`);
    // Colours aren't multiplied by alpha: if they were, none could exceed the alpha of 128, and
    // red is 199.
    assert.deepEqual(pixelAt(frame.value, SIZE.width, 10, 50), [199, 100, 50, 128]);
    assert.deepEqual(pixelAt(frame.value, SIZE.width, 300, 170), [0, 0, 0, 0]);
  }
  await overlays.close(OWNER, id);
});

test("a page that can be posed only once it was drawn is posed again", async () => {
  // The first pose can only draw 0, as isDrawn is set in the next animation frame. Getting 30
  // proves that the page was posed a second time.
  const pose = "if (!window.isDrawn) { requestAnimationFrame(() => { isDrawn = true }); n = 0 }";
  const id = await overlays.open(OWNER, { ...SIZE, html: overlayPage({ pose }) });
  assert.equal(numberIn(await overlays.captureFrame(OWNER, id, 1), SIZE.width), 30);
  await overlays.close(OWNER, id);
});

test("a frame that its browser never gives comes from a new one", async (t) => {
  const id = await overlays.open(OWNER, { ...SIZE, html: overlayPage() });
  // Hangs the first capture on a promise that never settles. With `times: 1` the next call reaches
  // the real method, so the retry can succeed.
  const never = function (this: PaintedPage) {
    return this.run("new Promise(() => {})") as ReturnType<PaintedPage["capture"]>;
  };
  t.mock.method(PaintedPage.prototype, "capture", never, { times: 1 });
  assert.equal(numberIn(await overlays.captureFrame(OWNER, id, 1), SIZE.width), 30);
  assert.equal(numberIn(await overlays.captureFrame(OWNER, id, 2), SIZE.width), 60);
  await overlays.close(OWNER, id);
});

test("a frame is asked for once, and what the page flushes belongs to it", async () => {
  const more = `<script>
    let flushed = 0;
    window.__hfFlushFrames = async () => { await new Promise(setTimeout); draw(++flushed); };
  </script>`;
  const id = await overlays.open(OWNER, { ...SIZE, html: overlayPage({ more }) });
  const shown = async (t: number, blocks?: string[]) =>
    numberIn(await overlays.captureFrame(OWNER, id, t, blocks), SIZE.width);
  // Only differences count from here, as flushes may have happened while the page opened. Other
  // blocks at the same time cause no new flush; going to second 2 and back to 1 causes one each.
  const first = await shown(1);
  assert.deepEqual(
    [await shown(1, ["number"]), await shown(2), await shown(1)],
    [...[first, first + 1, first + 2]],
  );
  await overlays.close(OWNER, id);
});

test("blocks come and go, and what didn't change isn't drawn again", async () => {
  const id = await overlays.open(OWNER, { ...SIZE, html: overlayPage() });
  const frame = (n: number, blocks?: string[]) => overlays.captureFrame(OWNER, id, n / 30, blocks);
  // An empty list hides all blocks, while leaving the list out shows them all.
  const none = await frame(1, []);
  assert.ok(none.every((byte) => byte === 0));
  const both = await frame(1);
  assert.equal(numberIn(both, SIZE.width), 1);
  // Strict equality of buffers means the very same object, so the earlier frame was handed out
  // again.
  assert.equal(await frame(1), both);
  const half = await frame(1, ["half"]);
  assert.deepEqual([numberIn(half, SIZE.width), pixelAt(half, SIZE.width, 10, 50)[3]], [NaN, 128]);
  assert.equal(await frame(9, ["half"]), half); // what moved isn't in sight
  await assert.rejects(overlays.captureFrame(2, id, 0), {
    message: "unknown or closed overlay capture session",
  });
  // Closing with a foreign owner does nothing: the session still gives frame 12 afterwards.
  await overlays.close(2, id);
  assert.equal(numberIn(await frame(12), SIZE.width), 12);
  await overlays.close(OWNER, id);
});

test("a change of style of equal length is seen, and a film is drawn anew each time", async () => {
  const pose = `document.querySelector("style").textContent += n % 2 ? "b{color:red}" : "b{top:90px}";`;
  const id = await overlays.open(OWNER, { ...SIZE, html: overlayPage({ pose }) });
  const at = async (t: number) => {
    const rgba = await overlays.captureFrame(OWNER, id, t, ["half"]);
    return pixelAt(rgba, SIZE.width, 10, 100)[3];
  };
  // At n = 1 only the text colour changes and row 100 stays empty. At n = 2 the block moves down
  // to 90px and covers that row.
  assert.deepEqual([await at(1 / 30), await at(2 / 30)], [0, 128]);

  const more = '<div data-composition-id="film"><video></video></div>';
  const film = await overlays.open(OWNER, { ...SIZE, html: overlayPage({ more }) });
  const first = await overlays.captureFrame(OWNER, film, 0);
  // The time is the same, yet a new buffer must come, as a video may change without the page's
  // doing.
  assert.notEqual(await overlays.captureFrame(OWNER, film, 0), first);
  await overlays.closeAllFor(OWNER);
});

test("what a graphic's own style moves is where it is at the film's time", async () => {
  const more = `<style>@keyframes go { to { translate: 300px } }
    u { position: absolute; top: 80px; width: 20px; height: 20px; background: red; animation: go 3s linear infinite }
    </style><div data-composition-id="going"><u></u></div>`;
  const id = await overlays.open(OWNER, { ...SIZE, html: overlayPage({ more }) });
  for (const t of [0.5, 1, 2, 2.1, 4]) {
    const frame = await overlays.captureFrame(OWNER, id, t);
    // The first red pixel in row 90 is the square's left edge. It moves 300px in 3 seconds and
    // then starts over, so second 4 finds it at 100, like second 1.
    const left = [...Array(300).keys()].findIndex((x) => pixelAt(frame, SIZE.width, x, 90)[0]);
    assert.equal(left, (t % 3) * 100);
  }
  await overlays.close(OWNER, id);
});

test("a background that comes late is seen", async () => {
  const pose = 'document.querySelector("b").style.background = "url(/late.svg)"';
  const id = await overlays.open(OWNER, { ...SIZE, html: overlayPage({ pose }) });
  const frame = async () => pixelAt(await overlays.captureFrame(OWNER, id, 0), SIZE.width, 10, 50);
  assert.deepEqual(await frame(), [0, 0, 0, 0]);
  const svg =
    '<svg xmlns="http://www.w3.org/2000/svg"><rect width="99" height="99" fill="lime"/></svg>';
  latePicture.resolve(new Response(svg, { headers: { "content-type": "image/svg+xml" } }));
  // The time stays 0 throughout, so the earlier frame must not be reused once the picture has
  // arrived.
  await until(async () => (await frame())[1] === 255);
  await overlays.close(OWNER, id);
});

test("a title that comes later has its letters in its first frame", async () => {
  const face = '@font-face { font-family: slow; src: url("/slow.woff2") }';
  const more = `<style>${face}</style><p data-composition-id="title"
    style="display: none; position: absolute; top: 60px; font: 99px slow; color: lime">\u2588</p>`;
  // The font is not needed until the title is displayed. Browsers keep text invisible for a while
  // as its font loads, so a frame taken before the 100 ms are over would be empty.
  const pose = 'document.querySelector("p").style.display = n ? "block" : "none"';
  const id = await overlays.open(OWNER, { ...SIZE, html: overlayPage({ more, pose }) });
  const hasTitle = async (t: number) => {
    const rgba = await overlays.captureFrame(OWNER, id, t, ["title"]);
    return rgba.some((byte) => byte > 0);
  };
  assert.deepEqual([await hasTitle(0), await hasTitle(1)], [false, true]);
  await overlays.close(OWNER, id);
});

test("it is drawn at another size, with the studio's library and nothing from outside", async () => {
  // The library's text evaluates to 30. Either of the other two requests would replace that by 1
  // or 2 if it got through.
  const pose = `n = await fetch("/vendor/animation.js").then((one) => one.text()).then(eval);
    await fetch("tavren-media://local/1").then(() => { n = 1 }, () => {});
    await fetch("http://127.0.0.1:1/").then(() => { n = 2 }, () => {});`;
  const spec = { ...SIZE, html: overlayPage({ pose }), outputWidth: 640, outputHeight: 540 };
  const id = await overlays.open(OWNER, { ...spec, css: "b { background: lime !important }" });
  const rgba = await overlays.captureFrame(OWNER, id, 0);
  assert.equal(rgba.length, 640 * 540 * 4);
  assert.equal(numberIn(rgba, 640, 2), 30);
  // The height grows threefold, from 180 to 540: row 170 is row 56 of the page, still inside the
  // block, and row 185 is row 61, below it.
  assert.deepEqual(pixelAt(rgba, 640, 10, 170), [0, 255, 0, 255]);
  assert.deepEqual(pixelAt(rgba, 640, 10, 185), [0, 0, 0, 0]);
  await overlays.close(OWNER, id);
});

test("what never came to stand leaves nothing, nor what its page left while it opened", async () => {
  const broken = '<script>console.error("odd")</script><p>';
  await assert.rejects(overlays.open(OWNER, { ...SIZE, html: broken }), {
    message: "overlay capture document missing #root or preview runtime: odd",
  });
  // This session opens, but its pose never ends, so the capture below hangs. The other page hangs
  // while opening, as its fonts never get ready.
  const id = await overlays.open(OWNER, {
    ...SIZE,
    html: overlayPage({ pose: "await new Promise(() => {})" }),
  });
  const hanging = '{ status: { value: "loading" }, ready: { value: new Promise(() => {}) } }';
  const html = overlayPage({
    more: `<script>Object.defineProperties(document.fonts, ${hanging})</script>`,
  });
  const ended = Promise.allSettled([
    overlays.captureFrame(OWNER, id, 0),
    overlays.open(OWNER, { ...SIZE, html }),
  ]);
  // Two folders mean that the second session has begun to open, so closing meets one in use and
  // one half made.
  await until(() => scratchFolders().length > 1);
  await overlays.closeAllFor(OWNER);
  for (const one of await ended) {
    assert.match(
      String((one as PromiseRejectedResult).reason),
      /overlay capture session was closed/,
    );
  }
  assert.deepEqual(scratchFolders(), []);
  // The browser's processes may take a moment longer to end than the sessions.
  await until(() => programsFor(home).length === 0);
});
