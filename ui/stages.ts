/*
 * Lays a picture, a page of the project and a title over each other on a canvas, for one moment or
 * for a whole short film, and can also play the page live in a frame. The open project arrives
 * through the document's "project" event, and both ways depend on it to find the page. Drawing
 * opens captures and closes them when done. Playing goes on after its call returns, through a file
 * watcher, messages from the frame and a loop of seeks, until the project changes.
 */
import { corner, onSubmit } from "./corner.ts";

const { codeStage, overlayCapture } = window.tavrenDesktop;

const SIZE = { width: 960, height: 540 };
const SECONDS = 2;
const FPS = 25;

const section = corner(
  "Web pages in the picture",
  `<form>
     <input type="file" name="picture" accept="image/*" aria-label="Picture" />
     <label>Title <input name="title" value="A day at the sea" /></label>
     <label>Page <input name="entry" value="edit/page.html" /></label>
     <label>Time <input type="range" name="time" min="0" max="${SECONDS}" step="${1 / FPS}" value="1" /></label>
     <button value="frame">Draw this frame</button>
     <button value="film">Draw every frame</button>
     <button value="play" class="quiet">Play the page live</button>
   </form>
   <canvas width="${SIZE.width}" height="${SIZE.height}" hidden></canvas>
   <div hidden><iframe title="The live page"></iframe></div>`,
  "picture",
);
section.className = "stages";
const form = section.querySelector("form") as HTMLFormElement;
const canvas = section.querySelector("canvas") as HTMLCanvasElement;
const brush = canvas.getContext("2d") as CanvasRenderingContext2D;
const player = section.querySelector("div") as HTMLElement;
const live = section.querySelector("iframe") as HTMLIFrameElement;

let projectId = "";
let nextSeek = 0;
/**
 * These do nothing until the first play, so they can be called without a check.
 */
let stopWatching = () => {};
let tellPlaying = (_how: string) => {};

document.addEventListener("project", (event) => {
  projectId = (event as CustomEvent<string>).detail;
  // Otherwise a change in the former project would load its page again. Hiding the player also
  // ends the loop of seeks.
  stopWatching();
  player.hidden = true;
  live.src = "about:blank";
});

onSubmit(section, async (_text, button, tell) => {
  const chosen = new FormData(form);
  if (button === "play") return play(String(chosen.get("entry")), tell);
  // The film has 2 × 25 = 50 moments, 0, 0.04 and so on up to 1.96; a single frame takes the
  // slider's time.
  const times =
    button === "film"
      ? Array.from({ length: SECONDS * FPS }, (_, frame) => frame / FPS)
      : [Number(chosen.get("time"))];
  return draw(chosen, times, tell);
});

/** Draws the picture, the project's page over it if it has one, and the title over both. */
async function draw(chosen: FormData, times: number[], tell: (how: string) => void) {
  const file = chosen.get("picture") as File;
  // A file input without a choice still gives a File, of size 0, which could not be decoded as a
  // picture.
  const picture = file.size ? await createImageBitmap(file) : null;
  const entry = String(chosen.get("entry"));
  // Without an open project the bridge is not asked, and drawing goes on without a page.
  const hasPage = Boolean(projectId && (await codeStage.resolveUrl(projectId, entry)));
  const page = hasPage ? await codeStage.openCapture({ projectId, entry, ...SIZE }) : null;
  const title = await overlayCapture.open({
    ...SIZE,
    html: titlePage(String(chosen.get("title"))),
  });
  try {
    for (const [i, t] of times.entries()) {
      // Both layers are taken at the same t, and a frame is finished before the next is asked for.
      const layers = await Promise.all([
        page ? codeStage.captureFrame(page, t) : null,
        overlayCapture.frame(title, t),
      ]);
      const bitmaps = await Promise.all(layers.map((rgba) => rgba && bitmapOf(rgba)));
      // Cleared once the new layers are ready, with no wait before they are painted, so no empty
      // canvas shows between frames.
      brush.clearRect(0, 0, SIZE.width, SIZE.height);
      // The order of this list is the order of painting: picture, page, title. Layers that are
      // null are passed over.
      for (const layer of [picture, ...bitmaps]) {
        if (layer) brush.drawImage(layer, 0, 0, SIZE.width, SIZE.height);
      }
      canvas.hidden = false;
      tell(`Frame ${i + 1} of ${times.length}`);
    }
  } finally {
    // Runs also when a frame fails, so that neither capture stays open.
    await Promise.all([page && codeStage.closeCapture(page), overlayCapture.close(title)]);
  }
  const drawn = times.length === 1 ? "The frame is drawn" : `All ${times.length} frames are drawn`;
  return `${drawn}${hasPage ? "" : `, without a page: the project has no “${entry}”`}.`;
}

