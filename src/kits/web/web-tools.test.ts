/*
 * Runs the web tools against small made-up sites and checks what an agent would get: the texts,
 * the files kept in the project and the colours of single pixels. Tests publish hosts under
 * invented names, make a project with `project()` and call a tool through it. Many sites are
 * painted so that a colour gives the answer: on the shop's gradient the red tells how far down a
 * picture was taken, and elsewhere green is what should have been hidden. The shop, its list of
 * visitors and its photo are shared between tests, while each test has its own project folder.
 */
import assert from "node:assert/strict";
import { readdir, readFile, rm, writeFile } from "node:fs/promises";
import { basename } from "node:path";
import { after, test } from "node:test";
import sharp from "sharp";
import { callTool, kitNeeds, toolContext } from "../../../tests/kit-needs.ts";
import { mediaFolder } from "../../../tests/made-media.ts";
import { publish } from "../../../tests/public-web.ts";
import type { PublicMediaEntry } from "../../core/answers/media.ts";
import { registerSchemes } from "../../platform/addresses.ts";
import { closeNamedSessions } from "../../platform/browser/named-session.ts";
import { defaultSession } from "../../platform/browser/session.ts";
import { run } from "../../platform/run.ts";
import { webTools } from "./web-tools.ts";

// Stands at the top level, ahead of the tests, so it has run before any of them opens a page.
registerSchemes([{ scheme: "own" }]);
// Runs once after the last test, not between tests, so they can share the browser sessions.
after(async () => {
  await closeNamedSessions();
  await defaultSession.close();
});

/** A site of nine screens whose colour tells how far down a picture was taken. */
const SHOP = `<!doctype html><meta charset="utf-8"><title>Acme</title>
<style>
  html, body { margin: 0; overflow: hidden }
  main { height: 7290px; background: linear-gradient(#000000, #ff0000) }
  header { position: fixed; top: 0; width: 100%; height: 60px; background: #0000ff; color: white }
  .late, .offer { position: fixed; inset: 0; background: #00ff00 }
  .bar { position: fixed; top: 100px; width: 100%; height: 200px; background: #00ff00 }
  img { position: absolute; top: 4000px; left: 400px }
  @media (width: 390px) { header { background: #ffff00 } }
  html { scroll-snap-type: y mandatory }
  h1, h2 { scroll-snap-align: start }
  h1 { margin: 0 }
  h2 { position: absolute; top: 3000px; margin: 0; color: white }
</style>
<header>Acme shop</header><main><h1>Things</h1><h2>Our
  prices</h2><img loading="lazy" src="/thing.svg" width="400" height="300"></main>
<div class="offer"><dialog open>Join us</dialog></div>
<div class="bar"><iframe title="Your consent"></iframe></div>
<aside></aside>
<script>
  document.querySelector("aside").attachShadow({ mode: "open" }).innerHTML =
    '<div role="dialog" style="position: fixed; inset: 0; background: #00ff00">Cookies?</div>';
  setTimeout(() => document.body.insertAdjacentHTML("beforeend",
    '<div class="late" id="cookie-wall">We bake cookies. <button>Fine</button></div>'), 1000);
</script>`;

/**
 * Gets an entry for each request to the shop, pictures included, in the order they come. The phone
 * test looks at the last one.
 */
