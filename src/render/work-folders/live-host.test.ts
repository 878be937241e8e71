/*
 * Plays pages in a frame as the editor does, and checks what the injected bridge makes of the
 * messages sent to it. Each test hands its HTML to play, which serves it inside an outer page.
 * Scripts run in that outer page then post seek messages to the frame and wait for its replies or
 * its state. Most waits are loops without an end of their own, so a bridge that fails shows as a
 * test that hangs rather than as a wrong value. The tests share one session and one scheme
 * handler, so each closes its page before the next opens another.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { after, test } from "node:test";
import { mediaFolder } from "../../../tests/made-media.ts";
import { registerSchemes } from "../../platform/addresses.ts";
import { closeNamedSessions, namedSession } from "../../platform/browser/named-session.ts";
import { PaintedPage } from "../../platform/painting/painted-page.ts";
import { injectLiveHostBridge } from "./live-host.ts";

registerSchemes([{ scheme: "live" }]);
const session = namedSession("live");
after(() => closeNamedSessions());

/** Draws slowly, and tells its parent what it drew. */
const STAGE = `<head><style>@keyframes fade { from { opacity: 0 } to { opacity: 1 } }
  #stage { animation: fade 10s linear }</style></head><div id="stage" style="width: 64px; height: 36px"></div>
  <svg id="drawing"><animate attributeName="x" to="9" dur="9s"/></svg><script>
  const told = (text) => parent.postMessage(text, "*");
  window.frameAt = async (t) => {
    told("draws " + t);
    if (t === 9) throw "torn";
    if (t === 8) return Promise.reject();
    if (t === 0) await new Promise((resolve) => addEventListener("message", ({ data }) => data === "go" && resolve()));
    const moved = [getComputedStyle(stage).opacity, Math.round(stage.getAnimations()[0].currentTime), drawing.getCurrentTime()];
    told("drew " + t + " " + __TAVREN_STAGE__.theme + " " + moved.join(" "));
  };
</script>`;

// A seek that comes during a drawing replaces the one that waits, so of 1, 2 and "3" only the last
// is drawn. The string "3" counts as a time; "soon" doesn't, but the context that comes with it
// still applies.
test("a live page draws the newest time only, one at a time", async () => {
  const page = await play(STAGE);
  // The drawing of 0 holds until "go", which keeps the bridge busy while the next seeks arrive.
  // Both seeks before __ready must have been heard by then, or 5 could be drawn first; the playing
  // flag of the second one tells that they were.
  const heard = await page.run(`(async () => {
    const heard = [];
    const stage = frames[0];
    const say = (message) => stage.postMessage(message, "*");
    const seek = (t, more) => say({ type: "tavren-code-stage:seek", t, ...more });
    const until = async (text) => {
      while (!heard.includes(text)) await new Promise((resolve) => setTimeout(resolve, 5));
    };
    addEventListener("message", ({ data }) => heard.push(
      typeof data === "string" ? data : [data.type.split(":")[1], data.width ?? data.message, data.height].join(" ").trim()));
    say({ type: "tavren-code-stage:context", theme: "dark" });
    seek(5);
    seek(0, { playing: true });
    // It looks by itself whether it is ready, and shall have heard both before.
    while (!stage.__TAVREN_LIVE__.playing) await new Promise((resolve) => setTimeout(resolve, 5));
    stage.__ready = true;
    await until("draws 0");
    for (const t of [1, 2, "3"]) seek(t);
    seek("soon", { context: { theme: "light" } });
    say("go");
    await until("drew 3 light 0.3 3000 3");
    seek(9);
    await until("error torn");
    seek(8);
    await until("error frameAt failed");
    seek(4);
    await until("drew 4 light 0.4 4000 4");
    return heard;
  })()`);
  // Nothing is drawn for 5, 1 or 2. The drawing of 0 already reports the light theme, as the
  // context changed while it waited. At 3 the 10 s fade stands at 0.3, its clock at 3000 ms and
  // the drawing's at 3 s. A thrown text is passed on as it is, a rejection without a reason
  // becomes "frameAt failed", and neither keeps 4 from being drawn.
  assert.deepEqual(heard, [
    "ready 64 36",
    "draws 0",
    "drew 0 light 0 0 0",
    "draws 3",
    "drew 3 light 0.3 3000 3",
    "draws 9",
    "error torn",
    "draws 8",
    "error frameAt failed",
    "draws 4",
    "drew 4 light 0.4 4000 4",
  ]);
  await page.close();
});

