import { fitLongEdge, type Picture } from "./picture-size.ts";
import { wholeOutput } from "./program-output.ts";

/** What a program prints, given what it reads. It fails with the last thing the program says. */
export async function capture(
  program: string,
  args: string[],
  input?: Uint8Array,
): Promise<string> {
  const { printed, fault } = await wholeOutput(program, args, input);
  if (fault !== null) throw new Error(fault);
  return printed.toString();
}

/** What ffmpeg makes of a picture, as bytes. */
export async function readRaw(ffmpeg: string, args: string[]): Promise<Buffer> {
  const { printed, fault } = await wholeOutput(ffmpeg, args);
  if (fault !== null) throw new Error(`the picture could not be read: ${fault}`);
  return printed;
}

/** A picture's size as it is stored: a phone's upright photo may lie. */
export async function stillSize(
  ffprobe: string,
  path: string,
): Promise<{ width: number; height: number } | null> {
  const entries = ["-show_entries", "stream=width,height", "-of", "csv=p=0"];
  const args = ["-v", "error", "-select_streams", "v:0", ...entries, path];
  const [line = ""] = (await capture(ffprobe, args).catch(() => "")).trim().split("\n");
  const [width, height] = line.split(",").map(Number);
  return width && height ? { width, height } : null;
}

/** Whether a photo was taken with the camera on its side, so that it is turned when shown. */
async function liesOnSide(ffprobe: string, path: string): Promise<boolean> {
  const entries = ["-show_entries", "frame_side_data=rotation", "-of", "csv=p=0"];
  const args = ["-v", "error", "-select_streams", "v:0", "-read_intervals", "%+#1", ...entries];
  const printed = await capture(ffprobe, [...args, path]).catch(() => "");
  return Math.abs(Number.parseInt(printed, 10)) === 90;
}

/**
 * Reads a picture, made smaller so that its longer side isn't above `longEdge`. It comes as it is
 * stored, or `upright` as it is shown.
 */
export async function readStill(
  ffmpeg: string,
  ffprobe: string,
  path: string,
  longEdge: number,
  { upright = false } = {},
): Promise<Picture | null> {
  const size = await stillSize(ffprobe, path);
  if (!size) return null;
  const isTurned = upright && (await liesOnSide(ffprobe, path));
  const shown = isTurned ? { width: size.height, height: size.width } : size;
  const { width, height } = fitLongEdge(shown, longEdge);
  const input = ["-v", "error", ...(upright ? [] : ["-noautorotate"]), "-i", path];
  const scaled = ["-frames:v", "1", "-vf", `scale=${width}:${height}:flags=bicubic`];
  const raw = ["-f", "rawvideo", "-pix_fmt", "rgba", "pipe:1"];
  const data = await readRaw(ffmpeg, [...input, ...scaled, ...raw]);
  const length = width * height * 4;
  return data.length < length ? null : { data: data.subarray(0, length), width, height };
}
