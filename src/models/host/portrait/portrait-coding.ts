import { h264Bitrate } from "../../../render/exports/formats.ts";
import { roundedTo } from "../../runtime/rounded.ts";

const LEAST_BITRATE = 4_000_000;

export type NewFilm = {
  width: number;
  height: number;
  fps: number;
  frames: number;
  /** The film whose sound it gets; null for a depth film. */
  source: { path: string; from: number } | null;
  part: string;
};

/** Has ffmpeg make a film of raw frames: grey ones for a depth film, RGBA with a source's sound. */
export function portraitEncodeArgs(film: NewFilm, platform: NodeJS.Platform): string[] {
  const { width, height, fps, frames, source, part } = film;
  const bitrate = Math.max(LEAST_BITRATE, h264Bitrate(width, height, fps));
  const isMac = platform === "darwin";
  return [
    ...["-hide_banner", "-loglevel", "error", "-y"],
    ...["-f", "rawvideo", "-pix_fmt", source ? "rgba" : "gray", "-s", `${width}x${height}`],
    ...["-framerate", String(fps), "-i", "pipe:0"],
    ...(source
      ? ["-ss", seconds(source.from), "-t", seconds(frames / fps), "-i", source.path]
      : []),
    ...(source ? pictureAndSound(isMac, bitrate) : depth(isMac, bitrate)),
    ...["-movflags", "+faststart", "-f", "mp4", part],
  ];
}

function pictureAndSound(isMac: boolean, bitrate: number): string[] {
  const codec = isMac
    ? ["-c:v", "h264_videotoolbox", "-profile:v", "high", "-b:v", String(bitrate)]
    : ["-c:v", "libx264", "-preset", "medium", "-crf", "16"];
  return [
    ...["-map", "0:v", "-map", "1:a?"],
    ...["-vf", "scale=out_color_matrix=bt709:out_range=tv,format=yuv420p", ...codec],
    ...["-colorspace", "bt709", "-color_primaries", "bt709", "-color_trc", "bt709"],
    // Sound that ends before the picture would end the film.
    ...["-af", "apad", "-c:a", isMac ? "aac_at" : "aac", "-b:a", "192k", "-shortest"],
  ];
}

function depth(isMac: boolean, bitrate: number): string[] {
  const codec = isMac
    ? ["-c:v", "h264_videotoolbox", "-b:v", String(bitrate)]
    : ["-c:v", "libx264", "-preset", "veryfast", "-crf", "12"];
  return [...["-vf", "scale=out_range=pc,format=yuv420p", "-color_range", "pc", ...codec, "-an"]];
}

const micros = roundedTo(6);
/** ffmpeg doesn't read "1e-7". */
const seconds = (value: number) => String(micros(value));