test("a live page that stands is seen as it is at that time, and its animations tell it when they end", async () => {
  const page = await play(`<head><style>@keyframes come { from { opacity: 0 } }
    #stage { height: 99px; background: red; animation: come 1000s linear -500s }</style></head>
    <div id="stage"></div><div id="led" style="height: 40px; background: red; animation: come 1000s linear -500s"></div>
    <p id="short"></p><script>
    short.animate([{}, {}], 5000).onfinish = () => parent.postMessage("ended", "*");
    window.frameAt = (t) => {
      const [own] = led.getAnimations();
      own.pause();
      own.currentTime = t * 1000;
      parent.postMessage("drew " + t, "*");
    };
    window.__ready = true</script>`);
  const found: (number | undefined)[] = [];
  // The last step waits for the end of the 5 s animation instead of a drawing. The seek to 0
  // before it takes that animation back to its start, so that it can end anew.
  for (const [t, told] of [
    [250, "drew 250"],
    [0, "drew 0"],
    [400, "ended"],
  ] as const) {
    // The listener is in place before the seek is posted, so a quick reply can't be missed.
    await page.run(`new Promise((resolve) => {
      addEventListener("message", ({ data }) => data === "${told}" && resolve());
      frames[0].postMessage({ type: "tavren-code-stage:seek", t: ${t} }, "*");
    })`);
    // A capture while the playback rate isn't 0 could catch the animation a little further on.
    await page.run(`(async () => { // until it is at rest
      while (frames[0].stage.getAnimations()[0].playbackRate) await new Promise((resolve) => setTimeout(resolve, 20));
    })()`);
    const pixels = (await page.capture()).pixels("one to one");
    // Takes the fourth byte, alpha, of the pixels at x = 50 in a picture 200 wide. Row 50 lies in
    // #stage, which covers rows 0 to 98, and row 120 in #led below it.
    found.push(...[50, 120].map((y) => pixels[(y * 200 + 50) * 4 + 3]));
  }
  // The delay of -500 s puts both boxes half way at time 0. So 250 gives (250 + 500) / 1000 = 0.75
  // of 255, which is 191; 0 gives 128 and 400 gives 230. The bridge moves #stage while the page
  // moves #led by itself, and the two must agree.
  assert.deepEqual(found, [191, 191, 128, 128, 230, 230]);
  await page.close();
});

test("what a time begins in a live page is seen as it is at each time, also back again", async () => {
  const page = await play(`<style>@keyframes come { from { opacity: 0 } }
    .on #coming { animation: come 200s linear }
    #turning { opacity: 0; transition: opacity 200s linear } .on #turning { opacity: 1 }</style>
    <p id="coming"></p><p id="turning"></p><script>
    window.frameAt = async (t) => {
      document.body.className = t < 10 ? "" : "on";
      await new Promise(requestAnimationFrame);
    };
    window.__ready = true</script>`);
  // The second seek of each pair lands during the first drawing, so the check also covers a time
  // that had to wait. Once the bridge has reached it, nine frames pass before the styles are read.
  const opacities = await page.run(`(async () => {
    const found = [];
    const stage = frames[0];
    for (const t of [0, 100, 50, 300, 0]) {
      const next = t + 0.001; // comes while the first one is drawn
      for (const at of [t, next]) stage.postMessage({ type: "tavren-code-stage:seek", t: at }, "*");
      while (stage.__TAVREN_LIVE__.t !== next) await new Promise((resolve) => setTimeout(resolve, 5));
      for (let i = 0; i < 9; i++) await new Promise(stage.requestAnimationFrame);
      const shown = [stage.coming, stage.turning].map((one) => stage.getComputedStyle(one).opacity);
      found.push(shown.map((opacity) => Number(opacity).toFixed(2)).join(" "));
    }
    return found;
  })()`);
  // Both effects last 200 s and count from the page's time 0, not from the moment the class was
  // set: 100 gives 0.50, 50 gives 0.25, and 300 is past the end. Below 10 the class is off, which
  // leaves 1 and 0. Two decimals hide the added 0.001 s.
  assert.deepEqual(opacities, ["1.00 0.00", "0.50 0.50", "0.25 0.25", "1.00 1.00", "1.00 0.00"]);
  await page.close();
});

test("a film that plays by itself in a live page plays and stands with the editor", async () => {
  await using media = await mediaFolder();
  // Five seconds long, which matters below, where a time beyond the end has to wrap.
  const grey = ["-f", "lavfi", "-i", "color=s=64x36:r=10:d=5", "-pix_fmt", "yuv420p"];
  const src = `data:video/webm;base64,${await readFile(await media.make("film.webm", ...grey), "base64")}`;
  const page = await play(`<video src="${src}" autoplay muted loop></video><script>
    window.frameAt = () => {};
    document.querySelector("video").oncanplaythrough = () => { window.__ready = true };</script>`);
  // Each row holds the time sought, whether the editor plays, and where the film should be.
  // Standing, it must be at exactly that second; playing from 1, it must have moved past 1 yet
  // stay below the 3 where it stood before. The film loops, so 7 falls on 7 - 5 = 2.
  const seen = await page.run(`(async () => {
    const film = frames[0].document.querySelector("video");
    const seen = [];
    for (const [t, playing, at] of [[3, false, 3], [1, true, 1], [7, false, 2]]) {
      frames[0].postMessage({ type: "tavren-code-stage:seek", t, playing }, "*");
      const isThere = () =>
        film.paused !== playing && (playing ? film.currentTime > at && film.currentTime < 3 : film.currentTime === at);
      while (!isThere()) await new Promise((resolve) => setTimeout(resolve, 5));
      seen.push(t);
    }
    return seen;
  })()`);
  assert.deepEqual(seen, [3, 1, 7]);
  await page.close();
});

/** Opens a page as the editor plays it. */
async function play(html: string) {
  // The second call must change nothing, or two bridges in one page would both answer every
  // message.
  const stage = await injectLiveHostBridge(await injectLiveHostBridge(html));
  // The page and its frame share one origin, which lets the tests' scripts read variables and
  // elements of frames[0].
  session.schemes.handle("live", ({ url }) => {
    const html = url.endsWith("/stage") ? stage : '<iframe src="/stage"></iframe>';
    return new Response(html, { headers: { "content-type": "text/html" } });
  });
  const page = await PaintedPage.open(session, { width: 200, height: 200 });
  await page.load("live://page/");
  return page;
}
