/*
 * Runs the graphic tool from end to end against a small editor held in memory, with pages really
 * rendered and films really written to disk. Each test gets its own editor and tools from
 * `editorWith`, but the project folder and the work folders are shared. Films therefore pile up
 * from test to test: the first test expects nothing but its own film and page in the folder, and
 * the one about failures needs that folder to exist, so the written order matters.
 */
import assert from "node:assert/strict";
import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { callTool, kitNeeds } from "../../../tests/kit-needs.ts";
import { home } from "../../../tests/own-home.ts";
import { programsFor, until } from "../../../tests/processes.ts";
import type { PublicMediaEntry } from "../../core/answers/media.ts";
import { readRaw } from "../../models/runtime/films/still-picture.ts";
import { registerSchemes } from "../../platform/addresses.ts";
import { closeNamedSessions } from "../../platform/browser/named-session.ts";
import { WorkFolders } from "../../render/work-folders/work-folders.ts";
import { installWorkProtocol } from "../../render/work-folders/work-scheme.ts";
import { graphicTools } from "./graphic-tools.ts";

const project = join(home, "trip");
const renders = join(project, "renders");
const workFolders = new WorkFolders();
/**
 * Clips set up by a test have `frames` as start and end, whereas those added by the tool carry
 * `startFrame` instead.
 */
type Clip = {
  id: string;
  assetId: string;
  frames?: number[];
  startFrame?: number;
  box?: object;
  isLive?: boolean;
};
type Asset = { id: string; localSig: string; durationSec: number };
type Changes = { clipId: string; source?: [number, number]; box?: object };
/**
 * At ten frames a second, frame 4 is shown at 0.4 s and six frames last 0.6 s.
 */
const FPS = 10;

/** What the editor has: a timeline that shows what is put on it. */
function editorWith(clips: Clip[] = []) {
  // Both maps are filled by `register_media`: the signatures serve the media answer below, the
  // lengths serve the check in `swap_clip_media`.
  const media = new Map<string, string>();
  const seconds = new Map<unknown, number>();
  const editor = {
    get_state: () => ({
      ok: true,
      data: { canvas: { width: 400, height: 300, fps: FPS }, tracks: [{ clips }] },
    }),
    register_media({ assets }: Record<string, unknown>) {
      for (const { id, localSig, durationSec } of assets as Asset[]) {
        media.set(id, localSig);
        seconds.set(id, durationSec);
      }
      return { ok: true };
    },
    add_clips(args: Record<string, unknown>) {
      clips.push(...(args.clips as Clip[]));
      return { ok: true };
    },
    swap_clip_media({ clipId, assetId }: Record<string, unknown>) {
      for (const clip of clips) {
        if (clip.id !== clipId) continue;
        const [from = 0, to = 0] = clip.frames ?? [];
        // This check makes the order of calls matter: a film of 3 frames cannot go into a clip of
        // 6 until that clip has been shortened.
        assert.ok(Number(seconds.get(assetId)) * FPS >= to - from, "the medium is too short");
        clip.assetId = String(assetId);
      }
      return { ok: true };
    },
    set_clip_properties({ items }: Record<string, unknown>) {
      for (const { clipId, source, ...changes } of items as Changes[]) {
        const clip = clips.find(({ id }) => id === clipId);
        // A live clip may be swapped and get a new box, but the tool must not send it a source
        // range.
        assert.ok(!clip?.isLive || !source, "a graphic clip has no source");
        const [start = 0] = clip?.frames ?? [];
        // The start stays and the end follows the source: a clip at 20 with a source of 0 to 0.6 s
        // gets the frames 20 to 26.
        const frames = source && [start, start + (source[1] - source[0]) * FPS];
        if (clip) Object.assign(clip, changes, frames && { frames });
      }
      return { ok: true };
    },
    // A fixed answer whatever is asked, so the tests of live graphics look at what was sent.
    place_graphics: () => ({
      ok: true,
      data: { placed: [{ clipId: "live1", frames: [30, 120], dataKeys: ["title"] }] },
    }),
    inspect_timeline: () => ({ ok: true }),
    "tavren/media": ({ ids }: Record<string, unknown>) => ({
      media: (ids as string[]).map((id) => ({ id, kind: "video", contentSig: media.get(id) })),
    }),
  };
  const { needs, asked } = kitNeeds({
    editor,
    workFolders,
    projectFolder: async () => project,
    // The path of the film doubles as its signature. `pathForSig` can then tell by reading the
    // file whether the film is still there, and deleting it is enough to make it missing.
    registerMedia: async ([path = ""]) => [{ path, contentSig: path } as PublicMediaEntry],
    pathForSig: async (sig) =>
      readFile(sig).then(
        () => sig,
        () => null,
      ),
  });
  const tools = graphicTools(needs);
  const call = (args: object, signal = new AbortController().signal) =>
    callTool(tools, "render_graphic", args, { signal });
  return { call, asked, clips, needs };
}

