import { probeVideo } from "../../runtime/films/probe-video.ts";
import type { BoxModel } from "../../runtime/objects/box-model.ts";
import type { Box, BoxTracker, FoundBox } from "../../runtime/objects/box-tracker.ts";
import { fitLongEdge, type Picture } from "../../runtime/picture-size.ts";
import { planTrack, type Stretch } from "./plan-track.ts";
import { stretchFrames } from "./stretch-frames.ts";

const BOX_LONG_EDGE = 960;
/** Below these, and for so many frames in a row, a thing is lost. */
const LOST_SCORE = 0.3;
const LOST_LIKENESS = 0.5;
const LOST_FRAMES = 6;
/** Frames that are held in memory to be gone through from the last to the first. */
const CHUNK_FRAMES = 48;

/** A corner and a size, as shares of the picture. */
type ShareBox = { x: number; y: number; w: number; h: number };
export type BoxJob = { from: number; to: number; objects: { t: number; box: ShareBox }[] };
export type FollowedBoxes = Stretch & {
  /** The first thing that was lost: from then on, nothing is followed. */
  lost: number | null;
  objects: {
    /** Four numbers for each frame, as in `ShareBox`; not numbers where it wasn't followed. */
    boxes: Float32Array;
    scores: Float32Array;
    likeness: Float32Array;
  }[];
};
type Tools = { ffmpeg: string; ffprobe: string; model: Pick<BoxModel, "start"> };

/**
 * Follows things from where they were marked to both ends of a stretch: much quicker than
 * `trackObjects`, but only for as long as none is lost.
 */
export async function followBoxes(
  { ffmpeg, ffprobe, model }: Tools,
  path: string,
  job: BoxJob,
  progress: (fraction: number) => void,
  signal: AbortSignal,
): Promise<FollowedBoxes> {
  const video = await probeVideo(ffprobe, path, signal);
  if (!video?.duration) throw new Error("the video could not be read");
  const marked = job.objects.map(({ t, box }) => ({ prompts: [{ t, box }] }));
  const { from, step, count, starts } = planTrack({ ...job, objects: marked }, video.duration);
  const shape = fitLongEdge(video, BOX_LONG_EDGE);
  const things = job.objects.map(({ box }, at) => ({
    start: starts[at] as number,
    path: new BoxPath(box, count, shape),
    picture: null as Picture | null,
    tracker: null as BoxTracker | null,
  }));
  const lastStart = Math.max(...starts);

  let kept = 0;
  let lost: number | null = null;
  const stop = new AbortController();
  const keep = (thing: (typeof things)[number], frame: number, found: FoundBox) => {
    thing.path.keep(frame, found);
    progress(++kept / (things.length * count));
    if (lost !== null || !thing.path.isLost) return;
    lost = things.indexOf(thing);
    stop.abort(); // nobody needs the rest of the film
  };
  const either = AbortSignal.any([signal, stop.signal]);
  const readFrames = stretchFrames(
    { ffmpeg, ffprobe },
    { path, ...video },
    { from, step, count },
    shape,
    either,
  );
  const read: typeof readFrames = (first, end, take) =>
    readFrames(first, end, take).catch((error) => {
      if (signal.aborted || lost === null) throw error;
    });

  await read(Math.min(...starts), count, async (frame, data) => {
    if (lost !== null) return;
    const picture = { ...shape, data };
    for (const thing of things) {
      if (frame === thing.start) {
        thing.picture = picture;
        thing.tracker = await model.start(picture, thing.path.first);
        keep(thing, frame, { box: thing.path.first, score: 1, likeness: 1 });
      } else if (thing.tracker) {
        keep(thing, frame, await thing.tracker.next(picture));
      }
    }
  });

  for (const thing of things) thing.tracker = null;
  for (let end = lastStart; end > 0 && lost === null; end -= CHUNK_FRAMES) {
    const pictures: [frame: number, picture: Picture][] = [];
    await read(Math.max(0, end - CHUNK_FRAMES), end, (frame, data) =>
      pictures.push([frame, { ...shape, data }]),
    );
    for (const [frame, picture] of pictures.reverse()) {
      if (lost !== null) break;
      signal.throwIfAborted();
      for (const thing of things) {
        if (thing.start <= frame || !thing.picture) continue;
        if (!thing.tracker) {
          thing.path.turn();
          thing.tracker = await model.start(thing.picture, thing.path.first);
        }
        keep(thing, frame, await thing.tracker.next(picture));
      }
    }
  }
  return { from, step, count, lost, objects: things.map(({ path }) => path.result) };
}

/** Where a thing was on each frame, and whether it was lost. */
class BoxPath {
  /** In pixels. */
  readonly first: Box;
  readonly result: FollowedBoxes["objects"][number];
  #size: { width: number; height: number };
  #missed = 0;

  constructor({ x, y, w, h }: ShareBox, count: number, size: { width: number; height: number }) {
    const { width, height } = size;
    this.#size = size;
    this.first = {
      cx: (x + w / 2) * width,
      cy: (y + h / 2) * height,
      w: Math.max(1, w * width),
      h: Math.max(1, h * height),
    };
    this.result = {
      boxes: new Float32Array(4 * count).fill(Number.NaN),
      scores: new Float32Array(count).fill(1),
      likeness: new Float32Array(count).fill(1),
    };
  }

  get isLost(): boolean {
    return this.#missed >= LOST_FRAMES;
  }

  keep(frame: number, { box: { cx, cy, w, h }, score, likeness }: FoundBox) {
    const { width, height } = this.#size;
    const shares = [(cx - w / 2) / width, (cy - h / 2) / height, w / width, h / height];
    this.result.boxes.set(shares, frame * 4);
    this.result.scores[frame] = score;
    this.result.likeness[frame] = likeness;
    const isSure = score >= LOST_SCORE && likeness >= LOST_LIKENESS;
    this.#missed = isSure ? 0 : this.#missed + 1;
  }

  /** From here on it goes the other way. */
  turn() {
    this.#missed = 0;
  }
}
