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

/** Reads a picture as it is stored, made smaller so that its longer side isn't above `longEdge`. */
export async function readStill(
  ffmpeg: string,
  ffprobe: string,
  path: string,
  longEdge: number,
): Promise<Picture | null> {
  const size = await stillSize(ffprobe, path);
  if (!size) return null;
  const { width, height } = fitLongEdge(size, longEdge);
  const input = ["-v", "error", "-noautorotate", "-i", path, "-frames:v", "1"];
  const scaled = ["-vf", `scale=${width}:${height}:flags=bicubic`];
  const raw = ["-f", "rawvideo", "-pix_fmt", "rgba", "pipe:1"];
  const data = await readRaw(ffmpeg, [...input, ...scaled, ...raw]);
  const length = width * height * 4;
  return data.length < length ? null : { data: data.subarray(0, length), width, height };
}
