/*
 * Each asked frame is built on one shared canvas: black first, then the clips seen at that moment
 * from the lowest lane up, and then it is handed to `take`. A clip's layer is opened when its
 * first frame comes and closed after its last. It is told all its times at once and then asked for
 * one picture per frame, so both must follow the same order of `frames`. Aborting the signal ends
 * the waiting for layers and pictures.
 */
import { type Layer, openLayer } from "./cut-layers.ts";
import { CANVAS, type Clip, endOf, LANES } from "./timeline.ts";

type Box = { x: number; y: number; w: number; h: number };

const WHOLE: Box = { x: 0, y: 0, w: 1, h: 1 };

/** Draws frames of the timeline, in their order, each with all that is seen in it. */
export async function drawCut(
  projectId: string,
  clips: Clip[],
  frames: number[],
  { canvas, signal }: { canvas: OffscreenCanvas; signal: AbortSignal },
  take: (frame: number) => Promise<unknown>,
) {
  const brush = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
  const seen = clips
    .filter(({ kind, enabled }) => kind !== "audio" && enabled !== false)
    .sort(
      (a, b) => LANES.indexOf(a.role) - LANES.indexOf(b.role) || (a.trackId < b.trackId ? -1 : 1),
    );
  // The end is not included: a clip that starts at 30 and lasts 10 frames is seen from 30 to 39.
  const isIn = (frame: number, { startFrame, durationFrames }: Clip) =>
    frame >= startFrame && frame < startFrame + durationFrames;
  const layers = new Map<Clip, Promise<Layer>>();
  const layerOf = (clip: Clip) => {
    const known = layers.get(clip);
    if (known) return known;
    const own = frames.filter((frame) => isIn(frame, clip));
    // Half a frame is added to aim at the middle of each frame, away from the border between two
    // pictures.
    const times = own.map((frame) => (frame - clip.startFrame + 0.5) / CANVAS.fps);
    const layer = openLayer(projectId, clip, times, canvas, signal);
    layers.set(clip, layer);
    return layer;
  };
  try {
    for (const frame of frames) {
      brush.fillStyle = "black";
      brush.fillRect(0, 0, canvas.width, canvas.height);
      for (const clip of seen.filter((one) => isIn(frame, one))) {
        const layer = await whileWanted(layerOf(clip), signal);
        const picture = await whileWanted(layer.next(), signal);
        if (!picture) continue;
        // A box is given in parts of the canvas. On 1920x1080, a box with x, w and h of 0.5 and y
        // of 0 has room for 960x540. A picture of 1000x1000 is scaled by 0.54 and centred there,
        // at left 1170 and top 0.
        const { x, y, w, h } = { ...WHOLE, ...(clip.kind !== "graphic" && (clip.box as Box)) };
        const room = { width: w * canvas.width, height: h * canvas.height };
        const scale = Math.min(
          room.width / picture.displayWidth,
          room.height / picture.displayHeight,
        );
        const [width, height] = [picture.displayWidth * scale, picture.displayHeight * scale];
        const left = x * canvas.width + (room.width - width) / 2;
        const top = y * canvas.height + (room.height - height) / 2;
        picture.draw(brush, left, top, width, height);
        picture.close();
      }
      // The canvas is used again for the next frame, so `take` must be done with it first.
      await take(frame);
      for (const [clip, layer] of layers) {
        if (endOf(clip) > frame + 1) continue;
        layers.delete(clip);
        await (await layer).close();
      }
    }
  } finally {
    // What is still being opened may take long.
    for (const layer of layers.values()) layer.then((one) => one.close()).catch(() => {});
  }
}

/** Fails as soon as nobody waits for the film any more, whatever a page still does. */
async function whileWanted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  const given = Promise.withResolvers<never>();
  const giveUp = () => given.reject(signal.reason);
  // A signal that was aborted earlier sends no further event, so it is checked here too.
  if (signal.aborted) giveUp();
  signal.addEventListener("abort", giveUp);
  try {
    return await Promise.race([work, given.promise]);
  } finally {
    signal.removeEventListener("abort", giveUp);
  }
}