before(async () => {
  registerSchemes([{ scheme: "tavren-work" }]);
  installWorkProtocol(workFolders, { mimeFor: () => "" });
  // Only the project's own folder is made here; the one for renders comes with the first bake.
  await mkdir(project);
});
after(() => closeNamedSessions());

/** The upper half has the time as its green, a tenth of a second being a step of ten. */
const PAGE = `<!doctype html><style>body { margin: 0 } #stage { width: 100px; height: 100px }
  i { display: block; height: 50px }</style><div id="stage"><i></i></div><script>
  window.frameAt = (t) => {
    document.querySelector("i").style.background = "rgb(200 " + Math.round(t * 100) + " 0)";
  };
  window.__ready = true;</script>`;
/**
 * The box leaves out x and y to have them filled in, and its width is no whole number of pixels on
 * the canvas of 400.
 */
const bake = {
  html: PAGE,
  bake: true,
  startFrame: 5,
  durationFrames: 6,
  box: { w: 0.333, h: 0.5 },
};

/**
 * Gives one frame, counted from 0, as raw pixels of four bytes: red, green, blue and alpha.
 */
async function frameOf(film: string, frame: number) {
  const one = [
    "-vf",
    `select=eq(n\\,${frame})`,
    "-frames:v",
    "1",
    "-f",
    "rawvideo",
    "-pix_fmt",
    "rgba",
  ];
  // The decoder is named because ffmpeg's built-in one for VP9 ignores the alpha channel, and the
  // test below is about just that.
  return readRaw("ffmpeg", ["-v", "error", "-c:v", "libvpx-vp9", "-i", film, ...one, "pipe:1"]);
}

test("a baked graphic is a film that shows what lies below, and is made again only when it has gone", async () => {
  const { call, clips } = editorWith();
  const { receipt } = await call(bake);
  // The two ids differ from run to run, so they are taken out before the rest is compared whole.
  const { assetId, jobId, ...told } = receipt;
  assert.match(assetId, /^gfx_[0-9a-f]{12}$/);
  const box = { x: 0, y: 0, w: 0.333, h: 0.5 };
  const note = "#stage was not the box size; the picture was scaled to fit";
  assert.deepEqual(told, {
    ok: true,
    status: "done",
    mode: "baked",
    clipId: `${assetId}_clip`,
    frames: { start: 5, duration: 6 },
    box,
    renderedPx: { width: 134, height: 150, pageStage: { width: 100, height: 100 }, note },
    pictures: [5, 8, 10],
  });
  assert.deepEqual((await readdir(renders)).sort(), [assetId, `${assetId}.webm`]);
  assert.equal(await readFile(join(renders, assetId, "index.html"), "utf8"), PAGE);
  const picture = await frameOf(join(renders, `${assetId}.webm`), 4);
  const at = (x: number, y: number) => [
    ...picture.subarray((y * 134 + x) * 4, (y * 134 + x) * 4 + 4),
  ];
  // Frame 4 is at 0.4 s, so the page paints a green of 40. Compression shifts colours a little,
  // hence the tolerance, but the alpha has to be exact.
  const [red = 0, green = 0, , alpha] = at(60, 20);
  assert.ok(
    Math.abs(red - 200) < 8 && Math.abs(green - 40) < 8 && alpha === 255,
    String(at(60, 20)),
  );
  // The page paints only the upper half of its stage, which ends at row 75 of 150 after scaling;
  // row 130 has to be see-through.
  assert.equal(at(60, 130)[3], 0);

  // The same arguments while the clip still stands give the film already made.
  assert.equal((await call(bake)).receipt.assetId, assetId);
  const replaced = await call({ ...bake, clipId: `${assetId}_clip`, startFrame: undefined });
  assert.equal(replaced.receipt.clipId, `${assetId}_clip`);
  assert.notEqual(replaced.receipt.assetId, assetId);
  // The first clip now carries the replacing film, so the first receipt no longer holds: a new
  // film and a second clip are made.
  const anew = await call(bake);
  assert.notEqual(anew.receipt.assetId, assetId);
  assert.equal(clips.length, 2);
  // Here the clip stays on the timeline and only its file goes, which has to be enough for a new
  // render.
  await rm(join(renders, `${anew.receipt.assetId}.webm`));
  assert.notEqual((await call(bake)).receipt.assetId, anew.receipt.assetId);
});

