import { probeAll } from "../../runtime/films/probe-stream.ts";
import { soundSpan } from "../../runtime/sound/sound-range.ts";
import { bitrateOf, colourTags, greyArgs, MP4, shaped } from "../cut-out/encoder-args.ts";
import type { NewFilm } from "../new-film.ts";

type Film = Pick<NewFilm, "path" | "from" | "fps" | "count" | "width" | "height"> &
  Partial<Pick<NewFilm, "pointShape" | "primaries" | "transfer">> & {
    /** The numbers of the source's streams that stay behind. */
    without?: string[];
  };

/** Has ffmpeg make a film of raw frames: RGBA with the source's sound, or grey ones without any. */
export async function portraitEncodeArgs(
  film: Film,
  output: "video" | "depth",
  part: string,
  platform: NodeJS.Platform = process.platform,
): Promise<string[]> {
  const { width, height, fps } = film;
  const isDepth = output === "depth";
  return [
    ...["-hide_banner", "-loglevel", "error", "-y"],
    ...["-f", "rawvideo", "-pix_fmt", isDepth ? "gray" : "rgba", "-s", `${width}x${height}`],
    ...["-framerate", String(fps), "-i", "pipe:0"],
    ...(isDepth
      ? [...greyArgs(film, platform), "-an"]
      : await withSound(film, platform === "darwin")),
    ...MP4,
    part,
  ];
}

async function withSound(film: Film, isMac: boolean): Promise<string[]> {
  const { path, from, fps, count, without = [] } = film;
  const { input, cut } = await soundSpan(path, from, count / fps);
  return [
    ...input,
    ...["-map", "0:v", "-map", "1:a?", ...without.flatMap((stream) => ["-map", `-1:${stream}`])],
    ...["-vf", `scale=out_color_matrix=bt709:out_range=tv,format=yuv420p${shaped(film)}`],
    ...(isMac
      ? ["-c:v", "h264_videotoolbox", "-profile:v", "high", "-b:v", bitrateOf(film)]
      : ["-c:v", "libx264", "-preset", "medium", "-crf", "16"]),
    ...colourTags(film),
    // Sound that ends before the picture would end the film.
    ...["-af", `${cut},apad`, "-c:a", isMac ? "aac_at" : "aac", "-b:a", "192k", "-shortest"],
  ];
}

/** The numbers of the sounds that ffmpeg can't read. Phones add one of their own to the usual one. */
export async function unreadableSounds(ffprobe: string, path: string): Promise<string[]> {
  const { streams } = await probeAll(ffprobe, path);
  return streams.flatMap(({ codec_type, codec_name = "unknown", index }) =>
    codec_type === "audio" && codec_name === "unknown" ? [String(index)] : [],
  );
}
