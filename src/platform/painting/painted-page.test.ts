/*
 * Opens real painted pages whose HTML comes from a handler on the `drawn` scheme, changes them by
 * script, then captures them and compares single pixels with numbers worked out from the styles.
 * The scheme is registered before the first test, and the named session stays shared until the
 * sessions are closed at the end. Each `openPage` therefore sets the handler anew before it loads,
 * and each test closes its own page.
 */
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import sharp from "sharp";
import { BLINKING_GIF } from "../../../tests/blinking-gif.ts";
import { home } from "../../../tests/own-home.ts";
import { processesFor } from "../../../tests/processes.ts";
import { registerSchemes } from "../addresses.ts";
import { closeNamedSessions, namedSession } from "../browser/named-session.ts";
import { setChosenLanguage } from "../identity.ts";
import { PaintedPage } from "./painted-page.ts";
import type { CapturedImage } from "./picture.ts";

const SIZE = { width: 320, height: 180 };

before(() => registerSchemes([{ scheme: "drawn" }]));
after(() => closeNamedSessions());

async function openPage(html: string): Promise<PaintedPage> {
  const session = namedSession("drawn");
  session.schemes.handle("drawn", () => {
    return new Response(html, { headers: { "content-type": "text/html" } });
  });
  const page = await PaintedPage.open(session, SIZE);
  await page.load("drawn://page/");
  return page;
}

/**
 * Gives the four bytes of one pixel in the order blue, green, red, alpha, with the colours already
 * multiplied by alpha. In a picture 320 wide, (10, 10) starts at byte (10 × 320 + 10) × 4 = 12840.
 */
function pixel(image: CapturedImage, x: number, y: number): number[] {
  const { width = 0 } = image.size ?? {};
  return [...image.pixels("one to one").subarray((y * width + x) * 4, (y * width + x + 1) * 4)];
}

test("every picture is the frame just drawn, see-through where nothing is", async () => {
  const page =
    await openPage(`<style>body { margin: 0 } i { position: absolute; top: 0; height: 90px }</style>
    <i></i><script>
    const bar = document.querySelector("i");
    window.draw = async (n, waits) => {
      bar.style = "width: 320px; background: red"; // a wrong picture first
      for (let i = 0; i < waits; i++) await new Promise(requestAnimationFrame);
      bar.style = "width: 160px; background: rgb(" + n + " 0 0 / 50%)";
    };</script>`);
  // Steps of 97 modulo 256 give 0, 97, 194, 35 and so on, with no value twice in 40 rounds, so a
  // picture left over from an earlier round can't pass for this one.
  for (let i = 0; i < 40; i++) {
    const n = (i * 97) % 256;
    // The script waits for 0, 1 or 2 animation frames between the wrong bar and the right one, so
    // the wrong one may or may not have been drawn before the capture.
    await page.run(`draw(${n}, ${i % 3})`);
    const image = await page.capture();
    // Half transparency is alpha 128, and red is scaled by it: 194 becomes 194 × 128 / 255 = 97.4,
    // so 97.
    assert.deepEqual(pixel(image, 10, 10), [0, 0, Math.round((n * 128) / 255), 128], `frame ${i}`);
    // Only the wrong bar, 320 wide, reaches x = 200; the right one ends at 160.
    assert.deepEqual(pixel(image, 200, 10), [0, 0, 0, 0]);
  }
  await page.close();
});

for (const system of ["darwin", "win32"]) {
  test(`on ${system}, where browsers draw by themselves, every picture shows what was just drawn, too`, async () => {
    const { platform } = process;
    const { HOME, APPDATA } = process.env;
    Object.assign(process.env, { HOME: home, APPDATA: home });
    // Plain assignment fails because `process.platform` is read-only. The `finally` below must put
    // it back, or later tests would run as the wrong system.
    Object.defineProperty(process, "platform", { value: system });
    try {
      const page = await openPage(`<style>body { margin: 0 }
        i { position: absolute; left: 200px; top: 100px; width: 20px; height: 20px }</style><i></i>`);
      const draw = (n: number) =>
        page.run(`document.querySelector("i").style.background = "rgb(${n} 0 0 / 50%)"; 1`);
      // Fifteen shades from 255 down to 17, each captured right after it is set.
      for (let n = 255; n > 0; n -= 17) {
        await draw(n);
        const image = await page.capture();
        assert.deepEqual(image.size, SIZE);
        assert.deepEqual(pixel(image, 210, 110), [0, 0, Math.round((n * 128) / 255), 128]);
        assert.deepEqual(pixel(image, 190, 110), [0, 0, 0, 0]);
      }
      await draw(255);
      // The part is enlarged 400 / 20 = 20 times. The box ends at x = 220 and y = 120, 10 points
      // into the part, so its corner lies at 200, 200 in the picture: 195 is still inside, 205
      // outside.
      const part = { x: 210, y: 110, width: 20, height: 20 };
      await page.show(part, { layout: SIZE, picture: { width: 400, height: 400 } });
      const corner = await page.capture();
      assert.deepEqual(corner.size, { width: 400, height: 400 });
      assert.deepEqual([pixel(corner, 195, 195)[3], pixel(corner, 205, 205)[3]], [128, 0]);
      await page.close();
    } finally {
      Object.defineProperty(process, "platform", { value: platform });
      Object.assign(process.env, { HOME, APPDATA: APPDATA ?? "" });
    }
  });
}

