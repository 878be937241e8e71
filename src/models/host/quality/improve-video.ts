import { AnsweringThread } from "../../../platform/answering-thread.ts";
import { entriesOf } from "../../runtime/films/film-entry.ts";
import { encodeFrames } from "../../runtime/films/frame-pipe.ts";
import { checkEnd } from "../../runtime/films/frames.ts";
import { probeStream } from "../../runtime/films/probe-stream.ts";
import { even, framesIn } from "../../runtime/films/video-rate.ts";
import type { Size } from "../../runtime/picture-size.ts";
import {
  clamped,
  MAX_FPS,
  MAX_UPSCALE_SIZE,
  SLOWDOWN_RANGE,
} from "../../runtime/quality/limits.ts";
import { probeQuality, type SourceVideo } from "../../runtime/quality/probe-quality.ts";
import { GROWTH, type QualityModels } from "../../runtime/quality/quality-models.ts";
import { upscalePlan } from "../../runtime/quality/upscale-plan.ts";
import { thousandths } from "../../runtime/rounded.ts";
import { sharedFloats } from "../../runtime/shared-floats.ts";
import { type MadeFilm, writeBeside } from "../new-film.ts";
import { decodeArgs, improvementEncodeArgs, pointShapeOf } from "./coding.ts";
import { denoise } from "./denoise.ts";
import { FrameStream } from "./frame-stream.ts";
import type { Making } from "./making.ts";
import type { Turning } from "./pixel-thread.ts";
import { retime } from "./retime.ts";

const PIXEL_THREAD = new URL("./pixel-thread.ts", import.meta.url);

export type ImproveJob = {
  path: string;
  /** The MP4 to make. */
  out: string;
  op: "denoise" | "upscale" | "frames";
  /** The stretch, in seconds of the source. */
  from: number;
  to: number;
  /** Denoise: how strong. Without it, the footage decides. */
  noise?: number;
  /** Upscale: the shorter side of the new film; usually twice the source's. */
  size?: number;
  /** Frames: how many times slower. */
  slowdown?: number;
  /** Frames: the new film's rate; usually the source's. */
  fps?: number;
};

export type Improved = MadeFilm & {
  /** How many pictures are new between frames of the source. */
  made: number;
  /** How strong the grain was that was taken away. */
  noise?: number;
  /** It has the sound of the source. */
  sound: boolean;
  hdr: boolean;
};

type Tools = { ffmpeg: string; ffprobe: string; nets: QualityModels };