function bitmapOf(rgba: Uint8Array): Promise<ImageBitmap> {
  // The bytes must be exactly 960 × 540 × 4 = 2073600, or ImageData throws.
  const image = new ImageData(new Uint8ClampedArray(rgba), SIZE.width, SIZE.height);
  return createImageBitmap(image);
}

function titlePage(title: string): string {
  const text = document.createElement("p");
  // Going through an element escapes the title: "a < b" enters the page as "a &lt; b" and can't
  // become markup.
  text.textContent = title;
  return `<!doctype html><html><head><script src="/vendor/animation.js"></script><style>
    body { margin: 0 }
    p { position: absolute; left: 60px; bottom: 50px; margin: 0; padding: 14px 26px;
      background: rgb(0 0 0 / 50%); color: white; font: 600 44px sans-serif }
  </style></head><body><div id="root"><div data-composition-id="title">${text.outerHTML}</div></div>
  <script>
    const timeline = animation.timeline([{ target: "p", start: 0, end: 0.8,
      from: { opacity: "0", translate: "-80px 0px" }, to: { opacity: "1", translate: "0px 0px" } }]);
    window.__hfPreview = { seekTimelines: (t) => timeline.seek(t) };
  </script></body></html>`;
}

async function play(entry: string, tell: (how: string) => void) {
  if (!projectId) return "Open a project first.";
  const found = await codeStage.resolveUrl(projectId, entry);
  if (!found) return `The project has no “${entry}” yet. Its agents put it there.`;
  tellPlaying = tell;
  // A second press would otherwise leave two watchers, each loading the page on a change.
  stopWatching();
  stopWatching = codeStage.watch(projectId, ({ path }) => {
    // Setting the same address again makes the frame load the page anew.
    live.src = found.url;
    tell(`“${path}” has changed, so the page is loaded again.`);
  });
  live.src = found.url;
  player.hidden = false;
  // Drops a seek that is still waiting, so pressing play twice does not leave two loops running.
  cancelAnimationFrame(nextSeek);
  nextSeek = requestAnimationFrame(seek);
  return "The page is playing.";
}

window.addEventListener("message", ({ source, data }) => {
  // Other frames and windows can post messages here too; those are passed over.
  if (source !== live.contentWindow) return;
  if (data.type === "tavren-code-stage:error") tellPlaying(`The page says: ${data.message}`);
  if (data.type !== "tavren-code-stage:ready") return;
  live.style.width = `${data.width}px`;
  live.style.height = `${data.height}px`;
  // A page 1920 × 1080 in a player 960 wide gets scale 0.5. Scaling does not change the room that
  // the frame takes in the layout, so the player's height is set to 540 by hand.
  const scale = player.clientWidth / data.width;
  live.style.scale = String(scale);
  player.style.height = `${data.height * scale}px`;
});

/** A page that draws frames all the time keeps the computer busy, also when nobody does anything. */
function seek(nowMs: number) {
  // Returning without asking for another frame ends the loop; play starts it again.
  if (player.hidden) return;
  // Wraps round every two seconds: 5300 ms gives 1.3.
  const t = (nowMs / 1000) % SECONDS;
  live.contentWindow?.postMessage({ type: "tavren-code-stage:seek", t, playing: true }, "*");
  nextSeek = requestAnimationFrame(seek);
}
