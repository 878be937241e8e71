import { existsSync } from "node:fs";
import { wentAway } from "../../../storage/media/read-unchanged.ts";
import { giveBack } from "../give-back.ts";
import { mediaAddon, type VideoHandle } from "../media-engine.ts";
import { readOutput } from "../program-output.ts";
import { countedFrom, entriesOf, plain } from "./film-entry.ts";

/** An exact size, or a square that the picture covers and is cropped to around its middle. */
export type Shape = { width: number; height: number } | { size: number };
/** Gets a frame as RGBA bytes, rows from top to bottom, to keep. It is waited for. */
export type TakeFrame = (index: number, rgba: Uint8Array) => unknown;
type Options = {
  /** Used where the file doesn't state its own. */
  duration?: number;
  /** How the colours are meant, if the file doesn't say it (see `implied-matrix.ts`). */
  matrix?: "bt709" | undefined;
  /** Filters that come before all others, for frames that are looked for one by one. */
  colours?: string[];
  signal?: AbortSignal;
  /** Frames that nobody needs any more: they are written over, which is quicker than new memory. */
  spare?: Uint8Array[];
};
type Shown = Pick<Options, "signal" | "colours"> & { staysAtEnd?: boolean };
type Crop = { x: number; y: number; width: number; height: number };

/** From this step on, looking for each frame is quicker than decoding all. */
const SEEK_STEP_SEC = 8;
/**
 * Calls, screens and windows are recorded in sizes that change. Left to itself, ffmpeg begins its filters
 * anew there, and they would count from the film's start again.
 */
const ONE_COUNT = ["-reinit_filter", "0"];
/** What is shown at time 0, or first when the film begins later. */
const FIRST_SHOWN = "fps=fps=1/100000:start_time=0:round=up";

/** Reads the frame shown at each time, in seconds. Gives the number of frames there were. */
export async function framesAt(
  ffmpeg: string,
  path: string,
  times: readonly number[],
  shape: Shape,
  take: TakeFrame,
  options: Options = {},
): Promise<number> {
  const count = await engineFrames(path, times, shape, take, options);
  return count ?? soughtFrames(ffmpeg, path, times, shape, take, options);
}

/** Reads `count` frames, one for every `step` seconds from `start` on. */
export async function framesEvery(
  ffmpeg: string,
  path: string,
  start: number,
  step: number,
  count: number,
  shape: Shape,
  take: TakeFrame,
  options: Options = {},
): Promise<number> {
  const times = Array.from({ length: count }, (_, index) => start + index * step);
  const told = await engineFrames(path, times, shape, take, options);
  if (told !== null) return told;
  if (step >= SEEK_STEP_SEC) {
    return soughtFrames(ffmpeg, path, times, shape, take, options);
  }
  const enter = await entriesOf(ffmpeg, path, options.signal);
  const { seek, stamp } = await enter(start);
  const filters = [
    countedFrom(stamp),
    // Given a whole number of microseconds, a long film would run ahead of its frames.
    `fps=fps=${1 / step}:start_time=0:round=up`,
    scaled(shape, options.matrix),
  ];
  const args = [...seek, ...ONE_COUNT, "-i", path, "-an", "-sn", "-vf", filters.join()];
  return readFrames(ffmpeg, args, count, shape, take, options.signal, options.spare);
}

/**
 * For readings that are kept: a film whose disk was pulled out while it was read ends early, just like
 * a short one, and would lack its rest for good.
 */
export function checkEnd(path: string, count: number, wanted: number) {
  if (count >= wanted || existsSync(path)) return;
  throw wentAway(path);
}

export function squareFramesEvery(
  ffmpeg: string,
  path: string,
  start: number,
  step: number,
  count: number,
  size: number,
  take: TakeFrame,
  options: Options = {},
): Promise<number> {
  return framesEvery(ffmpeg, path, start, step, count, { size }, take, options);
}

/** Reads every frame from `start` on, cut to a part of the picture and made smaller by averaging. */
export async function consecutiveFrames(
  ffmpeg: string,
  path: string,
  start: number,
  count: number,
  crop: Crop,
  shape: { width: number; height: number },
  take: (rgba: Uint8Array) => unknown,
  signal?: AbortSignal,
): Promise<number> {
  const enter = await entriesOf(ffmpeg, path, signal);
  const { seek, stamp } = await enter(start);
  const filters = [
    `trim=start=${plain(stamp)}`,
    `crop=${crop.width}:${crop.height}:${crop.x}:${crop.y}:exact=1`,
    `scale=${shape.width}:${shape.height}:flags=area`,
  ];
  const args = ["-nostdin", ...seek, "-i", path, "-map", "0:v:0", "-vf", filters.join()];
  return readFrames(ffmpeg, args, count, shape, (_, rgba) => take(rgba), signal);
}

/** The middle of every step of a film, in seconds. */
export function everyStep(duration: number, step: number): number[] {
  const isUsable = [duration, step].every((value) => Number.isFinite(value) && value > 0);
  if (!isUsable || step / 2 >= duration) return [0];
  const times: number[] = [];
  for (let at = step / 2; at < duration; at = (times.length + 0.5) * step) times.push(at);
  return times;
}

