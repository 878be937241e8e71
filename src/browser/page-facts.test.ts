import assert from "node:assert/strict";
import { after, test } from "node:test";
import { publish } from "../../tests/public-web.ts";
import { registerSchemes } from "../platform/addresses.ts";
import { guardedSession } from "../platform/browser/guarded-session.ts";
import { closeNamedSessions } from "../platform/browser/named-session.ts";
import { defaultSession } from "../platform/browser/session.ts";
import { SessionPage } from "../platform/browser/session-page.ts";
import { FACTS_SCRIPT, type PageFacts } from "./page-facts.ts";

registerSchemes([{ scheme: "own" }]);
after(async () => {
  await closeNamedSessions();
  await defaultSession.close();
});

const SCREEN = { width: 800, height: 600, scale: 1 };
const picture = (width: number, height: number, color = "teal") =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="${color}"/></svg>`;

const PAGE = `<!doctype html><title>  Acme
  shop </title>
<meta name="description" content=" Good things ">
<meta property="og:image" content="/share.png">
<meta property="og:site_name" content="">
<link rel="shortcut icon" href="/icon.ico"><link rel="apple-touch-icon" href="/touch.png">
<style>
  body { margin: 0; background: #fff; font-family: "Liberation Sans", sans-serif; color: #111 }
  header { height: 100px; background: rgba(0, 128, 0, 0.5); color: #fff }
  header a { color: inherit }
  header svg { width: 40px; height: 20px; fill: currentColor }
  div { height: 500px; background: rgba(255, 0, 0, 0.49) }
  p { margin: 0; white-space: pre-wrap }
  button { font-family: 'Liberation Mono' }
</style>
<header>
  <a href="/"><svg class="mark"><path d="M0 0h40v20H0z"/><svg><path/></svg></svg></a>
  <a href="/prices">Prices</a> <a href="/prices#now">Prices now</a> <a href="/prices">Again</a>
  <a href="mailto:a@acme.example">Mail</a> <a href="/cart" aria-label="Cart"></a>
  <svg><path d="M0 0h9v9"/></svg>
</header>
<h1> One  thing </h1><h2> </h2><h3>Two</h3><h4>Three</h4>
<p>a   b



c</p>
<img src="/small-logo.svg" alt="Acme logo"><img src="/159.svg"><img src="/160.svg" alt="A box">
<div></div>
<img src="/160.svg"><img id="below" src="/200.svg" style="position: absolute; left: 0; top: 600px">
<img src="data:image/svg+xml,${encodeURIComponent(picture(200, 100) + "\n".repeat(700))}" alt="logo">
<button>Buy</button>`;

test("a page's facts are what a visitor sees of it", async () => {
  publish("acme.example", ({ url = "" }, response) => {
    const [, width] = /^\/(\d+)\.svg/.exec(url) ?? [];
    const isPicture = url.endsWith(".svg");
    response.setHeader("content-type", isPicture ? "image/svg+xml" : "text/html");
    response.end(isPicture ? picture(Number(width ?? 30), width ? 100 : 10) : PAGE);
  });
  const page = await SessionPage.open(guardedSession("facts"), SCREEN);
  await page.load("https://acme.example/start");
  const before = await page.run("document.documentElement.outerHTML");
  const { logos, colors, text, ...facts } = (await page.run(FACTS_SCRIPT)) as PageFacts;
  assert.equal(await page.run("document.documentElement.outerHTML"), before);

  const at = (path: string) => `https://acme.example/${path}`;
  assert.deepEqual(facts, {
    url: at("start"),
    title: "Acme shop",
    description: "Good things",
    ogImage: at("share.png"),
    textTruncated: false,
    headings: [
      { level: 1, text: "One thing" },
      { level: 3, text: "Two" },
    ],
    links: [
      { text: "Prices", url: at("prices") },
      { text: "Prices now", url: at("prices#now") },
      { text: "Cart", url: at("cart") },
    ],
    images: [
      { url: at("160.svg"), alt: "A box", width: 160, height: 100, screen: 0 },
      { url: at("200.svg"), width: 200, height: 100, screen: 1 },
    ],
    icons: [at("icon.ico"), at("touch.png")],
    fonts: [
      { role: "headings", family: "Liberation Sans" },
      { role: "text", family: "Liberation Sans" },
      { role: "buttons", family: "Liberation Mono" },
    ],
    screens: 2,
  });
  assert.match(text, /\na b\n\nc\n/);

  const [shown, drawn, ...more] = logos;
  assert.deepEqual(shown, { url: at("small-logo.svg"), alt: "Acme logo", width: 30, height: 10 });
  assert.deepEqual(more, []); // the header's other drawing leads nowhere
  assert.ok(drawn && "svg" in drawn);
  assert.deepEqual([drawn.width, drawn.height], [40, 20]);
  assert.match(drawn.svg, /^<svg [^>]*fill="rgb\(255, 255, 255\)"[^>]*viewBox="0 0 40 20"/);
  assert.doesNotMatch(drawn.svg, /class=|currentColor/);
  assert.deepEqual(colors.slice(0, 2), [
    { color: "#ffffff", share: colors[0]?.share },
    { color: "#008000", share: colors[1]?.share },
  ]);
  assert.ok(!colors.some(({ color }) => color === "#ff0000"));
  await page.close();
});

