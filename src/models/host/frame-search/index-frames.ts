/*
 * Turns a film or a single picture into vectors that can be searched. For a film the times are
 * planned from the probed length, square frames are streamed through the image model, and the
 * vectors are gathered in order; a still is scaled by ffmpeg and gets one vector at time 0. Both
 * end in `indexOf`, which packs the vectors into one array. Input that can't be read as a picture
 * or film gives null, while `checkEnd` may reject a film whose reading ended early.
 */
import type { FrameEmbeddings } from "../../../core/answers/scans.ts";
import type { ClipImageModel } from "../../runtime/clip-image-model.ts";
import { checkEnd, everyStep, squareFramesEvery } from "../../runtime/films/frames.ts";
import { probeVideo } from "../../runtime/films/probe-video.ts";
import { ON_GREY, pictureSource } from "../../runtime/films/still-picture.ts";
import { wholeOutput } from "../../runtime/program-output.ts";

/**
 * Just two members of the model are asked for, so a plain object can take its place.
 */
type Tools = {
  ffmpeg: string;
  ffprobe: string;
  clip: Pick<ClipImageModel, "imageSize" | "embed">;
};

/** The vectors of a film's frames; null unless every frame has one. */
export async function indexVideo(
  { ffmpeg, ffprobe, clip }: Tools,
  path: string,
  step: number,
  maxFrames: number | undefined,
  signal: AbortSignal,
): Promise<FrameEmbeddings | null> {
  const size = clip.imageSize;
  if (!size) return null;
  const video = await probeVideo(ffprobe, path, signal);
  if (!video || video.duration <= 0) return null;
  const { duration } = video;
  // The limit can only widen the step: 5 seconds at a step of 1 with at most 2 frames give 2.5.
  // Without a limit, or with 0, the step stays as asked.
  const every = maxFrames ? Math.max(step, duration / maxFrames) : step;
  const stamps = everyStep(duration, every);
  const [first = 0] = stamps;
  const found: Float32Array[] = [];
  const embed = async (_: number, rgba: Uint8Array) => {
    const vector = await clip.embed(rgba, size);
    // A frame without a vector is skipped here, which makes `found` shorter than `count` and the
    // whole answer null below. Otherwise later vectors would slip to the wrong times.
    if (vector) found.push(vector);
  };
  const options = { duration, signal };
  const count = await squareFramesEvery(
    ffmpeg,
    path,
    first,
    every,
    stamps.length,
    size,
    embed,
    options,
  );
  checkEnd(path, count, stamps.length);
  // Fewer frames than planned are accepted once `checkEnd` has passed, and the times are cut to
  // match: 4 frames out of 8 keep the first 4 stamps. No frames at all give null through
  // `indexOf`.
  return found.length === count ? indexOf(stamps.slice(0, count), found) : null;
}

export async function indexStill(
  { ffmpeg, clip }: Tools,
  path: string,
): Promise<FrameEmbeddings | null> {
  const size = clip.imageSize;
  const pixels = size && (await squareStill(ffmpeg, path, size));
  const vector = pixels && (await clip.embed(pixels, size));
  return vector ? indexOf([0], [vector]) : null;
}

/** The middle of a picture, or null for what is none. */
async function squareStill(ffmpeg: string, path: string, side: number) {
  const sides = `${side}:${side}`;
  // The picture is scaled until it covers the square, then its middle is cut out. For a side of
  // 30, a picture of 180 by 60 becomes 90 by 30 and loses 30 columns on either side.
  const square = `scale=${sides}:force_original_aspect_ratio=increase:flags=bilinear,crop=${sides}`;
  const look = ["-frames:v", "1", "-vf", `${square},${ON_GREY}`];
  const shown = [...look, "-f", "rawvideo", "-pix_fmt", "rgba", "pipe:1"];
  const read = await pictureSource(path)
    .then(([name, bytes]) => wholeOutput(ffmpeg, ["-v", "error", "-i", name, ...shown], bytes))
    .catch(() => null);
  // Four bytes for each pixel: a side of 8 needs 256. Less than that means no full picture came
  // out.
  const length = side * side * 4;
  if (!read || read.fault !== null || read.printed.length < length) return null;
  return read.printed.subarray(0, length);
}

/**
 * The first vector sets `dim`, so the others must have the same length for the rows to line up.
 * Vector `at` starts at `at * dim`.
 */
function indexOf(times: number[], found: Float32Array[]): FrameEmbeddings | null {
  const dim = found[0]?.length ?? 0;
  if (dim === 0) return null;
  const vectors = new Float32Array(found.length * dim);
  for (const [at, vector] of found.entries()) vectors.set(vector, at * dim);
  return { times: Float32Array.from(times), vectors, dim };
}