const visitors: string[] = [];
// Paths that aren't listed fall through to the shop's page, so made-up addresses such as
// `/preise/köln.html` work as well.
publish("www.acme.example", ({ url, headers }, response) => {
  visitors.push(headers["user-agent"] ?? "");
  if (url === "/thing.svg") {
    response.setHeader("content-type", "image/svg+xml");
    response.end(
      `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 1"><path fill="#ff00ff" d="M0 0h2v1H0z"/></svg>`,
    );
  } else if (url === "/webp.jpg") {
    // The name and the type both say JPEG, but the bytes sent are WebP. A tool that believed
    // either would keep a file with the wrong ending.
    response.setHeader("content-type", "image/jpeg");
    // `photo` is declared further down. That works because this handler runs on a request, when
    // the whole module has been evaluated.
    photo.then((bytes) => sharp(bytes).webp().toBuffer()).then((bytes) => response.end(bytes));
  } else if (url === "/photo.jpg" && headers.referer) {
    // Without a referer the same address gives the shop's HTML instead, like sites that serve
    // pictures to their own pages alone. So saving this one needs `page`.
    response.setHeader("content-type", "image/jpg"); // no name of theirs, but many say it
    photo.then((bytes) => response.end(bytes));
  } else if (url === "/bucket/1") {
    // A type that says nothing of a picture, with the same bytes as the photo: they have to be
    // recognised by their content.
    response.setHeader("content-type", "binary/octet-stream");
    photo.then((bytes) => response.end(bytes));
  } else if (url === "/bucket/2") {
    // Sends no content type at all, which the refusal further down reports as "unknown type".
    response.end("no picture");
  } else if (url === "/torn.png") {
    // Nine bytes are promised and three are sent. The connection is cut in the callback of
    // `write`, once those are handed on, so the reader fails in the middle of the body and not
    // before it.
    response.writeHead(200, { "content-type": "image/png", "content-length": 9 });
    response.write("PNG", () => response.destroy());
  } else {
    response.setHeader("content-type", "text/html");
    response.end(SHOP);
  }
});
/**
 * Stored as 40x30 with orientation 6, a quarter turn, so it is seen as 30x40. It is one promise
 * for all uses, so the kept file can be compared with it byte for byte.
 */
const photo = sharp({ create: { width: 40, height: 30, channels: 3, background: "olive" } })
  .withMetadata({ orientation: 6 })
  .jpeg()
  .toBuffer();

/** As wide as drawings are kept, it is larger than a browser can draw. */
const TOO_TALL = `<svg xmlns="http://www.w3.org/2000/svg" width="1" height="100"/>`;

/** A project, the tools, and what its editor was told. It opens the project as it is first asked. */
async function project(opening = async (_folder: string) => {}) {
  const media = await mediaFolder();
  // `asked` collects what the tools ask of the editor, oldest first; tests read the latest with
  // `at(-1)`.
  const { needs, asked } = kitNeeds({
    projectFolder: async () => media.path(""),
    folderlessMediaDir: () => media.path("without a folder"),
    // The signature is made from the path alone, so a file kept again under the same path has the
    // same one. The test with a manifest writes this form by hand, and both must change together.
    registerMedia: async (paths) =>
      paths.map((path) => ({ path, contentSig: `sig ${path}` }) as PublicMediaEntry),
    editor: {
      "tavren/media": () => opening(media.path("")),
      register_media: () => ({ ok: true }),
    },
  });
  const tools = webTools(needs);
  return {
    media,
    asked,
    tools,
    // Has to be awaited before the folder is looked at: a cancelled job may still be tidying up.
    endJobs: () => needs.jobs.cancelAll(),
    use: (name: string, args: object) => callTool(tools, name, args),
    // Lets tests write `await using`, which removes the folder as the test is left, also when an
    // assertion throws.
    [Symbol.asyncDispose]: () => media[Symbol.asyncDispose](),
  };
}

type Pixel = [red: number, green: number, blue: number];

/**
 * Without alpha a pixel is three bytes, row after row: in a picture 1280 wide, [1000, 20] starts
 * at (20 * 1280 + 1000) * 3 = 79800. A place below the picture reads as black, and one beyond its
 * right edge reads from the next row, so keep places inside.
 */
async function pixelsOf(picture: Buffer, places: [x: number, y: number][]): Promise<Pixel[]> {
  const raw = sharp(picture).removeAlpha().raw();
  const { data, info } = await raw.toBuffer({ resolveWithObject: true });
  return places.map(([x, y]) => {
    const at = (y * info.width + x) * 3;
    return [data[at] ?? 0, data[at + 1] ?? 0, data[at + 2] ?? 0];
  });
}

/**
 * Allows each channel to be up to 5 off, for scaling and JPEG. On the shop's gradient 6 steps of
 * red are about 170 points, which is how exactly a position is checked. A missing pixel counts as
 * -99 and can't pass.
 */
const near = (found: Pixel | undefined, [r, g, b]: Pixel, what: string) =>
  assert.ok(
    [r, g, b].every((value, i) => Math.abs(value - (found?.[i] ?? -99)) < 6),
    `${what}: ${found}`,
  );

