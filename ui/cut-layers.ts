import { VideoSample, VideoSampleSink } from "mediabunny";
import { displayTextFontCss } from "../src/studio/fonts/font-families.ts";
import { mediaAddress, seenOf } from "./media-address.ts";
import { openMedium } from "./open-medium.ts";
import { CANVAS, type Clip } from "./timeline.ts";

const { cancelScan, codeStage, overlayCapture, resolveLocalMediaBySig } = window.tavrenDesktop;

type Size = { width: number; height: number };
type Box = { x?: number; y?: number; w?: number; h?: number };
/** Browsers decode it only in a page. */
export const DRAWING = "image/svg+xml";

/** What is seen of one clip. It is asked for its frames in their order, and who gets one closes it. */
export type Layer = { next(): Promise<VideoSample | null>; close(): unknown };

/** Opens what a clip shows at some times of its own, in seconds. */
export async function openLayer(
  projectId: string,
  clip: Clip,
  times: number[],
  size: Size,
  signal: AbortSignal,
): Promise<Layer> {
  if (clip.kind === "codeStage") return stageLayer(projectId, clip, times, size, signal);
  if (clip.kind === "graphic") return graphicLayer(clip, times, size);
  const address = await addressOf(clip);
  const input = openMedium(address);
  const track = await input.getPrimaryVideoTrack().catch(() => null);
  if (!track) {
    const isSound = (await input.getPrimaryAudioTrack().catch(() => null)) !== null;
    input.dispose();
    if (isSound) return { next: async () => null, close: () => {} };
    const file = await (await fetch(address)).blob();
    const moving = await movingLayer(file, clip, times).catch(() => null);
    if (moving) return moving;
    const seeing =
      file.type === DRAWING ? drawingOf(address, clip, size) : photoOf(file, clip, size);
    const seen = await seeing.catch(() => notShown(clip));
    const photo = new VideoSample(seen, { timestamp: 0 });
    seen.close();
    return { next: async () => photo.clone(), close: () => photo.close() };
  }
  if (!(await track.canDecode())) notShown(clip);
  const [from] = clip.source;
  // A picture that begins later than the sound stands from the start on: else there would be a black flash.
  const first = await track.getFirstTimestamp();
  const shown = times.map((t) => Math.max(first, from + t * clip.speed));
  const pictures = new VideoSampleSink(track).samplesAtTimestamps(shown);
  return {
    // There is a picture for every time, unless the film was cut off.
    next: async () => (await pictures.next().catch(() => notRead(clip))).value ?? notRead(clip),
    async close() {
      await pictures.return();
      input.dispose();
    },
  };
}

/** A sticker moves on its own, as often as its file says. Null for a picture that stands still. */
async function movingLayer(file: Blob, clip: Clip, times: number[]): Promise<Layer | null> {
  const decoder = new ImageDecoder({ data: await file.arrayBuffer(), type: file.type });
  await Promise.all([decoder.completed, decoder.tracks.ready]);
  const { frameCount = 1, repetitionCount = 0 } = decoder.tracks.selectedTrack ?? {};
  if (frameCount === 1) {
    decoder.close();
    return null;
  }
  const left = times.values();
  let image: VideoFrame | undefined;
  let shown = 0;
  let untilSec = 0;
  return {
    async next() {
      const t = clip.source[0] + (left.next().value ?? 0) * clip.speed;
      while (!image || (t >= untilSec && shown < frameCount * (repetitionCount + 1))) {
        image?.close();
        ({ image } = await decoder.decode({ frameIndex: shown++ % frameCount }));
        untilSec += (image.duration ?? 0) / 1e6 || 0.1;
      }
      return new VideoSample(image.clone());
    },
    close() {
      image?.close();
      decoder.close();
    },
  };
}

/** A panorama would else be made smaller for every frame anew. */
async function photoOf(file: Blob, clip: Clip, size: Size): Promise<ImageBitmap> {
  const image = await createImageBitmap(file);
  const scale = scaleIn(size, clip, image);
  if (scale >= 1) return image;
  const [resizeWidth, resizeHeight] = [image.width, image.height].map((side) =>
    Math.ceil(side * scale),
  );
  const seen = await createImageBitmap(image, { resizeWidth, resizeHeight, resizeQuality: "high" });
  image.close();
  return seen;
}

/** A logo is as sharp as it can be, however small its file says that it is. */
async function drawingOf(address: string, clip: Clip, size: Size): Promise<ImageBitmap> {
  const image = Object.assign(new Image(), { crossOrigin: "anonymous", src: address });
  await image.decode();
  const scale = scaleIn(size, clip, image);
  const canvas = new OffscreenCanvas(image.width * scale, image.height * scale);
  canvas.getContext("2d")?.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.transferToImageBitmap();
}

/** How much larger a picture is seen than it is, all of it being in its place. */
function scaleIn({ width, height }: Size, { box }: Clip, picture: Size): number {
  const { w = 1, h = 1 } = Object(box) as Box;
  return Math.min((width * w) / picture.width, (height * h) / picture.height);
}

