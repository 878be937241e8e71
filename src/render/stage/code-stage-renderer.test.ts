/*
 * Draws pages in a browser and compares pixels of the frames, which come back as raw RGBA. One
 * renderer, host and set of work folders serve all the tests, while each test opens pages of its
 * own. A page takes part through window.frameAt, which is called with the time, and
 * window.__ready, which it sets once it can be drawn. In many tests the expected colours or widths
 * follow from the time, so a frame that shows another time is noticed.
 */
import assert from "node:assert/strict";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { mediaFolder } from "../../../tests/made-media.ts";
import { pixelAt } from "../../../tests/overlay-page.ts";
import { home } from "../../../tests/own-home.ts";
import { programsFor, until } from "../../../tests/processes.ts";
import { registerSchemes } from "../../platform/addresses.ts";
import { closeNamedSessions } from "../../platform/browser/named-session.ts";
import { WorkFolders } from "../work-folders/work-folders.ts";
import { installWorkProtocol } from "../work-folders/work-scheme.ts";
import { CodeStageHost } from "./code-stage-host.ts";
import { CodeStageRenderer } from "./code-stage-renderer.ts";

const OWNER = 1;
const SPEC = { projectId: "trip", width: 320, height: 180 };
const workFolders = new WorkFolders();
const workspacesOf = async () => [home];
const host = new CodeStageHost({ workFolders, workspacesOf, push() {}, log() {} });
/**
 * The last test runs into this limit. A session left open by an earlier one would take up one of
 * the two places.
 */
const renderer = new CodeStageRenderer({ host, workFolders, maxSessions: 2 });

before(async () => {
  registerSchemes([{ scheme: "tavren-work" }]);
  // Answers null after 100 ms, so what waits for such a file is held up and then has to do without
  // it.
  const skillFile = () => wait(100, null);
  installWorkProtocol(workFolders, { mimeFor: () => "image/png", skillFile });
  await mkdir(join(home, "edit"));
});
after(async () => {
  await renderer.closeAll();
  await closeNamedSessions();
});

async function open(body: string, spec: Partial<Parameters<typeof renderer.open>[1]> = {}) {
  const entry = `edit/${Math.random()}.html`;
  await writeFile(join(home, entry), `<!doctype html><body>${body}`);
  return renderer.open(OWNER, { ...SPEC, entry, ...spec });
}

/**
 * Makes the time the red part of the box: t = 200 with a blue of 9 gives rgb(200 0 9). Before that
 * the box is plain red, and times such as 1, 4, 100 and 199 stay so for 20 ms, so a frame taken
 * too early shows 255. Time 7 fails in frameAt itself, time 8 in a timer while frameAt still
 * waits.
 */
const FRAME_AT = `window.frameAt = async (t) => {
    box.style.background = "red"; // a wrong picture first
    if (t % 3 === 1) await new Promise((resolve) => setTimeout(resolve, 20));
    if (t === 7) throw new Error("torn");
    if (t === 8) setTimeout(() => { throw "late" });
    if (t === 8) await new Promise((resolve) => setTimeout(resolve, 20));
    box.style.background = "rgb(" + t + " 0 " + __TAVREN_STAGE__.blue + ")";
  };
  new Image().src = "none.png"; // it does without
  let frames = 60; // it readies itself in frames
  const next = () => (frames-- ? requestAnimationFrame(next) : (window.__ready = true));
  next();`;
/**
 * The box covers the upper left quarter of the stage, 160 by 90, and the rest is left transparent.
 */
const PAGE = `<div id="stage" style="position: relative; width: 320px; height: 180px">
  <div id="box" style="position: absolute; width: 50%; height: 50%"></div></div>
  <script>const box = document.getElementById("box"); ${FRAME_AT}</script>`;
const context = { blue: 9 };