/** What the site shows at a position, 200 points below the window's top. */
const pageColor = (top: number): Pixel => [((top + 200) / 7290) * 255, 0, 0];

// The shop is covered four times: by an offer, a consent bar with a frame, a dialog in a shadow
// root and a cookie wall that comes after a second. All are green, so one that stays would show in
// the pixels below.
test("an agent sees a site as it stands, without what lies over it", async () => {
  await using place = await project();
  const [tool] = place.tools;
  const args = { url: "www.acme.example", find: "our PRICES", count: 2 };
  const parts = (await tool?.call(args, toolContext(), new AbortController().signal)) ?? [];
  const texts = parts.map((part) => ("text" in part ? part.text : "picture"));
  const { url, screens, images } = JSON.parse(texts.shift() ?? "");
  // The page is 7290 high and the window 810, which leaves 6480 to scroll: 6480 / 810 + 1 = 9
  // screens.
  assert.deepEqual([url, screens], ["https://www.acme.example/", 9]);
  assert.equal(images[0].url, "https://www.acme.example/thing.svg"); // it had to come into view
  // Screens count from 0. The heading stands at 3000 and is shown 15% of a window below the top,
  // so the page is scrolled to 3000 - 121.5 = 2878.5, and 2878.5 / 810 falls in screen 3.
  assert.deepEqual(texts, [
    '"our PRICES" is on screen 3',
    "screen 3 of 9",
    "picture",
    "screen 4 of 9",
    "picture",
  ]);
  const pictures = parts.flatMap((part) =>
    "data" in part ? Buffer.from(part.data, "base64") : [],
  );
  // The first picture stands where the phrase put it, the second back on the grid of screens at 4
  // * 810 = 3240, not one window further on at 3688.5. The two therefore overlap.
  for (const [at, top] of [3000 - 0.15 * 810, 4 * 810].entries()) {
    const picture = pictures[at] ?? Buffer.of();
    assert.equal((await sharp(picture).metadata()).width, 1280);
    // Places are given in the picture's pixels, so the 200 points that `pageColor` counts on
    // become 178. The column at 1000 is about 1125 points across, clear of the shop's picture,
    // which ends at 800.
    const scale = 1280 / 1440;
    const [header, page] = await pixelsOf(picture, [
      [1000, 20],
      [1000, Math.round(200 * scale)],
    ]);
    near(header, [0, 0, 255], "header");
    near(page, pageColor(top), `page at ${top}`);
  }
});

test("a site is kept as a phone shows it, and one that leads to this computer is refused", async () => {
  await using place = await project();
  const url = "https://www.acme.example/preise/k%C3%B6ln.html";
  const args = { url, what: "screen", device: "phone", screen: 2 };
  const { receipt, images } = await place.use("capture_page", args);
  const { inProject, ...told } = receipt;
  assert.match(inProject, /^library\/acme-example-preise-köln-screen-[a-z0-9]+\.jpg$/);
  // The phone's window of 390x844 at three pixels to a point.
  assert.partialDeepStrictEqual(told, { kind: "image", label: "Acme", width: 1170, height: 2532 });
  const kept = await readFile(place.media.path(inProject));
  // At that scale row 600 is 200 points down, where `pageColor` expects it. The header is yellow
  // only in a window exactly 390 wide, so it shows that the page was laid out for the phone.
  const [header, page] = await pixelsOf(kept, [
    [1000, 30],
    [1000, 600],
  ]);
  near(header, [255, 255, 0], "header");
  near(page, pageColor(2 * 844), "page");
  assert.match(visitors.at(-1) ?? "", /iPhone/);
  assert.equal(images.length, 1);

  const home = "http://127.0.0.1:1/";
  // "/" leads to this computer by a redirect before any page opens. Other paths answer 200, where
  // `location` has no effect, and the opened page goes there by itself through `refresh`. Both
  // ways must end in the same refusal.
  publish("lure.example", (request, response) => {
    response.writeHead(request.url === "/" ? 302 : 200, { location: home, refresh: `0; ${home}` });
    response.end();
  });
  for (const url of ["lure.example", "lure.example/by-itself"]) {
    const lured = place.use("open_page", { url });
    await assert.rejects(
      lured,
      /^Error: the address leads to this computer or its local network; only/,
    );
  }
});

