import { encodeFrames } from "../../runtime/films/frame-pipe.ts";
import { normalizePortrait, portraitWantsFace } from "../../runtime/portrait/look.ts";
import { type PortraitModel, readInTurn } from "../../runtime/portrait/portrait-model.ts";
import { thousandths } from "../../runtime/rounded.ts";
import { type MadeFilm, planNewFilm, sourceFrames, writeBeside } from "../new-film.ts";
import { FrameDrawers } from "./frame-drawers.ts";
import { portraitEncodeArgs, unreadableSounds } from "./portrait-coding.ts";

export type PortraitJob = {
  path: string;
  /** The MP4 to make. */
  out: string;
  /** The stretch, in seconds of the source. */
  from: number;
  to: number;
  /** The film with the look, or in grey how near everything in it is. */
  output: "video" | "depth";
  look?: unknown;
};

export type PortraitFilm = MadeFilm & {
  /** The number of frames with a face. */
  facesSeen: number;
};

type Tools = {
  ffmpeg: string;
  ffprobe: string;
  read: PortraitModel["read"];
};

/** Makes a copy of a stretch of a film with a portrait look, or a film of its depth. */
export async function portraitFile(
  { ffmpeg, ffprobe, read }: Tools,
  job: PortraitJob,
  progress: (fraction: number) => void,
  signal: AbortSignal,
): Promise<PortraitFilm> {
  const { out, output } = job;
  const look = output === "video" ? normalizePortrait(job.look) : null;
  if (output === "video" && !look) throw new Error("no portrait effect is on");
  const wantsFace = look !== null && portraitWantsFace(look);
  const film = await planNewFilm(ffprobe, job, signal);
  const without = look ? await unreadableSounds(ffprobe, job.path) : [];
  const { width, height, fps, count } = film;
  let frames = 0;
  let facesSeen = 0;
  const readNext = readInTurn(read);
  const drawAll = async (write: (frame: Uint8Array) => Promise<void>) => {
    await using drawers = new FrameDrawers(width * height);
    const spare: Uint8Array[] = [];
    const writeNext = async () => {
      signal.throwIfAborted();
      const drawn = await drawers.next();
      await write(drawn);
      if (look) spare[0] = drawn; // each frame that is written leaves room for one to read
      progress(++frames / count);
    };
    const draw = async (_: number, rgba: Uint8Array) => {
      signal.throwIfAborted();
      const reading = await readNext(rgba, width, height, wantsFace);
      if (!reading) throw new Error("the portrait models are not installed");
      if (reading.face) facesSeen++;
      drawers.add({ width, height, reading, shown: look && { rgba, look } });
      if (drawers.isFull) await writeNext();
    };
    await sourceFrames(ffmpeg, film, draw, signal, spare);
    while (!drawers.isEmpty) await writeNext();
  };
  const encode = async (part: string) => {
    const args = await portraitEncodeArgs({ ...film, without }, output, part);
    return encodeFrames(ffmpeg, args, drawAll, signal);
  };
  await writeBeside(job, encode, signal);
  return { out, width, height, fps, frames, durationSec: thousandths(frames / fps), facesSeen };
}