test("colours count by how much of the page they cover, and a long text is cut", async () => {
  publish("plain.example", (_request, response) => {
    response.setHeader("content-type", "text/html");
    response.end(`<!doctype html><style>html, body { height: 100%; margin: 0; background: white }
      div { height: 50%; background: black } pre { position: absolute; top: 0 }</style>
      <div></div><pre>${"x".repeat(12_001)}</pre>`);
  });
  const page = await SessionPage.open(guardedSession("facts"), SCREEN);
  await page.load("https://plain.example/");
  const { colors, text, textTruncated } = (await page.run(FACTS_SCRIPT)) as PageFacts;
  assert.deepEqual(colors, [
    { color: "#ffffff", share: 0.67 },
    { color: "#000000", share: 0.33 },
  ]);
  assert.deepEqual([text.length, textTruncated], [12_000, true]);
  await page.close();
});

test("what a page puts off drawing until it comes near the window is read too", async () => {
  publish("talk.example", (_request, response) => {
    response.setHeader("content-type", "text/html");
    response.end(`<!doctype html><style>article { content-visibility: auto; height: 2000px }</style>
      <article><h2>Asked</h2></article><article></article><article><h2>Answered</h2>Yes</article>`);
  });
  const page = await SessionPage.open(guardedSession("facts"), SCREEN);
  await page.load("https://talk.example/");
  const { text, headings } = (await page.runApart(FACTS_SCRIPT)) as PageFacts;
  assert.deepEqual([text, headings.length], ["Asked\nAnswered\nYes", 2]);
  assert.equal(await page.run("document.adoptedStyleSheets.length"), 0);
  await page.close();
});

test("pictures have the size of their files, at whatever size the page shows them", async () => {
  publish("album.example", ({ url = "" }, response) => {
    const [, width] = /^\/[a-z,]+(\d+)/.exec(url) ?? [];
    response.setHeader("content-type", width ? "image/svg+xml" : "text/html");
    response.end(
      width
        ? picture(Number(width), Number(width) / 2)
        : `<img srcset="/a400 400w,/a,b800 800w" sizes="500px"><picture>
          <source srcset="/c1200 1200w" sizes="100px"><img src="/c100"></picture>
          <img src="/d300" srcset="/d300, /d600 2x">`,
    );
  });
  const page = await SessionPage.open(guardedSession("facts"), SCREEN);
  await page.load("https://album.example/");
  const { images } = (await page.run(FACTS_SCRIPT)) as PageFacts;
  const sizes = images.map(({ url, width, height }) => [new URL(url).pathname, width, height]);
  assert.deepEqual(sizes, [
    ["/a,b800", 800, 400],
    ["/c1200", 1200, 600],
    ["/d300", 300, 150],
  ]);
  await page.close();
});