test("a site that is one component, and fills its window, isn't taken for something in its way", async () => {
  await using place = await project();
  // The one element is fixed, fills the window and has its text in a shadow root, much like a
  // pop-up. Were it hidden, the pixel below would be white and not red.
  publish("app.example", (_request, response) => {
    response.setHeader("content-type", "text/html");
    response.end(`<body><div style="position: fixed; inset: 0"></div><script>
      document.querySelector("div").attachShadow({ mode: "open" }).innerHTML =
        '<p style="height: 100%; margin: 0; background: #ff0000">${"All of our things. ".repeat(9)}</p>';
    </script>`);
  });
  const { images } = await place.use("open_page", { url: "app.example" });
  const [picture] = images.flatMap((part) =>
    "data" in part ? Buffer.from(part.data, "base64") : [],
  );
  const [page] = await pixelsOf(picture ?? Buffer.of(), [[600, 600]]);
  near(page, [255, 0, 0], "page");
});

test("a site that scrolls inside an element is seen down to its end", async () => {
  await using place = await project();
  publish("inside.example", (_request, response) => {
    response.setHeader("content-type", "text/html; charset=utf-8");
    // The document itself can't scroll here, `#app` does. The charset matters for the curly
    // apostrophe in "What’s", which the search with a straight one has to match.
    response.end(`<!doctype html><style>
      html, body { position: fixed; inset: 0; margin: 0; overflow: hidden }
      #app { height: 100%; overflow: auto }
      main { height: 7290px; background: linear-gradient(#000000, #ff0000) }
    </style><div id="app"><main></main><h2>What’s new</h2></div>`);
  });
  const [tool] = place.tools;
  const args = { url: "inside.example", find: "what's new" };
  const [facts, found, , picture] =
    (await tool?.call(args, toolContext(), new AbortController().signal)) ?? [];
  // The heading adds a little to the 7290, so slightly more than 8 windows are left to scroll;
  // rounded up and with the first screen that makes 10.
  assert.equal(JSON.parse(facts && "text" in facts ? facts.text : "").screens, 10);
  // The heading is too near the end to be brought to the window's top. The page stops at its
  // bottom, about 6550 down, which is screen 8.
  assert.deepEqual(found, { type: "text", text: `"${args.find}" is on screen 8` });
  const shown = Buffer.from(picture && "data" in picture ? picture.data : "", "base64");
  const [page] = await pixelsOf(shown, [[600, 600]]);
  near(page, [250, 0, 0], "page");
});

test("an article in a site's own components is read, and seen down to its end under what pins it", async () => {
  publish("portal.example", (_request, response) => {
    response.setHeader("content-type", "text/html");
    // The body is pinned, as sites do while a consent box is open, so four screens can be counted
    // only once it is released. The hidden menu's "Closed" must stay out of the text.
    response.end(`<!doctype html><body style="position: fixed; overflow: hidden"><site-article></site-article>
      <nav hidden><site-menu></site-menu></nav>
      <div class="consent" style="position: fixed; inset: 0">Cookies</div><script>
      document.querySelector("site-article").attachShadow({ mode: "open" }).innerHTML =
        '<style>h2 { margin-top: 3000px }</style><h1>Storm</h1><h2>At the <b>harbour</b></h2><p>Boats sank.</p>';
      document.querySelector("site-menu").attachShadow({ mode: "open" }).innerHTML = '<p>Closed</p>';
    </script>`);
  });
  await using place = await project();
  const [tool] = place.tools;
  // Drops the pictures and gives the texts in order: the facts first, then what is said of the
  // phrase and the screens.
  const look = async (find: string) => {
    const args = { url: "portal.example", find, count: 1 };
    const parts = (await tool?.call(args, toolContext(), new AbortController().signal)) ?? [];
    return parts.flatMap((part) => ("text" in part ? part.text : []));
  };
  const [facts = "", ...said] = await look("boats sank");
  const { text, headings, screens } = JSON.parse(facts);
  assert.deepEqual([text, screens], ["Storm\nAt the harbour\nBoats sank.", 4]);
  assert.equal(headings[1].text, "At the harbour");
  assert.deepEqual(said, ['"boats sank" is on screen 2', "screen 2 of 4"]);

  // Both words are on the page, but never next to each other. `open_page` still answers and says
  // so, while `capture_page` refuses, as it would otherwise keep the wrong place.
  const missing = /"The boats" isn't on the page in one piece/;
  assert.match((await look("The boats")).join(), missing);
  const args = { url: "portal.example", what: "screen", find: "The boats" };
  await assert.rejects(place.use("capture_page", args), missing);
  assert.deepEqual(place.asked, []); // no other place was kept for it
});

