/*
 * Compares rendering a page to numbered picture files with only taking pictures of the same page.
 * One side goes through `renderFrames` and a work folder's address; the other writes the same HTML
 * into an open page, moves it with `frameAt` and takes a JPEG each time. Both are timed from the
 * first frame on, so each covers 29 frames and leaves out the opening of the page.
 */
import { mkdir, mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { renderFrames } from "../src/kits/pages/page-frames.ts";
import { registerSchemes } from "../src/platform/addresses.ts";
import { closeNamedSessions, namedSession } from "../src/platform/browser/named-session.ts";
import { setLogLevels } from "../src/platform/log.ts";
import { PaintedPage } from "../src/platform/painting/painted-page.ts";
import { WorkFolders } from "../src/render/work-folders/work-folders.ts";
import { installWorkProtocol } from "../src/render/work-folders/work-scheme.ts";

const SIZE = { width: 1920, height: 1080 };
const FPS = 30;
const FRAMES = 30;
const ROUNDS = 5;
const WHITE = { r: 255, g: 255, b: 255, a: 1 };

/** A colourful page whose shapes move with the time. */
const HTML = `<!doctype html><style>body { margin: 0 } #stage { width: 1920px; height: 1080px;
  position: relative; overflow: hidden; background: linear-gradient(45deg, teal, gold, crimson) }
  i { position: absolute; width: 300px; height: 300px; border-radius: 50% }</style>
  <div id="stage"></div><script>
    for (let n = 0; n < 40; n++) {
      const shape = document.createElement("i");
      shape.style.background = "hsl(" + n * 9 + " 90% 50% / 60%)";
      stage.append(shape);
    }
    window.frameAt = (t) => [...stage.children].forEach((shape, n) => {
      shape.style.left = 800 + 700 * Math.sin(t + n) + "px";
      shape.style.top = 400 + 350 * Math.cos(t * 1.3 + n * 2) + "px";
    });
    window.__ready = true;</script>`;

/** An agent's page as numbered files against the bare pictures of the same page. */
export default async function pageFrames(): Promise<string[]> {
  setLogLevels({ console: "warn" });
  registerSchemes([{ scheme: "tavren-work" }]);
  await using folder = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  const out = join(folder.path, "frames");
  await mkdir(out);
  await writeFile(join(folder.path, "page.html"), HTML);
  const workFolders = new WorkFolders();
  installWorkProtocol(workFolders, { mimeFor: () => "" });
  // The name that `open` gives the folder becomes the host of the address, so the protocol has to
  // share this `workFolders`.
  const url = `tavren-work://${workFolders.open("bench", folder.path)}/page.html`;
  const { signal } = new AbortController();
  // 30 frames at 30 a second make a duration of 1 s.
  const run = { from: 0, duration: FRAMES / FPS, fps: FPS, out, transparent: false };
  // Opening the page is no part of what a frame takes.
  let firstAt = 0;
  let drawnMs = 0;
  const render = async () => {
    // Without this reset, later rounds would count from the first frame of the first round.
    firstAt = 0;
    const report = () => {
      const now = performance.now();
      // `||=` keeps the time of the first report, while every report sets `drawnMs` anew. After
      // the last one it holds the time from the first frame to the last.
      firstAt ||= now;
      drawnMs = now - firstAt;
    };
    await renderFrames(url, run, { report, signal });
    return drawnMs;
  };
  try {
    const bare = await PaintedPage.open(namedSession("bare"), { ...SIZE, background: WHITE });
    // As a JSON string the HTML can stand inside the script with its quotes and line breaks
    // intact.
    await bare.run(`document.write(${JSON.stringify(HTML)}); document.close()`);
    const alone = async () => {
      const begunAt = performance.now();
      // Starts at 1 to draw 29 frames, as many as there are steps between 30 reports.
      for (let frame = 1; frame < FRAMES; frame++) {
        await bare.run(`void frameAt(${frame / FPS})`);
        await bare.picture({ jpeg: 92 });
      }
      return performance.now() - begunAt;
    };
    const [rendered, pictured]: number[][] = [[], []];
    // The two sides take turns, so a change in the computer's load doesn't fall on one of them
    // alone.
    for (let round = 0; round < ROUNDS; round++) {
      rendered?.push(await render());
      pictured?.push(await alone());
    }
    // The third of five sorted times; `toSorted` leaves the list itself alone.
    const median = (times: number[] = []) => times.toSorted((a, b) => a - b)[ROUNDS >> 1] ?? 0;
    // 290 ms for 29 frames come out as 10.0 ms.
    const perFrame = (ms: number) => `${(ms / (FRAMES - 1)).toFixed(1)} ms`;
    const [whole, bareMs] = [median(rendered), median(pictured)];
    return [
      `a frame of an agent's page: ${perFrame(whole)}, its bare picture: ${perFrame(bareMs)}`,
      `ratio: ${(whole / bareMs).toFixed(2)} (at most 1.5)`,
    ];
  } finally {
    await closeNamedSessions();
  }
}