test("a baked graphic that is changed plays where and as long as its agent is told", async () => {
  const box = { x: 0.6, y: 0.2, w: 0.2, h: 0.4 };
  const clip = { id: "name", assetId: "old", frames: [20, 24], box };
  const { call, clips } = editorWith([clip]);
  // Start and box are split off so that `again` has neither, and the clip has to keep its own.
  const { startFrame, box: elsewhere, ...again } = { ...bake, clipId: "name" };
  const { receipt } = await call(again);
  assert.deepEqual(receipt.frames, { start: 20, duration: 6 });
  // Spreading the receipt's own value leaves just the size to be compared: 0.2 of 400 is 80 and
  // 0.4 of 300 is 120.
  assert.deepEqual(receipt.renderedPx, { ...receipt.renderedPx, width: 80, height: 120 });
  assert.deepEqual([clips[0]?.frames, clips[0]?.box], [[20, 26], box]);

  const bigger = { x: 0.1, y: 0.5, w: 0.6, h: 0.5 };
  // From 6 frames down to 3: the editor's length check fails unless the clip is shortened before
  // the swap.
  const changed = await call({ ...again, box: bigger, durationFrames: 3 });
  assert.deepEqual(changed.receipt.box, bigger);
  assert.deepEqual([clips[0]?.frames, clips[0]?.box], [[20, 23], bigger]);
});

test("a live graphic that needs the web is baked in its place", async () => {
  // Six frames, as long as the film, so that no source range is needed; a live clip would refuse
  // one.
  const clip = { id: "live", assetId: "", frames: [20, 26], isLive: true };
  const { call, clips } = editorWith([clip]);
  const { receipt } = await call({ ...bake, clipId: "live" });
  assert.deepEqual(clips, [{ ...clip, assetId: receipt.assetId, box: receipt.box }]);
});

test("a graphic that fails or is given up leaves nothing", async () => {
  const { call, needs, clips } = editorWith();
  const before = await readdir(renders);
  // The page fails at any time but 0, so the first frame succeeds and the error comes at the
  // second, in the middle of a render.
  const torn = {
    ...bake,
    html: PAGE.replace("window.frameAt = (t) => {", "window.frameAt = (t) => { if (t) torn();"),
  };
  await assert.rejects(call(torn), { message: "frameAt(0.1s) failed: torn is not defined" });
  const controller = new AbortController();
  // So many frames that the render is still going when it is aborted.
  const given = call({ ...bake, durationFrames: 100_000 }, controller.signal);
  // The abort has to meet a job that exists, or nothing but an early refusal would be tested. Each
  // turn lets pending work go on.
  while (needs.jobs.unfinished().length === 0) await new Promise(setImmediate);
  controller.abort();
  await given.catch(() => {});
  // The folder may be read only after the stopped job has cleared up after itself.
  await needs.jobs.cancelAll();
  // Films of earlier tests are still in the folder, so it is compared with what it held before and
  // not with an empty one.
  assert.deepEqual([await readdir(renders), clips], [before, []]);
  await until(() => programsFor(home).length === 0);
});

