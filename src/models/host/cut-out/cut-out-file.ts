import { writeFile } from "node:fs/promises";
import { encodeFrames } from "../../runtime/films/frame-pipe.ts";
import { colourProfile, readStill } from "../../runtime/films/still-picture.ts";
import { wholeOutput } from "../../runtime/program-output.ts";
import { thousandths } from "../../runtime/rounded.ts";
import { type MadeFilm, planNewFilm, sourceFrames, writeBeside } from "../new-film.ts";
import { MATTE_SIZE } from "../objects/masks.ts";
import { encoderArgs } from "./encoder-args.ts";
import { keepMost, share, upsampleMask, withAlpha } from "./masks.ts";

const STILL_LONG_EDGE = 4096;
/** A frame of which less is kept shows nothing. */
const EMPTY_SHARE = 0.001;
/** What a PNG begins with, up to where a colour profile may stand. */
const PNG_HEAD_BYTES = 33;

export type CutOutJob = {
  path: string;
  out: string;
  /** The source is a picture. */
  still: boolean;
  /** The stretch of a film, in seconds. */
  from: number;
  to: number;
  people: boolean;
  subject: boolean;
  /** The key of the objects that were followed, to keep them. */
  objects: string | null;
  /** The picture with all else transparent, or white where the picture is kept. */
  output: "alpha" | "matte";
};

/** A picture's rate and duration are 0. */
export type CutOutResult = MadeFilm & {
  /** How much of the picture is kept, from 0 to 1, over all frames. */
  kept: number;
  /** Frames in which nothing is kept. They are in the film all the same. */
  emptyFrames: number;
};

type Frame = [rgba: Uint8Array, width: number, height: number];
/** A byte for each point of a frame, or null where there is nothing to keep. */
type Alpha = Uint8Array | null;
export type Mattes = {
  people(...frame: [...Frame, still: boolean, time: number]): Promise<Alpha>;
  subject(...frame: Frame): Promise<Alpha>;
  /** A small square mask of the followed objects at a time. */
  objects(key: string, time: number): Promise<Alpha>;
};
type Tools = { ffmpeg: string; ffprobe: string } & Mattes;
type Progress = (fraction: number) => void;

/** Keeps people, the subject or chosen objects of a picture or a film, in a file of its own. */
export function cutOutFile(
  tools: Tools,
  job: CutOutJob,
  progress: Progress,
  signal: AbortSignal,
): Promise<CutOutResult> {
  return (job.still ? cutOutStill : cutOutFilm)(tools, job, progress, signal);
}

async function cutOutStill(
  tools: Tools,
  job: CutOutJob,
  progress: Progress,
  signal: AbortSignal,
): Promise<CutOutResult> {
  const { ffmpeg, ffprobe } = tools;
  const picture = await readStill(ffmpeg, ffprobe, job.path, STILL_LONG_EDGE);
  if (!picture) throw new Error("the picture could not be read");
  const { data, width, height } = picture;
  const isMatte = job.output === "matte";
  const [alpha, profile] = await Promise.all([
    mask(tools, job, data, width, height, 0),
    isMatte ? Buffer.alloc(0) : colourProfile(ffmpeg, job.path), // a phone's photo is shown by its own
  ]);
  signal.throwIfAborted();
  const pixels = isMatte ? alpha : withAlpha(data, alpha);
  const size = ["-s", `${width}x${height}`];
  const input = ["-f", "rawvideo", "-pix_fmt", isMatte ? "gray" : "rgba", ...size, "-i", "pipe:0"];
  const png = ["-frames:v", "1", "-c:v", "png", "-f", "image2pipe", "pipe:1"];
  const args = ["-hide_banner", "-v", "error", ...input, ...png];
  const { printed, fault } = await wholeOutput(ffmpeg, args, pixels);
  if (fault !== null) throw new Error(fault);
  const [head, rest] = [printed.subarray(0, PNG_HEAD_BYTES), printed.subarray(PNG_HEAD_BYTES)];
  await writeBeside(job, (part) => writeFile(part, [head, profile, rest]), signal);
  progress(1);
  const kept = share(alpha);
  return {
    out: job.out,
    width,
    height,
    fps: 0,
    frames: 1,
    durationSec: 0,
    kept: thousandths(kept),
    emptyFrames: kept < EMPTY_SHARE ? 1 : 0,
  };
}

async function cutOutFilm(
  tools: Tools,
  job: CutOutJob,
  progress: Progress,
  signal: AbortSignal,
): Promise<CutOutResult> {
  const { ffmpeg, ffprobe } = tools;
  const { out, output } = job;
  const film = await planNewFilm(ffprobe, job, signal);
  const { width, height, fps, from, count } = film;
  let written = 0;
  let kept = 0;
  let emptyFrames = 0;
  const spare: Uint8Array[] = [];
  const cutAll = async (write: (frame: Uint8Array) => Promise<void>) => {
    const cut = async (at: number, rgba: Uint8Array) => {
      signal.throwIfAborted();
      const alpha = await mask(tools, job, rgba, width, height, from + (at + 0.5) / fps);
      const coverage = share(alpha);
      kept += coverage;
      if (coverage < EMPTY_SHARE) emptyFrames++;
      await write(output === "matte" ? alpha : withAlpha(rgba, alpha));
      spare[0] = rgba; // only one is ever wanted, and not every reader takes it
      written = at + 1;
      progress(written / count);
    };
    await sourceFrames(ffmpeg, film, cut, signal, spare);
  };
  const encode = (part: string) => {
    const args = encoderArgs({ ...film, output, out: part });
    return encodeFrames(ffmpeg, args, cutAll, signal);
  };
  await writeBeside(job, encode, signal);
  return {
    out,
    width,
    height,
    fps,
    frames: written,
    durationSec: thousandths(written / fps),
    kept: thousandths(kept / Math.max(1, written)),
    emptyFrames,
  };
}

/** What the job keeps of a picture: all that any of its mattes keeps. */
async function mask(
  tools: Mattes,
  job: CutOutJob,
  rgba: Uint8Array,
  width: number,
  height: number,
  time: number,
): Promise<Uint8Array> {
  const people = job.people ? await tools.people(rgba, width, height, job.still, time) : null;
  const subject = job.subject ? await tools.subject(rgba, width, height) : null;
  const small = job.objects ? await tools.objects(job.objects, time) : null;
  const objects = small && upsampleMask(small, MATTE_SIZE, width, height);
  const [first, ...others] = [people, subject, objects].filter((matte) => matte !== null);
  if (!first) return new Uint8Array(width * height);
  if (others.length === 0) return first;
  const alpha = new Uint8Array(first);
  for (const other of others) keepMost(alpha, other);
  return alpha;
}