test("every frame is the asked one, and one that fails stops no other", async () => {
  const id = await open(PAGE, { context });
  const asked = [0, 200, 7, 8, 1, 199, 100, 4, 3];
  // All are asked for at once and out of order, so each has to get its own picture while others
  // wait.
  const frames = asked.map((t) => renderer.frame(OWNER, id, t));
  for (const [i, frame] of (await Promise.allSettled(frames)).entries()) {
    const t = asked[i];
    if (frame.status === "rejected") {
      const { message } = frame.reason;
      // What frameAt throws comes through as it is; what the timer throws is told with the time of
      // the frame it fell in.
      assert.equal(message, t === 7 ? "torn" : "code stage frame error at t=8: late");
      continue;
    }
    assert.ok(t !== 7 && t !== 8);
    // The first point is the last pixel within the box, the next one lies just past its right
    // edge.
    assert.deepEqual(pixelAt(frame.value, 320, 159, 89), [t, 0, 9, 255], `frame ${i}`);
    assert.deepEqual(pixelAt(frame.value, 320, 161, 89), [0, 0, 0, 0]);
  }
  // The id is right but the owner is another, and the answer is the same as for a closed session.
  await assert.rejects(renderer.frame(2, id, 0), {
    message: "unknown or closed code stage capture session",
  });
  await renderer.close(OWNER, id);
});

test("a text that comes later has its letters in its first frame", async () => {
  // The text is hidden at 0, so its font is first needed at 1. Browsers leave letters blank for a
  // while as their font loads, so a frame that didn't wait would be empty.
  const id = await open(`<style>@font-face { font-family: slow; src: url("/skills/slow.woff2") }
    p { display: none; font: 99px slow; color: lime }</style><p>\u2588</p><script>
    window.frameAt = (t) => { document.querySelector("p").style.display = t ? "block" : "none" };
    window.__ready = true;</script>`);
  const hasText = async (t: number) =>
    (await renderer.frame(OWNER, id, t)).some((byte) => byte > 0);
  assert.deepEqual([await hasText(0), await hasText(1)], [false, true]);
  await renderer.close(OWNER, id);
});

test("an animation that passes for a promise holds up no frame, and pictures are there in theirs", async () => {
  const square = (colour: string) =>
    `data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg'><rect width='99' height='99' fill='${colour}'/></svg>`;
  // The object that frameAt returns has a then that calls nothing back, so a plain await on it
  // would not end. Picture and background both change without the page waiting for either.
  const id = await open(`<img width="9" height="9" style="position: absolute; top: 0; left: 0">
    <p style="position: absolute; top: 20px; left: 0; margin: 0; width: 9px; height: 9px"></p><script>
    const [picture, box] = document.querySelectorAll("img, p");
    window.frameAt = (t) => {
      const src = t ? "${square("red")}" : "${square("lime")}";
      picture.src = src;
      box.style.backgroundImage = 'url("' + src + '")';
      return { then() {} };
    };
    window.__ready = true;</script>`);
  for (const [t, colour] of [
    [0, [0, 255, 0, 255]],
    [1, [255, 0, 0, 255]],
  ] as const) {
    // One point lies in the img, the other in the paragraph's background below it.
    const rgba = await renderer.frame(OWNER, id, t);
    assert.deepEqual([pixelAt(rgba, 320, 4, 4), pixelAt(rgba, 320, 4, 24)], [colour, colour]);
  }
  await renderer.close(OWNER, id);
});

test("what a page draws in tasks of its own is there in its frame", async () => {
  // A frame takes four messages, with left going from 3 to 0 and each busy for 2 ms; only the last
  // sets the colour. The page returns nothing that could be waited for.
  const id = await open(`<div id="stage" style="width: 320px; height: 180px"></div><script>
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = ({ data: { t, left } }) => {
      for (const end = performance.now() + 2; performance.now() < end; );
      if (left) port2.postMessage({ t, left: left - 1 });
      else stage.style.background = "rgb(" + t + " 0 0)";
    };
    window.frameAt = (t) => port2.postMessage({ t, left: 3 });
    window.__ready = true;</script>`);
  for (const t of [10, 200, 30, 120]) {
    assert.deepEqual(pixelAt(await renderer.frame(OWNER, id, t), 320, 9, 9), [t, 0, 0, 255]);
  }
  await renderer.close(OWNER, id);
});