/** What reads a medium tells neither which one it was nor what to do. */
export async function notRead(clip: Clip): Promise<never> {
  await addressOf(clip); // says so if the file is away, or another one by now
  throw new Error(`“${clip.label}” can't be read on: its file was moved meanwhile, or is damaged`);
}

function notShown({ label }: Clip): never {
  throw new Error(
    `“${label}” can't be shown here: take it off the timeline, or add it as an MP4 with H.264 (as a WebM with VP9 if you see through parts of it), a photo as a JPEG or PNG`,
  );
}

/** By what a clip's medium is known. */
export const contentOf = ({ locator }: Clip) =>
  (Object(locator) as { localSig?: string }).localSig ?? "";

/** Where a clip's medium is had from. */
export async function addressOf(clip: Clip): Promise<string> {
  const sig = contentOf(clip);
  if (!sig) {
    throw new Error(
      `“${clip.label}” is only at the site: have an agent save it as a file and import that`,
    );
  }
  const { [sig]: medium } = await resolveLocalMediaBySig([sig]);
  if (!medium) {
    throw new Error(
      `the file of “${clip.label}” is away or has changed: put it back, or try again in a moment`,
    );
  }
  return mediaAddress(await seenOf(medium));
}

async function stageLayer(
  projectId: string,
  clip: Clip,
  times: number[],
  size: Size,
  signal: AbortSignal,
) {
  const { entry, query, opaque } = clip as { entry?: string; query?: string; opaque?: boolean };
  const ticket = crypto.randomUUID();
  signal.addEventListener("abort", () => cancelScan(ticket));
  const opening = codeStage.openCapture({
    ticket,
    projectId,
    entry: entry ?? "",
    ...(query && { query }),
    ...CANVAS_SIZE,
    outputWidth: size.width,
    outputHeight: size.height,
    transparent: !opaque,
  });
  const session = await opening.catch(({ message }) => {
    throw new Error(`“${clip.label}” can't be drawn: ${message}`);
  });
  return {
    next: drawnBy((t) => codeStage.captureFrame(session, t), times, size),
    close: () => codeStage.closeCapture(session),
  };
}

async function graphicLayer(clip: Clip, times: number[], size: Size) {
  const session = await overlayCapture.open({
    html: await graphicPage(clip),
    ...CANVAS_SIZE,
    outputWidth: size.width,
    outputHeight: size.height,
  });
  return {
    next: drawnBy((t) => overlayCapture.frame(session, t), times, size),
    close: () => overlayCapture.close(session),
  };
}

const CANVAS_SIZE = { width: CANVAS.width, height: CANVAS.height };

function drawnBy(draw: (t: number) => Promise<Uint8Array>, times: number[], size: Size) {
  const left = times.values();
  return async () => {
    const rgba = await draw(left.next().value ?? 0);
    const about = { codedWidth: size.width, codedHeight: size.height, timestamp: 0 };
    return new VideoSample(rgba, { format: "RGBA", ...about });
  };
}

/** The document in which a graphic's own code draws it, at its place in the picture. */
async function graphicPage(clip: Clip): Promise<string> {
  const { html, data, durationFrames, box } = clip;
  const { x = 0, y = 0, w = 1, h = 1 } = Object(box) as Box;
  const [left, width] = [x, w].map((share) => share * CANVAS.width);
  const [top, height] = [y, h].map((share) => share * CANVAS.height);
  const place = `left: ${left}px; top: ${top}px; width: ${width}px; height: ${height}px`;
  const duration = durationFrames / CANVAS.fps;
  const about = { width, height, duration, words: [], active: -1 };
  const library = await (await fetch("/graphic-library.js")).text();
  return `<!doctype html><html><head><style>
    body { margin: 0 } #root { width: ${CANVAS.width}px; height: ${CANVAS.height}px; ${fontsOf(clip)} }
  </style><script>${library.replaceAll("</script", "<\\/script")}</script></head><body>
  <div id="root"><div data-composition-id="graphic" style="position: absolute; ${place}">${html}</div></div>
  <script>
    const element = document.querySelector("[data-composition-id]");
    const given = ${JSON.stringify(JSON.parse(String(data ?? "{}"))).replaceAll("<", "\\u003c")};
    const about = ${JSON.stringify(about)};
    about.data = { ...(typeof DATA === "object" ? DATA : {}), ...given };
    about.progress = (start, length) => Math.min(1, Math.max(0, (about.t - start) / length));
    window.__hfPreview = {
      async seekTimelines(t) {
        about.t = t;
        tl.time(t);
        let drawn;
        if (typeof frame === "function") drawn = frame(t, element, about);
        else if (typeof frameAt === "function") drawn = frameAt(t);
        if (drawn instanceof Promise) await drawn; // an animation may only look like one
      },
    };
  </script></body></html>`;
}

/** The names under which a graphic's styles have its fonts, of those that this computer has. */
function fontsOf({ fontFamily, fonts }: Clip): string {
  const [first, second] = Array.isArray(fonts) ? fonts : [fontFamily];
  const { display = first, body = second ?? display } = Object(fonts) as Record<string, unknown>;
  const css = (id: unknown) => displayTextFontCss(id) ?? "sans-serif";
  return `--font-display: ${css(display)}; --font-body: ${css(body)}`;
}
