import { checkEnd, framesEvery } from "../../runtime/films/frames.ts";
import { packetDuration } from "../../runtime/films/packet-duration.ts";
import type { Stretch } from "./plan-track.ts";

type Tools = { ffmpeg: string; ffprobe: string };
type Film = { path: string; duration: number };
type Take = (frame: number, rgba: Uint8Array) => unknown;
/** The picture that stands to the end, and a time after which there is no other one. */
type LastPicture = { rgba: Uint8Array; sinceSec: number };

/** What is missing at a film's end may be this long at most, or the film counts as broken off. */
const MAX_MISSING_SEC = 1;

/** Gives the function that reads the frames of a stretch from `first` to the one before `end`. */
export function stretchFrames(
  { ffmpeg, ffprobe }: Tools,
  { path, duration }: Film,
  { from, step }: Stretch,
  shape: { width: number; height: number },
  signal: AbortSignal,
) {
  const timeOf = (frame: number) => from + (frame + 0.5) * step;
  const read = (start: number, count: number, take: Take) =>
    framesEvery(ffmpeg, path, start, step, count, shape, take, { duration, signal });

  /** Null for a film that breaks off. Where only its sound goes on, the last picture stands. */
  async function lastPicture(): Promise<LastPicture | null> {
    for (let backSec = MAX_MISSING_SEC; ; backSec *= 2) {
      const sinceSec = Math.max(0, duration - backSec);
      let last: Uint8Array | null = null;
      await read(sinceSec, Math.ceil((duration - sinceSec) / step), (_, rgba) => {
        last = rgba;
      });
      if (last) return { rgba: last, sinceSec };
      if (sinceSec === 0 || !(await isWhole())) return null;
    }
  }

  const isWhole = async () =>
    (await packetDuration(ffprobe, path, signal)) > duration - MAX_MISSING_SEC;

  let found: Promise<LastPicture | null> | undefined;
  return async (first: number, end: number, take: Take) => {
    const wanted = end - first;
    // The next frame is read while one is worked on.
    let work: Promise<unknown> = Promise.resolve();
    const takeInTurn = (at: number, rgba: Uint8Array) => {
      const before = work;
      work = before.then(() => take(first + at, rgba));
      work.catch(() => {}); // it is waited for below
      return before;
    };
    const count = await read(timeOf(first), wanted, takeInTurn).finally(() => work.catch(() => {}));
    await work;
    if (count >= wanted) return;
    checkEnd(path, count, wanted);
    if (from < duration) found ??= lastPicture();
    const last = await found;
    if (!last || timeOf(first + count) <= last.sinceSec) {
      throw new Error("the video ended before its frames could all be read");
    }
    for (let frame = first + count; frame < end; frame++) await take(frame, last.rgba);
  };
}
