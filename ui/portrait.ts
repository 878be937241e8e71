import { planPortrait, renderPortraitCpu } from "../src/models/host/portrait/render-look.ts";
import { normalizePortrait, type PortraitReading } from "../src/models/runtime/portrait/look.ts";
import { corner, onSubmit } from "./corner.ts";
import { openFilm } from "./open-film.ts";

const { pickLocalMedia, portrait, portraitTrack } = window.tavrenDesktop;

/** Only on a small picture does a processor draw the look as quickly as a film plays. */
const LONG_EDGE_PX = 480;
const USUAL_FRAME_SEC = 1 / 24;
/** The models may have to be fetched first. */
const TRY_AGAIN_MS = 1000;
/** After that, a frame is shown as it is. */
const PATIENCE_MS = 200;

type Film = {
  url: string;
  /** What its readings are asked by. */
  key: string | null;
  mayAskAt: number;
  /** How long a frame is shown. */
  frameSec: number;
};
type Frame = { film: Film; image: ImageData; time: number; reading: PortraitReading | null };
type Told = { reading?: PortraitReading; unknown?: true };

/** Softens what lies behind somebody while a film plays. */
if (portrait && portraitTrack) {
  const section = corner(
    "Portrait",
    `<form><button>Pick a film of somebody</button>
       <label>Background blur <input type="range" name="blur" max="1" step="0.01" value="0.6" /></label>
       <label>Skin smoothing <input type="range" name="smooth" max="1" step="0.01" value="0" /></label>
       <label>Blemish removal <input type="range" name="blemish" max="1" step="0.01" value="0" /></label>
     </form>
     <div hidden><video controls crossorigin="anonymous"></video><canvas></canvas></div>
     <small></small>`,
    "picture",
  );
  section.className = "portrait";
  const form = section.querySelector("form") as HTMLFormElement;
  const sliders = [...section.querySelectorAll("input")];
  const screens = section.querySelector("div") as HTMLDivElement;
  const video = section.querySelector("video") as HTMLVideoElement;
  const canvas = section.querySelector("canvas") as HTMLCanvasElement;
  const state = section.querySelector("small") as HTMLElement;
  const screen = canvas.getContext("2d") as CanvasRenderingContext2D;
  const copy = new OffscreenCanvas(1, 1).getContext("2d", {
    willReadFrequently: true,
  }) as OffscreenCanvasRenderingContext2D;

  let film = filmAt("");
  let lastTime = 0;
  let next: Frame | null = null;
  let shown: Frame | null = null;
  let isDrawing = false;

  onSubmit(section, async () => {
    const [picked] = await pickLocalMedia({ kinds: ["video"] });
    if (!picked) return "No film was picked.";
    film = filmAt(picked.url);
    screens.hidden = true;
    await openFilm(video, picked);
    screens.hidden = false;
    video.play().catch(() => {}); // a film of one frame has ended at once
    return `${picked.name}, on the left as it is, on the right with its look.`;
  });

  /** Takes over each frame as it appears, also those of a film that stands still. */
  function take(mediaTime: number) {
    const { videoWidth: width, videoHeight: height } = video; // as it is shown, also when upright
    const scale = Math.min(1, LONG_EDGE_PX / Math.max(width, height));
    const [w, h] = [width, height].map((side) => Math.max(1, Math.round(side * scale))) as Sides;
    Object.assign(copy.canvas, { width: w, height: h });
    copy.drawImage(video, 0, 0, w, h);
    const passed = mediaTime - lastTime;
    if (passed > 0) film.frameSec = Math.min(film.frameSec, passed);
    lastTime = mediaTime;
    // Its beginning is rounded and may seem to belong to the frame before.
    const time = mediaTime + film.frameSec / 2;
    next = { film, image: copy.getImageData(0, 0, w, h), time, reading: null };
    void drawNext();
  }
  const onFrame = (_now: number, { mediaTime }: VideoFrameCallbackMetadata) => {
    video.requestVideoFrameCallback(onFrame);
    take(mediaTime);
  };
  video.requestVideoFrameCallback(onFrame);
  // The browser may say nothing of a frame that comes right after another.
  video.addEventListener("seeked", () => {
    const passed = video.currentTime - lastTime;
    if (passed < 0 || passed >= film.frameSec) take(video.currentTime);
  });
  video.addEventListener("pause", () => again());

  /** Frames that come while one is being drawn are left out, but for the last. */
  async function drawNext() {
    if (isDrawing) return;
    isDrawing = true;
    for (let frame = next; frame; frame = next) {
      next = null;
      // Whoever goes elsewhere in a film that stands still doesn't wait for the place before.
      const late = setInterval(() => show((video.paused && next) || frame), PATIENCE_MS);
      try {
        frame.reading = await readingOf(frame);
        const why = frame.film.key ? "this part is being read" : "its models aren't here yet";
        state.textContent = frame.reading ? "" : `Still without its look: ${why}.`;
      } catch (error) {
        state.textContent = `Without its look: ${(error as Error).message}`;
      }
      clearInterval(late);
      if (!next || shown !== next) show(frame);
      if (!frame.reading && video.paused) setTimeout(again, TRY_AGAIN_MS, frame);
    }
    isDrawing = false;
  }

  /** Where a film stands still, no other frame comes. */
  function again(frame = shown) {
    if (!frame || frame.reading || frame !== shown) return;
    next ??= frame;
    void drawNext();
  }

  /** A film that stands still can wait until its frame is read by itself. */
  async function readingOf({ film, image, time }: Frame): Promise<PortraitReading | null> {
    let told = await ask(film, time);
    if (told.unknown && performance.now() >= film.mayAskAt) {
      film.mayAskAt = performance.now() + TRY_AGAIN_MS;
      film.key = (await portraitTrack?.source(film.url)) ?? null;
      told = await ask(film, time);
    }
    if (told.reading || !film.key || !video.paused) return told.reading ?? null;
    const { data, width, height } = image;
    return portrait?.(new Uint8Array(data.buffer), width, height, true) as Promise<PortraitReading>;
  }

  const ask = async ({ key }: Film, time: number): Promise<Told> =>
    key ? ((await portraitTrack?.at(key, time)) as Told) : { unknown: true };

  function show(frame: Frame) {
    shown = frame;
    const { image, reading } = frame;
    const { data, width, height } = image;
    const look = normalizePortrait(
      Object.fromEntries(sliders.map(({ name, valueAsNumber }) => [name, valueAsNumber])),
    );
    const plan = look && reading && planPortrait(look, reading, width, height);
    const drawn = plan ? renderPortraitCpu(new Uint8Array(data.buffer), plan, reading) : data;
    Object.assign(canvas, { width, height });
    screen.putImageData(new ImageData(new Uint8ClampedArray(drawn.buffer), width, height), 0, 0);
  }

  form.addEventListener("input", () => shown && show(shown));
}

function filmAt(url: string): Film {
  return { url, key: null, mayAskAt: 0, frameSec: USUAL_FRAME_SEC };
}

type Sides = [width: number, height: number];