/** Null where the system's media engine isn't there or can't read the file. */
async function engineFrames(
  path: string,
  times: readonly number[],
  shape: Shape,
  take: TakeFrame,
  { duration = 0, signal }: Options,
): Promise<number | null> {
  const engine = mediaAddon();
  const video = await engine?.open(path).catch(() => null);
  if (!engine || !video) return null;
  let ahead: Promise<Uint8Array> | undefined;
  try {
    const end = endOf(video) || duration;
    if (!(end > 0)) return null;
    const { width, height } = sidesOf(shape);
    const wanted = times
      .map((time, index) => ({ time: Math.max(0, time), index }))
      .filter(({ time }) => time < end);
    const ask = (at: number) => {
      const next = wanted[at];
      if (!next) return undefined;
      const time = next.time + video.origin;
      const image = engine.image(video.id, time, width, height, "size" in shape);
      image.catch(() => {});
      return image;
    };
    ahead = ask(0);
    for (const [at, { index }] of wanted.entries()) {
      signal?.throwIfAborted();
      const rgba = await ahead;
      ahead = ask(at + 1);
      if (rgba) await take(index, rgba);
    }
    return wanted.length;
  } finally {
    await ahead?.catch(() => {});
    engine.close(video.id);
  }
}

function endOf({ fileDuration, startTime, origin, duration }: VideoHandle): number {
  return fileDuration > 0 ? fileDuration : Math.max(0, startTime - origin + duration);
}

/**
 * Gives the function that tells how ffmpeg reads the one frame of a film that is shown at a moment. Past
 * the end that is none, or the last one for who `staysAtEnd`.
 */
export async function shownIn(
  ffmpeg: string,
  path: string,
  { signal, staysAtEnd = false, colours = [] }: Shown = {},
) {
  const enter = await entriesOf(ffmpeg, path, signal);
  const first = staysAtEnd ? `tpad=stop=-1:stop_mode=clone,${FIRST_SHOWN}` : FIRST_SHOWN;
  return async (time: number) => {
    const { seek, stamp } = await enter(Math.max(0, time));
    const input = [...seek, ...ONE_COUNT, "-i", path];
    return { input, filter: [countedFrom(stamp), first, ...colours].join() };
  };
}

async function soughtFrames(
  ffmpeg: string,
  path: string,
  times: readonly number[],
  shape: Shape,
  take: TakeFrame,
  { signal, colours }: Options,
): Promise<number> {
  let count = 0;
  const find = await shownIn(ffmpeg, path, { signal, colours });
  for (const [index, time] of times.entries()) {
    const { input, filter } = await find(time);
    const args = [...input, "-an", "-sn", "-vf", `${filter},${scaled(shape)}`];
    count += await readFrames(ffmpeg, args, 1, shape, (_, rgba) => take(index, rgba), signal);
  }
  return count;
}

async function readFrames(
  ffmpeg: string,
  input: string[],
  most: number,
  shape: Shape,
  take: TakeFrame,
  signal?: AbortSignal,
  spare: Uint8Array[] = [],
): Promise<number> {
  const { width, height } = sidesOf(shape);
  const frameBytes = width * height * 4;
  const raw = ["-frames:v", String(most), "-f", "rawvideo", "-pix_fmt", "rgba", "pipe:1"];
  const args = ["-v", "error", ...input, "-fps_mode", "passthrough", ...raw];
  let frame: Uint8Array = new Uint8Array(frameBytes);
  let filled = 0;
  let count = 0;
  /** While one frame is being worked on, the next one is read. */
  let taken: Promise<unknown> = Promise.resolve();
  const hand = async (index: number, rgba: Uint8Array) => take(index, rgba);
  const collect = async (piece: Buffer) => {
    for (let at = 0; at < piece.length; ) {
      const part = piece.subarray(at, at + frameBytes - filled);
      frame.set(part, filled);
      filled += part.length;
      at += part.length;
      if (filled < frameBytes) break;
      await taken;
      signal?.throwIfAborted();
      taken = hand(count++, frame);
      taken.catch(() => {}); // it is heard of where it is waited for
      frame = spare.pop() ?? new Uint8Array(frameBytes);
      filled = 0;
    }
    giveBack(piece);
  };
  try {
    const fault = await readOutput(ffmpeg, args, collect, signal);
    await taken;
    if (fault !== null && count === 0) throw new Error(`ffmpeg could not read the video: ${fault}`);
    return count;
  } finally {
    await taken.catch(() => {}); // nobody works on a frame after the end
  }
}

function sidesOf(shape: Shape): { width: number; height: number } {
  return "size" in shape ? { width: shape.size, height: shape.size } : shape;
}

function scaled(shape: Shape, matrix = "auto"): string {
  if ("width" in shape) {
    return `scale=${shape.width}:${shape.height}:flags=bilinear:in_color_matrix=${matrix}`;
  }
  const sides = `${shape.size}:${shape.size}`;
  return `scale=${sides}:force_original_aspect_ratio=increase:flags=bilinear,crop=${sides}`;
}
