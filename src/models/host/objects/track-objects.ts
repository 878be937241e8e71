/*
 * Finds the masks of marked things on the frames of a stretch, in three passes over the film. The
 * marked frames come first, so that each thing's memory holds all its marks before it is followed.
 * Then one pass goes forwards from the earliest mark and one backwards from the latest first mark.
 * All passes write into one pack, and a frame is reported once no later pass will change it.
 */
import { probeVideo } from "../../runtime/films/probe-video.ts";
import { maskAlpha } from "../../runtime/objects/mask-alpha.ts";
import { ObjectMemory } from "../../runtime/objects/object-memory.ts";
import {
  OBJECT_INPUT,
  type ObjectMask,
  type ObjectModel,
} from "../../runtime/objects/object-model.ts";
import { emptyPack, type MattePack, packMask } from "./matte-pack.ts";
import { planTrack, type TrackJob } from "./plan-track.ts";
import { stretchFrames } from "./stretch-frames.ts";

/** Frames that are held in memory to be gone through from the last to the first. */
const CHUNK_FRAMES = 24;

export type TrackTools = {
  ffmpeg: string;
  ffprobe: string;
  model: Pick<ObjectModel, "temporal" | "encode" | "condition" | "track">;
};

/**
 * Follows things from where they were marked to both ends of a stretch. `onFrame` hears of each frame
 * whose masks won't change any more.
 */
export async function trackObjects(
  { ffmpeg, ffprobe, model }: TrackTools,
  path: string,
  job: TrackJob,
  onFrame: (frame: number, pack: MattePack) => void,
  progress: (fraction: number) => void,
  signal: AbortSignal,
): Promise<MattePack> {
  const video = await probeVideo(ffprobe, path, signal);
  if (!video?.duration) throw new Error("the video could not be read");
  const plan = planTrack(job, video.duration);
  const { count, starts, conditions } = plan;
  const shape = { width: OBJECT_INPUT, height: OBJECT_INPUT };
  const read = stretchFrames({ ffmpeg, ffprobe }, { path, ...video }, plan, shape, signal);

  const pack = emptyPack({ ...plan, objects: starts.length });
  // The masks are the pack's own arrays, so what is kept for a thing is at once in the pack that
  // onFrame hands out.
  const things = conditions.map((marks, at) => ({
    marks,
    start: starts[at] as number,
    memory: new ObjectMemory(model.temporal),
    masks: pack.packed[at] as Uint8Array[],
  }));
  type Thing = (typeof things)[number];
  const lastStart = Math.max(...starts);

  // A score of 0 or less means that the thing isn't seen, and the frame gets the pack's form of no
  // mask.
  const keep = ({ masks }: Thing, frame: number, { score, logits }: ObjectMask) => {
    masks[frame] = packMask(score > 0 ? maskAlpha(logits) : null);
  };
  const settled = new Set<number>();
  const settle = (frame: number) => {
    if (settled.has(frame)) return;
    settled.add(frame);
    onFrame(frame, pack);
    progress(settled.size / count);
  };

  // The picture is encoded once for all things followed on it, and not at all if there are none.
  // Each result is remembered before the next frame, which builds on it.
  async function follow(followed: Thing[], frame: number, rgba: Uint8Array, isBackwards: boolean) {
    signal.throwIfAborted();
    if (followed.length === 0) return;
    using picture = await model.encode(rgba);
    for (const thing of followed) {
      const found = await model.track(picture, thing.memory, frame, isBackwards, count);
      thing.memory.remember(frame, found.memory, isBackwards);
      keep(thing, frame, found);
    }
  }

  const marked = new Set(conditions.flatMap((marks) => [...marks.keys()]));
  for (const frame of [...marked].sort((a, b) => a - b)) {
    await read(frame, frame + 1, async (_, rgba) => {
      using picture = await model.encode(rgba);
      for (const thing of things) {
        const prompt = thing.marks.get(frame);
        if (!prompt) continue;
        const found = await model.condition(picture, prompt);
        thing.memory.condition(frame, found.memory);
        keep(thing, frame, found);
      }
    });
    signal.throwIfAborted();
  }

  // Marked frames are left out so that the masks made from prompts stay. With first marks on
  // frames 3 and 12, frame 5 follows just the first thing here. It isn't settled before the second
  // one reaches it backwards, so settling starts at frame 12.
  await read(Math.min(...starts), count, async (frame, rgba) => {
    const followed = things.filter(({ start, marks }) => start < frame && !marks.has(frame));
    await follow(followed, frame, rgba, false);
    if (frame >= lastStart) settle(frame);
  });

  // Frames are read forwards but needed backwards, so each chunk is held and reversed. From frame
  // 30 that means 29 down to 6, then 5 down to 0.
  for (let end = lastStart; end > 0; end -= CHUNK_FRAMES) {
    const pictures: [frame: number, rgba: Uint8Array][] = [];
    await read(Math.max(0, end - CHUNK_FRAMES), end, (frame, rgba) => pictures.push([frame, rgba]));
    for (const [frame, rgba] of pictures.reverse()) {
      const followed = things.filter(({ start }) => start > frame);
      await follow(followed, frame, rgba, true);
      settle(frame);
    }
  }
  // The system's media engine may pass over a picture.
  for (let frame = 0; frame < count; frame++) settle(frame);
  return pack;
}