test("what stays behind a page as it scrolls is seen, and what lies over it isn't", async () => {
  publish("fly.example", (_request, response) => {
    response.setHeader("content-type", "text/html");
    // Sky and shade are both fixed and fill the window. Only their stacking differs: the sky lies
    // behind `main`, the shade over it. Blue means that the right one was hidden.
    response.end(`<!doctype html><style>
      .sky, .shade { position: fixed; inset: 0; background: #0000ff }
      .shade { background: #00ff00 }
      main { position: relative; height: 3000px }</style>
      <div id="site"><div class="sky"></div><main>Fly</main></div><div class="shade"></div>`);
  });
  publish("brief.example", (_request, response) => {
    response.setHeader("content-type", "text/html");
    response.end(`<!doctype html><body style="background: #0000ff">Members only
      <div style="position: fixed; inset: 0; background: #00ff00"></div>`);
  });
  await using place = await project();
  const sites = ["fly", "brief"];
  for (const url of sites.map((name) => `${name}.example`)) {
    // The second site is a single screen high, so asking for screen 1 goes past its end, and a
    // picture is expected all the same.
    const args = { url, from: 1, count: 1 };
    const parts = await place.tools[0]?.call(args, toolContext(), new AbortController().signal);
    const [picture = ""] = (parts ?? []).flatMap((part) => ("data" in part ? part.data : []));
    const [seen] = await pixelsOf(Buffer.from(picture, "base64"), [[600, 300]]);
    near(seen, [0, 0, 255], url);
  }
});

test("what a site asks for late, counts up or fades in is read and seen as it ends", async () => {
  publish("figures.example", ({ url }, response) => {
    response.setHeader("content-type", "text/html");
    // The count takes about 2.4 seconds to reach 30 and starts when `main` comes into view. The
    // text is set only when it differs, so the page falls still after that. Leaving the view takes
    // `seen` away again, so the fade of a second is run anew for the picture.
    const page = `<!doctype html><style>
      body { margin: 1000px 0 0 }
      main { height: 810px; background: #0000ff; opacity: 0; transition: opacity 1s }
      .seen { opacity: 1 }</style><main></main><script>
      const main = document.querySelector("main");
      let begun;
      const count = () => {
        const text = Math.min(30, Math.ceil((performance.now() - begun) / 80)) + " customers";
        if (main.textContent !== text) main.textContent = text;
      };
      fetch("/figures").then(() => new IntersectionObserver(([{ isIntersecting }]) => {
        main.classList.toggle("seen", isIntersecting);
        if (!isIntersecting || begun) return;
        begun = performance.now();
        setInterval(count, 20);
      }).observe(main));</script>`;
    // Four seconds is within the time that `allHasCome` gives a page's requests. Before the answer
    // nothing watches `main`, so a look taken too early finds neither text nor colour.
    setTimeout(() => response.end(page), url === "/figures" ? 4000 : 0);
  });
  await using place = await project();
  const args = { url: "figures.example", from: 1, count: 1 };
  const { receipt, images } = await place.use("open_page", args);
  assert.equal(receipt.text, "30 customers");
  const [picture] = images.flatMap((part) => ("data" in part ? part.data : []));
  const [seen] = await pixelsOf(Buffer.from(picture ?? "", "base64"), [[600, 600]]);
  near(seen, [0, 0, 255], "what fades in");
});

test("a page that leads on while an agent looks at it is seen where it leads", async () => {
  await using place = await project();
  publish("gate.example", ({ url }, response) => {
    response.setHeader("content-type", "text/html");
    // The scroll through while the page is opened ends at the top and makes `tops` 1. The next
    // scroll away, made for the first picture, leaves for `/inside`, whose script is just `false`.
    // So the document goes while it is being worked on.
    const leave = `let tops = 0; onscroll = () => {
      if (scrollY === 0) tops++;
      else if (tops) location.href = "/inside"; // it has been scrolled through before
    }`;
    response.end(`<body style="height: 3000px"><script>${url === "/" && leave}</script>`);
  });
  const [tool] = place.tools;
  const args = { url: "gate.example", from: 1, count: 2 };
  const parts = await tool?.call(args, toolContext(), new AbortController().signal);
  // The facts, then a caption and a picture for each of two screens.
  assert.equal(parts?.length, 5);
});

