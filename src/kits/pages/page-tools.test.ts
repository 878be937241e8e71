import assert from "node:assert/strict";
import { mkdir, readdir, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, before, test } from "node:test";
import sharp from "sharp";
import { BLINKING_GIF } from "../../../tests/blinking-gif.ts";
import { callTool, kitNeeds, toolContext } from "../../../tests/kit-needs.ts";
import { home } from "../../../tests/own-home.ts";
import { programsFor, until } from "../../../tests/processes.ts";
import { registerSchemes } from "../../platform/addresses.ts";
import { closeNamedSessions } from "../../platform/browser/named-session.ts";
import { WorkFolders } from "../../render/work-folders/work-folders.ts";
import { installWorkProtocol } from "../../render/work-folders/work-scheme.ts";
import { pageTools } from "./page-tools.ts";

/**
 * The same instance goes to the tools and to the protocol handler that is installed before the
 * tests.
 */
const workFolders = new WorkFolders();
const ctx = toolContext({ workspace: home });
const edit = join(home, "edit");
/**
 * `asked` gathers the calls that reach the editor. The mounting test compares the whole list, so
 * any other test that got through to the editor would break it.
 */
const { needs, asked } = kitNeeds({
  workFolders,
  editor: {
    // A mount is answered with the id inside the clip and a removal with a mere count, so the
    // receipt has to find its clipId in two different places.
    mount_code_stage: ({ entry, remove }) => ({
      ok: true,
      data: remove ? { count: 1 } : { clip: { id: "stage1", entry, startFrame: 0, revision: 2 } },
    }),
  },
});
const tools = pageTools(needs);
const call = (name: string, args: object, signal = new AbortController().signal) =>
  callTool(tools, name, args, { ctx, signal });

/** Its left half has the time as its red: a hundredth of a second is one step. */
const page = (more = "") => `<!doctype html><style>
  body { margin: 0 } p { height: 40px; margin: 0 }
  #stage { width: 320px; height: 200px } #box { width: 50%; height: 100% }
</style><p></p><div id="stage"><div id="box"></div></div><script>
  const box = document.getElementById("box");
  let last = 0;
  window.frameAt = async (t) => {
    box.style.background = "lime"; // a wrong picture first
    await new Promise((resolve) => setTimeout(resolve, 1));
    if (t === 2.5) throw new Error("torn");
    box.style.background = "rgb(" + Math.round(t * 100) + " 0 " + last + ")";
    ${more}
  };
  window.__ready = true;</script>`;

before(async () => {
  registerSchemes([{ scheme: "tavren-work" }]);
  installWorkProtocol(workFolders, { mimeFor: () => "" });
  await mkdir(edit);
  // The blue of this page holds the time of the drawing before, so the same moment looks different
  // depending on where the page comes from.
  await writeFile(join(edit, "wild.html"), page("last = t * 100;"));
  await writeFile(join(edit, "intro.html"), page());
});
after(() => closeNamedSessions());

async function pointIn(picture: string | Buffer, x: number, y: number) {
  const { data, info } = await sharp(picture).raw().toBuffer({ resolveWithObject: true });
  // Pixels lie row by row: in a picture 320 wide with 3 channels, the point (20, 2) starts at (2 *
  // 320 + 20) * 3 = 1980.
  const at = (y * info.width + x) * info.channels;
  return [...data.subarray(at, at + info.channels)];
}
/**
 * JPEG shifts colours a little, so each channel may be off by up to 5. A channel missing from
 * `wanted` counts as 0, so an opaque alpha of 255 would fail against three values.
 */
const isNear = (found: number[], wanted: number[]) =>
  found.every((value, at) => Math.abs(value - (wanted[at] ?? 0)) < 6);

test("an agent reads what had to be left out of a page that gets its browser stuck", async () => {
  // No style stops a GIF that is a border.
  const border = `<p style="border: 20px solid; border-image: url(${BLINKING_GIF}) 1">`;
  const file = join(edit, "stuck.html");
  await writeFile(file, page() + border);
  // It is enough frames for one of them to meet the GIF as it moves on.
  const run = {
    page: "edit/stuck.html",
    from: 3,
    duration: 10,
    fps: 60,
    out: "stuck",
    waitSec: 100,
  };
  // With up to 100 s to wait, the call can answer with the finished render instead of a running
  // job.
  const answer = await call("render_frames", run);
  // The page goes before the check, so that even a failure here leaves no extra page for the tests
  // that follow.
  await rm(file);
  assert.match(JSON.stringify(answer), /"frames":600.*GIFs stand still/);
});

