import { readFile } from "node:fs/promises";
import { hasVips, vips } from "../../../platform/vips.ts";
import { fitLongEdge, type Picture } from "../picture-size.ts";
import { wholeOutput } from "../program-output.ts";
import { headOf } from "./film-entry.ts";

/** HEIC files. */
const PHONES = /^.{4}ftyp(hei[cx]|mif1)/s;

/** A filter by which a black and a white logo are seen also where their own ground is see-through. */
export const ON_GREY =
  "split[ground][logo];[ground]lutrgb=r=128:g=128:b=128:a=maxval[grey];[grey][logo]overlay=format=auto";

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

/**
 * What ffmpeg is given of a photo. To it, "100%done/photo.jpg" and "50%[new].jpg" stand for many pictures, so
 * it gets the bytes.
 */
export async function pictureSource(path: string): Promise<[name: string, bytes?: Uint8Array]> {
  const head = await headOf(path);
  if (PHONES.test(head) && hasVips()) {
    return ["pipe:0", await vips(["copy", path, ".png[compression=1]"])];
  }
  if (isStrange(head)) {
    const { default: sharp } = await import("sharp"); // large, and such photos are rare
    return [
      "pipe:0",
      await sharp(await readFile(path))
        .png({ compressionLevel: 1 })
        .toBuffer(),
    ];
  }
  return /%(\d*d|[*?[\]{}])/.test(path) ? ["pipe:0", await readFile(path)] : [path];
}

/** Whether ffmpeg can't read it, as AVIF and a WebP that moves. */
function isStrange(head: string): boolean {
  const isMoving = head.startsWith("WEBPVP8X", 8) && (head.charCodeAt(20) & 2) > 0;
  return isMoving || /^ftypavi[fs]/.test(head.slice(4));
}

/** A picture's colour profile, as the part of a PNG that holds it; empty where there is none. */
export async function colourProfile(ffmpeg: string, path: string): Promise<Buffer> {
  const [name, bytes] = await pictureSource(path);
  const point = ["-frames:v", "1", "-vf", "scale=1:1", "-c:v", "png", "-f", "image2pipe", "pipe:1"];
  const png = await readRaw(ffmpeg, ["-v", "error", "-i", name, ...point], bytes);
  const at = png.indexOf("iCCP") - 4;
  return at < 0 ? Buffer.alloc(0) : png.subarray(at, at + png.readUInt32BE(at) + 12);
}

/** A picture's size as it is shown: a phone's upright photo may be stored lying. */
export async function stillSize(
  ffprobe: string,
  path: string,
): Promise<{ width: number; height: number } | null> {
  const entries = "stream=width,height:frame_side_data=rotation";
  const first = ["-select_streams", "v:0", "-read_intervals", "%+#1", "-show_entries", entries];
  const printed = await pictureSource(path)
    .then(([name, bytes]) =>
      capture(ffprobe, ["-v", "error", ...first, "-of", "json", name], bytes),
    )
    .catch(() => "{}");
  const { streams = [], frames = [] } = JSON.parse(printed);
  const { width, height } = streams[0] ?? {};
  if (!width || !height) return null;
  const turned = frames[0]?.side_data_list?.find(({ rotation = 0 }) => Math.abs(rotation) === 90);
  return turned ? { width: height, height: width } : { width, height };
}

/** Reads a picture as it is shown, made smaller so that its longer side isn't above `longEdge`. */
export async function readStill(
  ffmpeg: string,
  ffprobe: string,
  path: string,
  longEdge: number,
): Promise<Picture | null> {
  const size = await stillSize(ffprobe, path);
  if (!size) return null;
  const { width, height } = fitLongEdge(size, longEdge);
  const [name, bytes] = await pictureSource(path);
  const scaled = ["-frames:v", "1", "-vf", `scale=${width}:${height}:flags=bicubic`];
  const raw = ["-f", "rawvideo", "-pix_fmt", "rgba", "pipe:1"];
  const data = await readRaw(ffmpeg, ["-v", "error", "-i", name, ...scaled, ...raw], bytes);
  const length = width * height * 4;
  return data.length < length ? null : { data: data.subarray(0, length), width, height };
}
