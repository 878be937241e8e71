import { checkEnd, framesEvery } from "../../runtime/frames.ts";
import type { Stretch } from "./plan-track.ts";

type Film = { path: string; duration: number };
type Take = (frame: number, rgba: Uint8Array) => unknown;

/** How much longer than its pictures a film may last, as it does where the sound is longer. */
const MAX_TAIL_SEC = 1;

/** Gives the function that reads the frames of a stretch from `first` to the one before `end`. */
export function stretchFrames(
  ffmpeg: string,
  { path, duration }: Film,
  { from, step }: Stretch,
  shape: { width: number; height: number },
  signal: AbortSignal,
) {
  const timeOf = (frame: number) => from + (frame + 0.5) * step;
  const read = (start: number, count: number, take: Take) =>
    framesEvery(ffmpeg, path, start, step, count, shape, take, { duration, signal });

  async function lastPicture(): Promise<Uint8Array | null> {
    let last: Uint8Array | null = null;
    const start = Math.max(0, duration - MAX_TAIL_SEC);
    await read(start, Math.ceil((duration - start) / step), (_, rgba) => {
      last = rgba;
    });
    return last;
  }

  let found: Promise<Uint8Array | null> | undefined;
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
    const isTail = from < duration && timeOf(first + count) > duration - MAX_TAIL_SEC;
    if (isTail) found ??= lastPicture();
    const last = isTail ? await found : null;
    if (!last) throw new Error("the video ended before its frames could all be read");
    for (let frame = first + count; frame < end; frame++) await take(frame, last);
  };
}