test("shapes and colours that change by themselves don't get a page stuck", async () => {
  const file = join(edit, "shapes.html");
  // One paragraph animates its clip-path and the other its colour, each for 1 s after a delay of
  // 0.5 s.
  const html = `<!doctype html><style>@keyframes open { from { clip-path: inset(0 100% 0 0) } to { clip-path: inset(0) } }
    @keyframes turn { from { background: red } to { background: lime } }
    p { height: 20px; background: red; animation: open 1s 0.5s both } p + p { animation-name: turn }</style>
    <div id="stage" style="width: 320px; height: 200px"><p></p><p></p></div><script>
    window.frameAt = () => {};
    setTimeout(() => { window.__ready = true }, 200);</script>`;
  await writeFile(file, html);
  const run = { page: "edit/shapes.html", duration: 3, fps: 10, out: "shapes", waitSec: 100 };
  const answer = JSON.stringify(await call("render_frames", run));
  await rm(file);
  assert.match(answer, /"frames":30/);
  // The note about a page that stands still contains this word, so its absence means that nothing
  // was left out.
  assert.doesNotMatch(answer, /stuck/);
});

test("an agent sees its page at the times that it asks for, and how it moves", async () => {
  const motion = { from: 1, duration: 0.5 };
  // The text "3" and the -1 are dropped without an error, which leaves two pictures, at 2 s and
  // 0.5 s.
  const times = [2, "3", -1, 0.5];
  // The tool is called directly, because the test needs the raw parts: the report first, then the
  // pictures with their captions.
  const tool = tools.find(({ name }) => name === "look");
  const parts = await tool?.call(
    { times, motion, page: "./edit/intro.html" },
    ctx,
    new AbortController().signal,
  );
  const [report, ...stills] = parts ?? [];
  const texts = stills.filter(({ type }) => type === "text");
  assert.deepEqual(
    texts,
    ["t=2s (320x200)", "t=0.5s (320x200)"].map((text) => ({ type: "text", text })),
  );
  const pictures = stills.flatMap((part) =>
    part.type === "image" ? [Buffer.from(part.data, "base64")] : [],
  );
  for (const [at, red] of [200, 50].entries()) {
    const picture = pictures[at] as Buffer;
    // So close to the top, this point would be white if the 40 px paragraph above the stage were
    // in the picture.
    assert.ok(isNear(await pointIn(picture, 20, 2), [red, 0, 0]));
    // The right half is unpainted and gets the white background.
    assert.ok(isNear(await pointIn(picture, 300, 198), [255, 255, 255]));
  }
  const told = JSON.parse(report?.type === "text" ? report.text : "").motion;
  // Half a second at the usual 30 fps is 15 frames.
  assert.deepEqual(
    [told.frames, told.from, told.to, told.seek],
    [15, 1, 1.5, { at: 1, changedRatio: 0, mismatch: false }],
  );
  // After the last frame, at about 1.47 s, the page returns to 1 s with another blue in its left
  // half, far more than the share that is let pass.
  const wild = await call("look", { times: [0], motion, page: "wild.html" });
  assert.equal(wild.receipt.motion.seek.mismatch, true);
});

