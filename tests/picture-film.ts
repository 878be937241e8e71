import { execFileSync } from "node:child_process";
import type { Picture } from "../src/models/runtime/picture-size.ts";

/** A film that shows each of the pictures, which are as large, for the same time. */
export function writeFilm(path: string, pictures: readonly Picture[], perSecond: number): string {
  const [{ width, height }] = pictures as [Picture];
  const raw = ["-f", "rawvideo", "-pix_fmt", "rgba", "-s", `${width}x${height}`];
  const input = [...raw, "-r", String(perSecond), "-i", "pipe:0"];
  const args = ["-v", "error", ...input, "-pix_fmt", "yuv420p", "-g", "4", path];
  execFileSync("ffmpeg", args, { input: Buffer.concat(pictures.map(({ data }) => data)) });
  return path;
}