/** Makes a better copy of a stretch of a film: cleaner, larger, slower or with more frames. */
export async function improveVideo(
  { ffmpeg, ffprobe, nets }: Tools,
  job: ImproveJob,
  progress: (fraction: number) => void,
  signal: AbortSignal,
): Promise<Improved> {
  const { path, out, op } = job;
  await using pixelThread = new AnsweringThread<Turning, null>(PIXEL_THREAD);
  const source = await probeQuality(ffprobe, path, signal);
  if (!source) throw new Error("the video could not be read");
  const from = clamped(job.from, [0, source.duration]);
  const to = Math.min(job.to, source.duration);
  if (!(to - from > 0)) {
    throw new Error("empty_range: from must come before to, inside the video");
  }
  const { input, output, drawn } = sizesOf(job, source);
  const slowdown = op === "frames" ? clamped(job.slowdown ?? 1, SLOWDOWN_RANGE) : 1;
  const fps = op === "frames" ? clamped(job.fps ?? source.fps, [1, MAX_FPS]) : source.fps;

  // The last picture of a slowed stretch lies before the frame behind it.
  const end = op === "frames" ? Math.min(source.duration, to + 1 / source.fps) : to;
  const count = framesIn(to - from, source.fps);
  // Each frame is taken in the middle of its time, but for a single one: that may be behind the film's end.
  const start = count > 1 ? from : Math.max(0, from - 0.5 / source.fps);
  const [entry, pointShape] = await Promise.all([
    entriesOf(ffmpeg, path, signal).then((enter) => enter(start)),
    pointShapeOf(ffprobe, path, source.width, signal),
  ]);
  // While one is on its way to the encoder, the next picture is put into the other.
  const canvases = [0, 1].map(() => sharedPixels(drawn));
  const decode = decodeArgs(path, source, entry, end - start, input.width, input.height);
  const stream = new FrameStream(ffmpeg, decode, input.width * input.height * 6, signal);
  const heard = source.sound && slowdown === 1 ? { path, from, to } : null;
  const wanted = op === "frames" ? framesIn((to - from) * slowdown, fps) : count;
  let frames = 0;
  let sound = false;
  const improved: Pick<Improved, "made" | "noise"> = { made: 0 };

  const draw = async (encode: (frame: Uint8Array) => Promise<void>) => {
    let lastWrite = Promise.resolve();
    async function write(pixels: Uint16Array) {
      await lastWrite;
      lastWrite = encode(new Uint8Array(pixels.buffer));
      lastWrite.catch(() => {}); // the next one hears of it
      frames++;
    }
    const making: Making = {
      nets,
      stream,
      ...input,
      count,
      progress,
      signal,
      write,
      async readPlanes(planes, paddedWidth, paddedHeight) {
        const frame = await stream.next();
        if (!frame) return false;
        const pixels = new Uint16Array(frame.buffer);
        const padded = { paddedWidth, paddedHeight, planes };
        await pixelThread.ask({ to: "planes", pixels, ...input, ...padded }, [frame.buffer]);
        return true;
      },
      async writeDrawn(planes, paddedWidth, paddedHeight) {
        const pixels = canvases.reverse()[0] as Uint16Array;
        const padded = { paddedWidth, paddedHeight, planes };
        await pixelThread.ask({ to: "pixels", pixels, ...drawn, ...padded });
        await write(pixels);
      },
    };
    if (op === "denoise") improved.noise = (await denoise(making, job.noise)) ?? undefined;
    else if (op === "upscale") await upscale(making);
    else improved.made = await retime(making, wanted, source.fps / (fps * slowdown));
    await lastWrite;
    checkEnd(path, frames, wanted);
    if (frames === 0) throw new Error("no frame of the video could be read");
  };
  const encode = async (part: string) => {
    const film = { ...output, pointShape };
    const args = await improvementEncodeArgs(heard, source, drawn, film, fps, part);
    await encodeFrames(ffmpeg, args, draw, signal);
    // The source's may end before the stretch begins.
    sound = heard !== null && (await hasSound(ffprobe, part));
  };
  await writeBeside(job, encode, signal).finally(() => stream.stop());
  progress(1);
  const { width, height } = output;
  const durationSec = thousandths(frames / fps);
  return { out, width, height, fps, frames, durationSec, ...improved, sound, hdr: source.hdr };
}

async function hasSound(ffprobe: string, path: string): Promise<boolean> {
  return (await probeStream(ffprobe, path, "a:0")) !== null;
}

/** The sizes that frames are read at and pictures are drawn at, and that of the new film. */
function sizesOf({ op, size }: ImproveJob, source: SourceVideo) {
  if (op !== "upscale") {
    const same = { width: even(source.width), height: even(source.height) };
    return { input: same, drawn: same, output: same };
  }
  const usual = Math.min(MAX_UPSCALE_SIZE, 2 * Math.min(source.width, source.height));
  const { input, output } = upscalePlan(source, size ?? usual);
  const drawn = { width: GROWTH * input.width, height: GROWTH * input.height };
  return { input, drawn, output };
}

async function upscale(making: Making) {
  const { nets, width, height, count, readPlanes, writeDrawn, progress, signal } = making;
  const cells = 3 * width * height;
  let [frame, next] = [sharedFloats(cells), sharedFloats(cells)];
  let [canvas, before] = [sharedFloats(GROWTH ** 2 * cells), sharedFloats(GROWTH ** 2 * cells)];
  const writeBefore = () => writeDrawn(before, GROWTH * width, GROWTH * height);
  let hasFrame = await readPlanes(frame, width, height);
  let made = 0;
  while (hasFrame) {
    signal.throwIfAborted();
    // The model is at work. Meanwhile the picture before is written, and the next frame read.
    [hasFrame] = await Promise.all([
      made + 1 < count && readPlanes(next, width, height),
      nets.upscale(frame, height, width, canvas),
      made > 0 && writeBefore(),
    ]);
    [frame, next] = [next, frame];
    [canvas, before] = [before, canvas];
    progress(++made / count);
  }
  if (made > 0) await writeBefore();
}

function sharedPixels({ width, height }: Size): Uint16Array {
  return new Uint16Array(new SharedArrayBuffer(3 * width * height * Uint16Array.BYTES_PER_ELEMENT));
}