test("frames lie in their place in the film, and are see-through if asked", async () => {
  // The spaces around the folder name are trimmed. Starting 1 s in at 10 fps puts the first file
  // at 00011.
  const inPlace = { page: "intro.html", fps: 10, from: 1, out: " takes " };
  // Both runs write to one folder at the same time, so neither may clear away the other's files.
  const renders = [
    call("render_frames", { ...inPlace, duration: 0.4 }),
    call("render_frames", { ...inPlace, duration: 0.2, transparent: true }),
  ];
  const [{ receipt }, see] = (await Promise.all(renders)) as [
    Awaited<(typeof renders)[0]>,
    Awaited<(typeof renders)[0]>,
  ];
  const out = join(edit, "takes");
  // The job's id and the seconds differ from run to run, so they are overwritten before comparing.
  assert.deepEqual(
    { ...receipt, jobId: "", seconds: 0 },
    {
      ok: true,
      status: "done",
      jobId: "",
      frames: 4,
      fps: 10,
      out,
      pattern: "%05d.jpg",
      size: "320x200",
      seconds: 0,
    },
  );
  assert.equal(see.receipt.pattern, "%05d.png");
  assert.deepEqual((await readdir(out)).sort(), [
    "00011.jpg",
    "00011.png",
    "00012.jpg",
    "00012.png",
    "00013.jpg",
    "00014.jpg",
  ]);
  // File 00013 is the frame at 12 / 10 = 1.2 s, hence a red of 120.
  assert.ok(isNear(await pointIn(join(out, "00013.jpg"), 20, 100), [120, 0, 0]));
  // PNG loses nothing, so the colour must match exactly.
  assert.deepEqual(await pointIn(join(out, "00012.png"), 20, 100), [110, 0, 0, 255]);
  assert.deepEqual((await pointIn(join(out, "00012.png"), 300, 100))[3], 0);
  await until(() => programsFor(home).length === 0);
});

test("a part of a film is drawn beside a longer one, which ends at once when it is stopped", async () => {
  // At the default 30 fps these are 18,000 frames, enough to be still running while the short part
  // is drawn.
  const long = { duration: 600, from: 3, page: "intro.html" };
  const source = needs.jobs.source();
  const { receipt } = await call("render_frames", { ...long, waitSec: 0 });
  const part = await call("render_frames", { duration: 0.1, page: "intro.html" });
  const { status } = await source.read(receipt.jobId, ctx);
  assert.deepEqual([receipt.status, part.receipt.status, status], ["running", "done", "running"]);
  // The job is found by its arguments, so these must be the same as at the start.
  await call("render_frames", { ...long, cancel: true });
  // Cancelling is a request, so the test waits for the job to settle before it reads the status.
  await source.settled(receipt.jobId, ctx, AbortSignal.timeout(20_000));
  assert.equal((await source.read(receipt.jobId, ctx)).status, "cancelled");
  await until(() => programsFor(home).length === 0);
});

/**
 * A text must equal the whole message, while a pattern need only match it. The first row asks for
 * 2.5 s, the one time at which the test page throws.
 */
const refused: [name: string, args: object, message: string | RegExp][] = [
  ["look", { times: [2.5], page: "intro.html" }, "frameAt(2.5s) failed: torn"],
  ["look", { times: [-1] }, "`times` must list at least one time in seconds"],
  ["look", { times: Array(13).fill(1) }, "at most 12 times per call; ask again for the rest"],
  [
    "look",
    { times: [0], page: "scenes/intro.html" },
    "`page` must be an HTML file directly inside edit/, such as page.html",
  ],
  [
    "look",
    { times: [0], page: "../intro.html" },
    "`page` must be an HTML file inside edit/, such as page.html",
  ],
  [
    "look",
    { times: [0], page: "none.html" },
    "no composition page named none.html; the pages are: intro.html, wild.html",
  ],
  [
    "look",
    { times: [0], motion: { from: 0, duration: 4.02 } },
    "motion must span 2–120 frames at the output fps. Adjust duration.",
  ],
  [
    "look",
    { times: [0], motion: { from: 0, duration: 1, fps: 0.5 } },
    /^motion needs a non-negative from/,
  ],
  [
    "render_frames",
    { duration: 0 },
    "`duration` must be above 0, `from` 0 or more, `fps` between 1 and 60",
  ],
  [
    "render_frames",
    { duration: 1, out: "../x" },
    "`out` is a directory inside edit/, such as frames or frames-16x9",
  ],
  [
    "render_frames",
    { duration: 1, out: "away" },
    "`out` is a directory inside edit/, such as frames or frames-16x9",
  ],
  ["mount_code_stage", { startFrame: 1.5 }, "`startFrame` must be a non-negative integer"],
];
test("what can't be drawn is refused", async () => {
  // The link lies inside edit/ by name but leads out of it, which is what the row with "away"
  // needs.
  await symlink("/tmp", join(edit, "away"));
  // Has a stage but no frameAt of its own, and the refusal that lists the pages must not name it.
  await writeFile(join(edit, "app.html"), '<div id="stage"></div><script src="app.js"></script>');
  for (const [name, args, message] of refused) await assert.rejects(call(name, args), { message });
});

