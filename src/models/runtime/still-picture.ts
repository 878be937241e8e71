import { readFile } from "node:fs/promises";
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
export async function readRaw(ffmpeg: string, args: string[], input?: Uint8Array): Promise<Buffer> {
  const { printed, fault } = await wholeOutput(ffmpeg, args, input);
  if (fault !== null) throw new Error(`the picture could not be read: ${fault}`);
  return printed;
}

/** To ffmpeg, "100%done/photo.jpg" and "50%[new].jpg" stand for many pictures, so it gets the bytes. */
export async function pictureSource(path: string): Promise<[name: string, bytes?: Uint8Array]> {
  return /%(\d*d|[*?[\]{}])/.test(path) ? ["pipe:0", await readFile(path)] : [path];
}

/** A picture's colour profile, as the part of a PNG that holds it; empty where there is none. */
export async function colourProfile(ffmpeg: string, path: string): Promise<Buffer> {
  const [name, bytes] = await pictureSource(path);
  const point = ["-frames:v", "1", "-vf", "scale=1:1", "-c:v", "png", "-f", "image2pipe", "pipe:1"];
  const png = await readRaw(ffmpeg, ["-v", "error", "-i", name, ...point], bytes);
  const at = png.indexOf("iCCP") - 4;
  return at < 0 ? Buffer.alloc(0) : png.subarray(at, at + png.readUInt32BE(at) + 12);
}

/** What ffprobe says of a picture, or nothing where it can't read it. */
async function probed(ffprobe: string, path: string, args: string[]): Promise<string> {
  const options = ["-v", "error", "-select_streams", "v:0", ...args, "-of", "csv=p=0"];
  try {
    const [name, bytes] = await pictureSource(path);
    return (await capture(ffprobe, [...options, name], bytes)).trim();
  } catch {
    return "";
  }
}

/** A picture's size as it is stored: a phone's upright photo may lie. */
export async function stillSize(
  ffprobe: string,
  path: string,
): Promise<{ width: number; height: number } | null> {
  const printed = await probed(ffprobe, path, ["-show_entries", "stream=width,height"]);
  const [width, height] = printed.split(/[,\n]/).map(Number);
  return width && height ? { width, height } : null;
}

/** Whether a photo was taken with the camera on its side, so that it is turned when shown. */
async function liesOnSide(ffprobe: string, path: string): Promise<boolean> {
  const first = ["-read_intervals", "%+#1", "-show_entries", "frame_side_data=rotation"];
  const printed = await probed(ffprobe, path, first);
  return Math.abs(Number.parseInt(printed, 10)) === 90;
}

/** Reads a picture as it is shown, made smaller so that its longer side isn't above `longEdge`. */
export async function readStill(
  ffmpeg: string,
  ffprobe: string,
  path: string,
  longEdge: number,
): Promise<Picture | null> {
  const [size, isTurned] = await Promise.all([stillSize(ffprobe, path), liesOnSide(ffprobe, path)]);
  if (!size) return null;
  const shown = isTurned ? { width: size.height, height: size.width } : size;
  const { width, height } = fitLongEdge(shown, longEdge);
  const [name, bytes] = await pictureSource(path);
  const scaled = ["-frames:v", "1", "-vf", `scale=${width}:${height}:flags=bicubic`];
  const raw = ["-f", "rawvideo", "-pix_fmt", "rgba", "pipe:1"];
  const data = await readRaw(ffmpeg, ["-v", "error", "-i", name, ...scaled, ...raw], bytes);
  const length = width * height * 4;
  return data.length < length ? null : { data: data.subarray(0, length), width, height };
}