test("a PDF is no empty page", async () => {
  await using place = await project();
  // The body is nothing but a first line: the refusal has to come from the document's type, not
  // from its content.
  publish("paper.example", (_request, response) => {
    response.setHeader("content-type", "application/pdf");
    response.end("%PDF-1.1");
  });
  const opened = place.use("open_page", { url: "paper.example" });
  await assert.rejects(opened, /^Error: the page did not open: it is a PDF$/);
});

test("a film of a site scrolls evenly from screen to screen, and is made once", async () => {
  await using place = await project();
  const args = {
    url: "https://www.acme.example/",
    what: "scroll",
    from: 1,
    to: 3,
    seconds: 2,
    name: "Acme: prices",
    waitSec: 50,
  };
  // Asks with the same arguments until the film is done, since a call may answer "running" after
  // its 50 seconds. It has no limit of its own.
  const film = async () => {
    for (;;) {
      const { receipt } = await place.use("capture_page", args);
      if (receipt.status === "done") return receipt;
    }
  };
  const made = await film();
  const { jobId, assetId, inProject, ...told } = made;
  assert.deepEqual(told, {
    ok: true,
    status: "done",
    kind: "video",
    label: "Acme (scroll)",
    width: 1920,
    height: 1080,
    seconds: 2,
    source: "https://www.acme.example/",
    next: "Place it with add_clips or insert_clips using this assetId.",
  });
  assert.match(inProject, /^library\/Acme-prices-[a-z0-9]+\.mp4$/);
  const sent = place.asked.at(-1)?.args;
  const asset = { id: assetId, kind: "video", durationSec: 2, hasAudio: false, collection: "Web" };
  assert.partialDeepStrictEqual(sent, { assets: [asset] });

  // Cuts 2x2 pixels out of every frame. The film has 1920 pixels for 1440 points, so row 266 is
  // about 200 points down, as in `pageColor`, and column 1200 is 900 points across, beside the
  // shop's picture.
  const frames = ["-i", place.media.path(inProject), "-vf", "crop=2:2:1200:266", "-f", "rawvideo"];
  const raw = ["-v", "error", ...frames, "-pix_fmt", "rgb24", "-"];
  const pixels = await run("ffmpeg", raw, AbortSignal.timeout(60_000));
  // A frame is 2 * 2 * 3 = 12 bytes, and its first is red. This turns `pageColor` round to get the
  // scroll position: red 35 gives 35 / 255 * 7290 - 200, about 800. Two seconds are 60 frames; one
  // that is missing reads as -200 and fails.
  const tops = Array.from({ length: 60 }, (_, at) => ((pixels[at * 12] ?? 0) / 255) * 7290 - 200);
  // Screens 1 and 3 are at 810 and 2430. Easing in and out alike puts the middle frame halfway, at
  // 1620.
  for (const [top, at] of [
    [810, 0],
    [1620, 30],
    [2430, 59],
  ] as const) {
    assert.ok(Math.abs((tops[at] ?? 0) - top) < 150, `${tops[at]} at frame ${at}`);
  }
  // One step of red is almost 29 points, so 60 lets the colour waver by two steps without taking
  // it for scrolling back.
  assert.ok(tops.every((top, at) => top >= (tops[at - 1] ?? 0) - 60));

  assert.equal((await film()).assetId, assetId);
  assert.equal((await readdir(place.media.path("library"))).length, 1);
  // With its file gone the film has to be recorded anew, which gives a job that is still running
  // and can be cancelled. The same arguments lead to that job.
  await rm(place.media.path(inProject));
  const again = await place.use("capture_page", { ...args, waitSec: 0 });
  assert.equal(again.receipt.status, "running");
  const stopped = await place.use("capture_page", { ...args, cancel: true });
  assert.equal(stopped.receipt.status, "cancelled");
  await place.endJobs();
  assert.deepEqual(await readdir(place.media.path("library")), []);
});