test("a page that never gets ready says why", async () => {
  // Nothing defines frameAt here, so the script throws before the page could become ready, and
  // that error has to reach the agent.
  await writeFile(join(edit, "broken.html"), "<div id=stage></div><script>frameAt.x()</script>");
  const broken = call("look", { times: [0], page: "broken.html" });
  await assert.rejects(broken, {
    message: /^the page reported errors before it was ready:\n.*frameAt is not defined$/,
  });
  await writeFile(
    join(edit, "broken.html"),
    "<script>window.frameAt = () => {}; window.__ready = true</script>",
  );
  // No page is named, so the one saved last is taken, which is the file just rewritten.
  await assert.rejects(call("look", { times: [0] }), {
    message: "the page has no #stage with a size",
  });
  await until(() => programsFor(home).length === 0);
});

test("a page is mounted on the timeline, and taken from it again", async () => {
  // Each value needs cleaning: null counts as left open, the label is cut to 80 characters, the
  // query loses its question marks, and 1 isn't a boolean, so opaque is dropped.
  const args = {
    page: "intro.html",
    startFrame: null,
    label: "x".repeat(100),
    query: "??a=1",
    opaque: 1,
  };
  const { receipt } = await call("mount_code_stage", args);
  const { note, ...mounted } = receipt;
  const clip = { id: "stage1", entry: "edit/intro.html", startFrame: 0, revision: 2 };
  // The editor's own clip stays in the receipt beside the fields picked from it.
  assert.deepEqual(mounted, {
    ok: true,
    clip,
    clipId: "stage1",
    entry: "edit/intro.html",
    startFrame: 0,
    revision: 2,
  });
  assert.match(note, /^The page is mounted live/);
  const removed = await call("mount_code_stage", { remove: true, clipId: " stage1 " });
  assert.deepEqual(removed.receipt, {
    ok: true,
    removed: true,
    count: 1,
    clipId: "stage1",
    note: "Removed the live Vistrel stage clip from the timeline.",
  });
  // Exactly these two requests may have reached the editor; the refused startFrame of 1.5 failed
  // before that.
  assert.deepEqual(
    asked.map(({ args }) => args),
    [
      { entry: "edit/intro.html", label: "x".repeat(80), query: "a=1", bumpRevision: true },
      { clipId: "stage1", remove: true },
    ],
  );
});

test("a stage that its page centres is drawn whole", async () => {
  // The stage is wider than the window's 1080 px. Its border is 20 px thick, so a red point 5 px
  // in from two opposite corners shows that nothing is cut off.
  const style = `body { margin: 0; height: 100vh; display: grid; place-items: center }
    #stage { box-sizing: border-box; width: 1600px; height: 900px; border: 20px solid red }`;
  const html = `<!doctype html><style>${style}</style><div id="stage"></div>
    <script>window.frameAt = () => {}; window.__ready = true</script>`;
  await writeFile(join(edit, "centred.html"), html);
  const { receipt } = await call("render_frames", { duration: 1, fps: 1, page: "centred.html" });
  for (const [x, y] of [
    [5, 5],
    [1595, 895],
  ] as const) {
    assert.ok(isNear(await pointIn(join(receipt.out, "00001.jpg"), x, y), [255, 0, 0]));
  }
});

test("a stage as large as its window is drawn in the size that is told", async () => {
  // Sized by the window, the stage would grow along if the window were widened to fit the margins
  // around it. The picture must keep the size first measured.
  const style = "#stage { width: 100vw; height: 100vh }"; // beside the usual margins
  // A const in a plain script doesn't become a property of window, yet such a page has to be drawn
  // too.
  const html = `<!doctype html><style>${style}</style><div id="stage"></div>
    <script>const frameAt = () => {}; window.__ready = true</script>`;
  await writeFile(join(edit, "full.html"), html);
  const { receipt } = await call("render_frames", { duration: 1, fps: 1, page: "full.html" });
  const { width, height } = await sharp(join(receipt.out, "00001.jpg")).metadata();
  assert.deepEqual([receipt.size, width, height], ["1080x1920", 1080, 1920]);
});