test("a live graphic goes to the editor with what the agent said, and no more", async () => {
  const { call, asked } = editorWith();
  const on = { index: 2, text: " harbour " };
  // The odd values each test some tidying: spaces around the words, an empty list of fonts that is
  // to be dropped, and a label of 90 characters that is cut to 60.
  const { receipt } = await call({
    html: "<b>",
    on,
    fonts: [],
    data: { title: "Boats" },
    label: "x".repeat(90),
  });
  assert.deepEqual(receipt, {
    status: "done",
    mode: "live",
    clipId: "live1",
    frames: { start: 30, duration: 90 },
    box: { x: 0, y: 0, w: 1, h: 1 },
    dataKeys: ["title"],
    pictures: [43, 75, 111],
  });
  // An update sends only what was given: no box or label is filled in, and "2.6" frames become 3.
  await call({ html: "<i>", clipId: "live1", durationFrames: "2.6", fontFamily: "serif" });
  const items = asked.filter(({ name }) => name === "place_graphics").map(({ args }) => args.items);
  const box = { x: 0, y: 0, w: 1, h: 1 };
  assert.deepEqual(items, [
    [
      {
        html: "<b>",
        fit: false,
        on: { index: 2, text: "harbour" },
        box,
        label: "x".repeat(60),
        data: '{"title":"Boats"}',
      },
    ],
    [{ html: "<i>", fit: false, clipId: "live1", durationFrames: 3, fontFamily: "serif" }],
  ]);
});

const html = "<b>";
/**
 * A valid request to build on, so that each case spread over it has a single thing wrong.
 */
const now = { html, startFrame: 0, durationFrames: 9 };
const refused: [args: object, message: string][] = [
  [{ html: " " }, "`html` must be non-empty graphic markup/code"],
  [
    { html: "x".repeat(2 ** 21 + 1) },
    "the page is over 2 MB; load large data or pictures from https instead of inlining them",
  ],
  [{ html }, "`startFrame` (or `on`) is needed for a new graphic"],
  [{ html, startFrame: 0 }, "`durationFrames` is needed when placing a graphic by `startFrame`"],
  [{ ...now, startFrame: 1.5 }, "`startFrame` must be a non-negative integer"],
  [{ ...now, durationFrames: 0.4 }, "`durationFrames` must be a positive number of frames"],
  [{ ...now, on: [] }, "`on` must be { index, text, assetId? } from get_transcript"],
  [{ ...now, data: "[1]" }, "`data` must be a plain object of editable values"],
  [{ ...now, data: "{" }, "`data` string must be valid JSON object"],
  [{ ...now, fonts: Array(9).fill("serif") }, "`fonts` accepts at most 8 font ids"],
  [{ ...now, fonts: { body: " " } }, "`fonts.body` must be a non-empty font id string"],
  [{ ...now, box: { w: 2.5 } }, "`box` w and h are fractions of the canvas, above 0"],
  [{ html, bake: true, durationFrames: 9 }, "`startFrame` is needed for a new graphic"],
  [
    { html, bake: true, on: {} },
    "`bake: true` requires `startFrame` (or `clipId`) and `durationFrames`; omit `bake` to anchor to spoken words with `on`",
  ],
];
test("what no graphic can be made of is refused before the editor gets it", async () => {
  const { call, asked } = editorWith();
  for (const [args, message] of refused) await assert.rejects(call(args), { message });
  // Reading the state is allowed, since a baked request needs the canvas before its start is
  // checked; no call that changes the timeline may have been made.
  assert.deepEqual([...new Set(asked.map(({ name }) => name))], ["get_state"]);
});