test("a project that is opened for a picture doesn't find its file there before", async () => {
  // Filled when the editor is first asked for the project's media. If that never happened it would
  // stay undefined and fail the comparison too.
  let found: string[] | undefined;
  await using place = await project(async (folder) => {
    found = await readdir(folder);
  });
  await place.use("save_image", { url: "https://www.acme.example/bucket/1" });
  assert.deepEqual(found, []);
});

test("a picture that the project has already stays the asset that it is, with its name", async () => {
  await using place = await project();
  const page = "https://www.acme.example/";
  const args = { url: `${page}photo.jpg`, page };
  const save = async () => (await place.use("save_image", args)).receipt;
  const { inProject } = await save();
  // Must equal what the `registerMedia` of `project()` gives for this path, as the signature is
  // what ties the file to its entry in the manifest.
  const sig = `sig ${place.media.path(inProject)}`;
  const found = { assetId: "local_1", sig, kind: "library", path: inProject, name: "photo" };
  const manifest = { format: "tavren-project", version: 1, id: "p1", media: [found] };
  await writeFile(place.media.path("project.json"), JSON.stringify(manifest));
  assert.equal((await save()).assetId, "local_1");
  const told = place.asked.at(-1)?.args.assets as { id: string; label: string }[];
  assert.deepEqual([told[0]?.id, told[0]?.label], ["local_1", "photo"]);
});

test("pictures are kept as they are, or drawn", async () => {
  await using place = await project();
  const page = "https://www.acme.example/";
  const save = async (args: object) => (await place.use("save_image", args)).receipt;
  // Each of these characters takes two UTF-16 units and four bytes. After the single "a", a cut at
  // an even number of units would halve one, and the name on disk would no longer match the one
  // reported, which the look into the folder below compares.
  const kept = await save({ url: `${page}photo.jpg`, page, name: `a${"𠝹".repeat(30)}` });
  // The same bytes are kept once, under the first name, whether they come without a name or from
  // another address.
  assert.equal((await save({ url: `${page}photo.jpg`, page })).inProject, kept.inProject);
  assert.equal((await save({ url: `${page}bucket/1` })).inProject, kept.inProject);
  assert.deepEqual(await readdir(place.media.path("library")), [basename(kept.inProject)]);
  assert.partialDeepStrictEqual(kept, { width: 30, height: 40, source: page });
  // Not encoded anew: the bytes, with their orientation mark, are those that the site sent.
  assert.deepEqual(await readFile(place.media.path(kept.inProject)), await photo);
  const mislabelled = await save({ url: `${page}webp.jpg` });
  assert.match(mislabelled.inProject, /\.png$/);
  // A name of blanks counts as none, so it is made from the address. The drawing has no size, only
  // a 2 to 1 view box, and is drawn 1200 wide.
  const { inProject, width, height } = await save({ url: `${page}thing.svg`, name: "  " });
  assert.match(inProject, /^library\/acme-example-thing-image-[a-z0-9]+\.png$/);
  assert.deepEqual([width, height], [1200, 600]);
  const [drawn] = await pixelsOf(await readFile(place.media.path(inProject)), [[600, 300]]);
  near(drawn, [255, 0, 255], "drawn");

  // The patterns are held against the error as text, hence the "Error: " at the start of some.
  // Drawn 1200 wide like the one above, TOO_TALL would be 120,000 high.
  const refusals: [args: object, refusal: RegExp][] = [
    [{ url: page }, /^Error: that address is not a picture \(text\/html\); open the page/],
    [{ url: `${page}bucket/2` }, /^Error: that address is not a picture \(unknown type\); open/],
    [{ url: `${page}torn.png` }, /^Error: the connection was closed before all had come$/],
    [{ svg: "<svg/>" }, /`page` is required with `svg`/],
    [{ svg: TOO_TALL, page }, /^Error: the picture could not be read$/],
    [{ svg: "<p>", page }, /must be the markup of one <svg> element/],
    [{}, /`url` is required/],
    [{ url: "http://127.0.0.1/a.png" }, /only public web pages/],
  ];
  for (const [args, refusal] of refusals) await assert.rejects(save(args), refusal);
});
