import { countedFrom, type Entry } from "../../runtime/films/film-entry.ts";
import { probeStream } from "../../runtime/films/probe-stream.ts";
import type { Size } from "../../runtime/picture-size.ts";
import type { SourceVideo } from "../../runtime/quality/probe-quality.ts";
import { soundSpan } from "../../runtime/sound/sound-range.ts";

/** A stretch of a film, in seconds. */
export type Stretch = { path: string; from: number; to: number };

const SHORTEST_SEC = 0.001;

/** What ffprobe calls otherwise than the encoders. */
const TRANSFER_NAMES: Record<string, string> = { bt470m: "gamma22", bt470bg: "gamma28" };

/** Has ffmpeg print a stretch, from an entry on, as points of 16 bits for red, green and blue each. */
export function decodeArgs(
  path: string,
  source: SourceVideo,
  { seek, stamp }: Entry,
  lengthSec: number,
  width: number,
  height: number,
): string[] {
  const flags = width < source.width ? "area" : "bicubic";
  const colours = `in_color_matrix=${source.matrix}:in_range=${source.range}:out_range=pc`;
  const scaled = `scale=${width}:${height}:flags=${flags}:${colours}`;
  const rate = `fps=${plain(source.fps)}`;
  // A picture that begins later than the sound stands from the start on.
  const timed = `${countedFrom(stamp)},${rate}:start_time=0`;
  const filters = `${timed},${scaled},format=rgb48le`;
  // Where a recording's size changes, filters that begin anew would count its frames anew.
  const input = [...seek, "-reinit_filter", "0", "-i", path];
  const stretch = [...input, "-t", plain(Math.max(SHORTEST_SEC, lengthSec))];
  const picture = ["-map", "0:v:0", "-an", "-sn", "-vf", filters];
  return ["-v", "error", ...stretch, ...picture, "-f", "rawvideo", "pipe:1"];
}

/** Has ffmpeg make a film of such pictures, with the sound of a stretch if there is to be any. */
export async function improvementEncodeArgs(
  sound: Stretch | null,
  { matrix, tag, hdr }: SourceVideo,
  input: Size,
  output: Size & { pointShape?: string | null },
  fps: number,
  part: string,
): Promise<string[]> {
  const { primaries, transfer, space } = tag;
  const transferName = TRANSFER_NAMES[transfer] ?? transfer;
  const isSame = input.width === output.width && input.height === output.height;
  const flags = output.width < input.width ? "area" : "lanczos";
  const resized = isSame ? "" : `${output.width}:${output.height}:flags=${flags}:`;
  const shaped = output.pointShape ? `,setsar=${output.pointShape}` : "";
  const pixels = hdr ? "yuv420p10le" : "yuv420p";
  const heard = sound && (await soundSpan(sound.path, sound.from, sound.to - sound.from));
  const colours = `colorprim=${primaries}:transfer=${transfer}:colormatrix=${space}:range=limited`;
  return [
    ...["-hide_banner", "-loglevel", "error", "-y"],
    ...["-f", "rawvideo", "-pix_fmt", "rgb48le", "-s", `${input.width}x${input.height}`],
    ...["-framerate", plain(fps), "-i", "pipe:0"],
    ...(heard?.input ?? []),
    ...["-map", "0:v"],
    ...(heard ? ["-map", "1:a:0", "-af", heard.cut, "-c:a", "aac", "-b:a", "256k"] : []),
    ...["-vf", `scale=${resized}out_color_matrix=${matrix}:out_range=tv,format=${pixels}${shaped}`],
    ...(hdr
      ? ["-c:v", "libx265", "-preset", "fast", "-crf", "16", "-tag:v", "hvc1"]
      : ["-c:v", "libx264", "-preset", "medium", "-crf", "16", "-profile:v", "high"]),
    ...(hdr ? ["-x265-params", `log-level=error:${colours}`] : []),
    ...["-color_primaries", primaries, "-color_trc", transferName, "-colorspace", space],
    ...["-color_range", "tv", "-movflags", "+faststart", "-f", "mp4", part],
  ];
}

/**
 * How wide a film's points are for their height, such as "4/3", or null when they are square. Its width
 * as shown tells whether it is stored lying.
 */
export async function pointShapeOf(
  ffprobe: string,
  path: string,
  shownWidth: number,
  signal: AbortSignal,
): Promise<string | null> {
  type Stream = { width?: number; sample_aspect_ratio?: string };
  const found = await probeStream<Stream>(ffprobe, path, "v:0", signal);
  const sides = (found?.stream.sample_aspect_ratio ?? "").split(":").map(Number);
  const [wide, high] = found?.stream.width === shownWidth ? sides : sides.reverse();
  return wide && high && wide !== high ? `${wide}/${high}` : null;
}

/** ffmpeg doesn't read "1e-7". */
function plain(value: number): string {
  const text = String(value);
  return text.includes("e") ? value.toFixed(9) : text;
}