test("what moves in a page by itself is where it is at the film's time, whenever that is drawn", async () => {
  // The second one is over long before the page is ready, and the third begins at a time of the film.
  const id = await open(`<style>* { margin: 0 } @keyframes grow { from { transform: scaleX(0) } }
    p, svg { display: block; width: 320px; height: 20px; background: red; transform-origin: 0 0 }
    .slow { animation: grow 3.2s linear } .quick { animation: grow 0.2s linear }
    .later { transform: scaleX(0); transition: transform 0.4s linear }</style>
    <p class="slow"></p><p class="quick"></p><p class="later"></p>
    <svg style="background: none"><rect width="0" height="20"><animate attributeName="width" to="320" dur="3.2s"/></rect></svg>
    <p id="scripted"></p><script>
    scripted.animate([{ transform: "scaleX(0)" }, {}], 2000).finished.then(() => scripted.remove());
    window.frameAt = async (t) => {
      document.querySelector(".later").style.transform = t < 1 ? "" : "none";
      if (t === 1) await new Promise((resolve) => setTimeout(resolve, 600)); // as a picture loads
    };
    setTimeout(() => { window.__ready = true }, 500);</script>`);
  // The columns are the rows from the top. At 1.2 s the first is at 1.2 / 3.2 * 320 = 120. The
  // transition counts from 0.9, the time drawn before it began, so it is at 0.3 / 0.4 * 320 = 240.
  // The last is at 1.2 / 2 * 320 = 192; its element is removed when it ends, so it is 0 at 3 and
  // stays 0 when time goes back.
  const widths: [t: number, expected: number[]][] = [
    [0, [0, 0, 0, 0, 0]],
    [0.1, [10, 160, 0, 10, 16]],
    [0.9, [90, 320, 0, 90, 144]],
    [1, [100, 320, 80, 100, 160]],
    [1.2, [120, 320, 240, 120, 192]],
    [1.5, [150, 320, 320, 150, 240]],
    [3, [300, 320, 320, 300, 0]],
    [0.1, [10, 160, 0, 10, 0]],
  ];
  for (const [t, expected] of widths) {
    const frame = await renderer.frame(OWNER, id, t);
    // The first transparent pixel along a row is its width; with none, it is the full 320.
    const widthAt = (y: number) =>
      [...Array(320).keys(), 320].findIndex((x) => x === 320 || pixelAt(frame, 320, x, y)[3] === 0);
    assert.deepEqual([10, 30, 50, 70, 90].map(widthAt), expected, `at ${t} s`);
  }
  await renderer.close(OWNER, id);
});

test("a film that plays by itself in a page goes on with the film around it, or is where the page has it", async () => {
  await using media = await mediaFolder();
  // Ten dark frames, then ten light ones, at 10 a second: dark for the first second and light for
  // the next.
  const grey = "color=s=160x180:r=10:d=2,format=gray,geq=lum='if(lt(N,10),40,200)'";
  const film = await media.make("film.webm", "-f", "lavfi", "-i", grey, "-pix_fmt", "yuv420p");
  const src = `data:video/webm;base64,${await readFile(film, "base64")}`;
  // The left film is left to itself. The right one is put a second ahead, where the shade is the
  // opposite, and the page throws if it finds it elsewhere at the next frame.
  const id = await open(`<style>body { margin: 0; display: flex }</style>
    <video src="${src}" autoplay muted loop></video><video src="${src}" autoplay muted loop></video><script>
    const own = document.querySelectorAll("video")[1];
    let left;
    window.frameAt = (t) => {
      if (left !== undefined && own.currentTime !== left) throw new Error("it was moved");
      own.currentTime = (t + 1) % 2;
      left = own.currentTime;
    };
    own.oncanplaythrough = () => { window.__ready = true };</script>`);
  const found: boolean[][] = [];
  // In a film of 2 s that loops, these fall at 1.2, 0.8, 1.8, 0.5 and 1.5, and it is light from 1
  // on.
  for (const t of [1.2, 0.8, 1.8, 2.5, 3.5]) {
    const frame = await renderer.frame(OWNER, id, t);
    found.push([80, 240].map((x) => (pixelAt(frame, 320, x, 99)[0] ?? 0) > 127));
  }
  const light = [true, false, true, false, true];
  assert.deepEqual(
    found,
    light.map((isLight) => [isLight, !isLight]),
  );
  await renderer.close(OWNER, id);
});

