/*
 * Samples a film at evenly spaced times and notes for each sampled frame an occupancy reading, the
 * box of the largest face and how usable the picture is. The times follow from the length the
 * caller gives; frames are then read one step apart and handed to `take`, which adds an entry to
 * both lists of the scan. Quality is judged against the frame before, so the frames have to arrive
 * in order.
 */
import type { GeometryReading, GeometryScan } from "../../../core/answers/scans.ts";
import { checkEnd, framesEvery } from "../../runtime/films/frames.ts";
import { probeVideo } from "../../runtime/films/probe-video.ts";
import { cropScale, fitLongEdge, type Picture } from "../../runtime/picture-size.ts";
import { type FaceAdapter, models } from "./face-adapter.ts";
import { geometryQuality, type Measured, measureFrameQuality } from "./frame-quality.ts";
import { occupancy } from "./occupancy.ts";
import type { FaceTools } from "./scan-mouths.ts";

const GEOMETRY_FPS = 2;
const GEOMETRY_MAX_FRAMES = 420;
const GEOMETRY_LONG_EDGE = 256;
const QUALITY_LONG_EDGE = 64;

/** Walks through a film and says where people are in it and how usable its frames are. */
export async function scanGeometry(
  tools: FaceTools,
  path: string,
  duration: number,
  signal: AbortSignal,
): Promise<GeometryScan | null> {
  const video = await probeVideo(tools.ffprobe, path, signal);
  const stamps = geometryStamps(duration);
  if (!video || stamps.length === 0) return null;
  const shape = fitLongEdge(video, GEOMETRY_LONG_EDGE, 2);
  const { width, height } = fitLongEdge(shape, QUALITY_LONG_EDGE);
  const adapter = models(tools.faces);
  const scan: GeometryScan = { frames: [], quality: [] };
  let before: Measured | null = null;

  async function take(at: number, data: Uint8Array) {
    const frame = { ...shape, data };
    const small = cropScale(frame, 0, 0, shape.width, shape.height, width, height);
    // The first frame has nothing to be compared with and passes nulls. After that the luma and
    // motion of the last measurement carry over, which is why `before` lives outside `take`.
    before = measureFrameQuality(small, before?.luma ?? null, before?.motion ?? null);
    const t = stamps[at] as number;
    const reading = await geometryFrame(frame, adapter);
    scan.frames.push({ t, ...reading });
    scan.quality.push(geometryQuality(t, before, reading));
  }
  // A film with a single stamp has no second one to subtract, so the step falls back to 1 and just
  // one frame is asked for.
  const step = (stamps[1] ?? 1) - (stamps[0] ?? 0);
  const options = { duration: video.duration, signal };
  await framesEvery(tools.ffmpeg, path, 0, step, stamps.length, shape, take, options);
  checkEnd(path, scan.frames.length, stamps.length);
  return scan.frames.length > 0 ? scan : null;
}

/** The times at which a film of some length is looked at, in seconds. */
export function geometryStamps(duration: number): number[] {
  // Up to 210 seconds this is a look every half second. Longer films are spread over 420 looks, so
  // 840 seconds give a step of 2.
  const step = Math.max(1 / GEOMETRY_FPS, duration / GEOMETRY_MAX_FRAMES);
  const stamps: number[] = [];
  // The count is checked as well, because adding a rounded step again and again could leave room
  // for one time too many.
  for (let t = 0; t < duration && stamps.length < GEOMETRY_MAX_FRAMES; t += step) stamps.push(t);
  return stamps;
}

async function geometryFrame(
  frame: Picture,
  adapter: FaceAdapter,
): Promise<Omit<GeometryReading, "t">> {
  // Boxes without an area are dropped and the largest comes first: 40 by 50 beats 30 by 60. With
  // none left, `face` is undefined and the reading says null.
  const [face] = (await adapter.geometry(frame))
    .filter(({ width, height }) => width > 0 && height > 0)
    .sort((a, b) => b.width * b.height - a.width * a.height);
  return {
    occ: await occupancy(frame, adapter),
    face: face
      ? {
          x: face.originX / frame.width,
          y: face.originY / frame.height,
          w: face.width / frame.width,
          h: face.height / frame.height,
        }
      : null,
  };
}