test("a page has loaded when it has itself, not when the one before has", async () => {
  const page = await openPage(`<script>
    setTimeout(() => { document.open(); document.close() }, 100); // which loads it once more
  </script>`);
  // The old page loads a second time after 100 ms, while this answer is held back for 300 ms.
  // `load` must not take that event for the new page's own.
  namedSession("drawn").schemes.handle("drawn", async ({ url }) => {
    await wait(300);
    const html = url.endsWith("/slow") ? "" : '<img src="/slow">';
    return new Response(html, { headers: { "content-type": "text/html" } });
  });
  await page.load("drawn://page/");
  // The image's request takes another 300 ms, and the state is "complete" only once that has
  // ended, too.
  assert.equal(await page.run("document.readyState"), "complete");
  await page.close();
});

test("a GIF that moves holds up no picture", async () => {
  const page = await openPage(`<img width="320" src="${BLINKING_GIF}">`);
  // The growing padding moves the image, so every round has something new to draw. With at most 59
  // of it, the point at y = 100 stays below the image's top edge.
  for (let i = 0; i < 60; i++) {
    await page.run(`document.body.style.paddingTop = "${i}px"`);
    assert.deepEqual(pixel(await page.capture(), 100, 100), [0, 0, 255, 255], `picture ${i}`);
  }
  await page.close();
});

test("its picture is to be had as a file, see-through or small", async () => {
  const page = await openPage(
    "<style>i { position: absolute; inset: 0 50% 0 0; background: red }</style><i>",
  );
  const png = sharp(await page.picture("png")).raw();
  const jpeg = await sharp(await page.picture({ jpeg: 85 })).metadata();
  // Both files are already in memory, so the page may end before they are decoded.
  await page.close();
  const { data, info } = await png.toBuffer({ resolveWithObject: true });
  // The first and last pixel of the top row, here as red, green, blue, alpha: opaque red on the
  // left half, nothing on the right.
  const ends = [data.readUInt32BE(0), data.readUInt32BE(SIZE.width * 4 - 4)];
  assert.deepEqual([info.width, ...ends], [SIZE.width, 0xff0000ff, 0]);
  assert.deepEqual([jpeg.format, jpeg.width], ["jpeg", SIZE.width]);
});

test("it keeps its size when told, stays where it is, and no question stops it", async () => {
  const page = await openPage(`<style>body { margin: 0; background: blue }
    i { position: fixed; right: 0; width: 10px; height: 100%; background: red }</style><i></i>`);
  const errors: string[] = [];
  page.on("console-error", (text) => errors.push(text));
  const part = { x: 300, y: 160, width: 20, height: 20 };
  // Enlarges the lower right corner 2000 / 20 = 100 times. The red bar begins at x = 310, thus at
  // 1000 in the picture. Had the page noticed the new size, its fixed bar would have moved.
  await page.show(part, { layout: SIZE, picture: { width: 2000, height: 2000 } });
  const corner = await page.capture();
  assert.deepEqual(corner.size, { width: 2000, height: 2000 });
  assert.deepEqual(pixel(corner, 995, 1500), [255, 0, 0, 255]);
  assert.deepEqual(pixel(corner, 1005, 1500), [0, 0, 255, 255]);
  assert.equal(await page.run("innerWidth"), SIZE.width);
  await page.run("window.stays = true; location.reload()");
  await wait(200);
  // A new document would have lost this variable, so the reload was refused.
  assert.equal(await page.run("window.stays"), true);

  const script = `(async () => {
    await Promise.all([document.body.requestFullscreen(), document.body.requestPointerLock()]);
    document.body.appendChild(document.createElement("select")).showPicker();
    const asked = [alert("1"), confirm("2"), window.open("drawn://page/other") === null];
    location.href = "drawn://page/away";
    document.body.append(Object.assign(document.createElement("a"), { href: "/", target: "_blank" }));
    document.querySelector("a").click();
    const gl = document.createElement("canvas").getContext("webgl2");
    setTimeout(() => { throw new Error("torn"); });
    await new Promise((resolve) => setTimeout(resolve, 200));
    console.error("odd", 7);
    return [...asked, location.pathname, gl !== null];
  })()`;
  // In turn: `alert` gives nothing, which arrives as null, `confirm` is declined, no window opens,
  // the address is unchanged, and WebGL 2 is there.
  assert.deepEqual(await page.run(script), [null, false, true, "/", true]);
  assert.deepEqual(errors, ["Uncaught Error: torn", "odd 7"]);
  await assert.rejects(page.run("Promise.reject('no')"), { message: "no" });
  await assert.rejects(page.run("nothing()"), { message: "nothing is not defined" });
  assert.deepEqual(pixel(await page.capture(), 0, 0), [255, 0, 0, 255]);
  await page.close();
});

test("a page writes figures, dates and letters as the editor does, whatever the system speaks", async () => {
  setChosenLanguage(() => "es");
  const page = await openPage("");
  // Undone before anything is checked, so what the page reports was settled while it opened.
  setChosenLanguage(() => undefined);
  assert.equal(await page.run("navigator.languages.join()"), "es-ES,es,en-US,en");
  // Without the package with its languages nothing in the page would tell.
  const [pid] = processesFor(join(home, "Tavren", "painters")).keys();
  // Entries in this file end with a zero byte; one on either side makes the match cover the whole
  // variable.
  assert.match(readFileSync(`/proc/${pid}/environ`, "utf8"), /\0LANGUAGE=es_ES\0/);
  await page.close();
});