test("what has moved in before the first time that is drawn stays there", async () => {
  // The first one has ended before the page is ready, and the last is seen as it begins.
  const id = await open(`<style>@keyframes come { from { transform: translateX(-320px) } }
    p { margin: 0; width: 320px; height: 20px; background: red; animation: come 1s both }</style>
    <p style="animation-duration: 0.1s"></p><p></p><p id="late" style="animation-name: none"></p><script>
    let drawn = 0;
    window.frameAt = async () => {
      if (drawn++ !== 1) return;
      late.style.animationName = "";
      await new Promise(requestAnimationFrame);
      await new Promise((resolve) => setTimeout(resolve));
    };
    setTimeout(() => { window.__ready = true }, 300);</script>`);
  for (const t of [2, 2.1]) {
    const frame = await renderer.frame(OWNER, id, t);
    // The rows slide in from the left, so one that is 20 px or more short of its place leaves x =
    // 300 empty.
    const alphas = [10, 30, 50].map((y) => pixelAt(frame, 320, 300, y)[3]);
    assert.deepEqual(alphas, [255, 255, 255], `at ${t} s`);
  }
  await renderer.close(OWNER, id);
});

/**
 * The output has a size and shape of its own. At 640 by 540, a stage of 320 by 180 is stretched
 * twice in width and three times in height, with no margin.
 */
const fits: [what: string, body: string, output: [number, number]][] = [
  ["larger", PAGE, [640, 540]],
  ["smaller", PAGE, [160, 90]],
  [
    "laid out by its window",
    PAGE.replace("width: 320px; height: 180px", "width: 100vw; height: 100vh"),
    [640, 360],
  ],
  ["somewhere on its page", `<p style="height: 500px">${PAGE}`, [320, 180]],
  [
    "all of the page",
    PAGE.replace('id="stage"', "").replace("position: relative", "position: absolute; inset: 0"),
    [640, 360],
  ],
];
for (const [what, body, [outputWidth, outputHeight]] of fits) {
  test(`the stage fills the frame: ${what}`, async () => {
    const spec = { context, transparent: false, outputWidth, outputHeight };
    const id = await open(body, spec);
    const rgba = await renderer.frame(OWNER, id, 100);
    assert.equal(rgba.length, outputWidth * outputHeight * 4);
    // The middle of the frame is the lower right corner of the box, so points 9 px to either side
    // tell inside from outside.
    const [x, y] = [outputWidth / 2, outputHeight / 2];
    const at = (dx: number, dy: number) => pixelAt(rgba, outputWidth, x + dx, y + dy);
    const inside = [100, 0, 9, 255];
    const outside = [0, 0, 0, 255];
    // A stretched picture isn't sharp at its edges.
    const found = [at(-9, -9), at(-x, -y), at(9, -9), at(-9, 9)];
    assert.deepEqual(found, [inside, inside, outside, outside]);
    await renderer.close(OWNER, id);
  });
}

test("a page that can't draw says why, and leaves nothing", async () => {
  const faults: [body: string, message: RegExp][] = [
    [
      "<script>nothing()</script>",
      /^code stage page reported errors before ready: .*nothing is not defined/,
    ],
    [
      '<script>console.error("odd")</script>',
      /^code stage page reported errors before ready: odd$/,
    ],
  ];
  for (const [body, message] of faults) await assert.rejects(open(body), { message });
  await assert.rejects(renderer.open(OWNER, { ...SPEC, entry: "edit/none.html" }), {
    message: "code stage entry not found: edit/none.html",
  });
  // Two take the places there are; the third is refused and is the first to settle, as the others
  // can't become ready.
  const opening = [1, 2, 3].map(() => open("<p>")); // never ready
  const ended = Promise.allSettled(opening);
  await assert.rejects(Promise.race(opening), {
    message: "too many concurrent code stage capture sessions (limit 2)",
  });
  // Both sessions are still opening, and release has to end these as well.
  await renderer.release(OWNER);
  const reasons = (await ended).map((one) => (one as PromiseRejectedResult).reason.message);
  const closed = "code stage capture session was closed";
  assert.equal(reasons.filter((reason) => reason === closed).length, 2);
  await until(() => programsFor(home).length === 0);
});
